/** The real program with one fault in its tables, chosen by the test that starts it. */
import type { Host } from "../src/main/app";
import { run } from "../src/main/run";

const faults: Record<string, (host: Host) => void> = {
  "hanging-flush": ({ quit }) => {
    quit.flush.unshift({ label: "hangingFlush", run: () => new Promise(() => {}) });
  },
  "failing-step": ({ startup }) => {
    startup.unshift({ label: "failingStep", kind: "awaited", run: () => Promise.reject(new Error("没有这个服务")) });
  },
  "failing-start": ({ startup }) => {
    startup.unshift({ label: "failingStart", kind: "essential", run: () => Promise.reject(new Error("没有这个文件")) });
  },
};

await run(faults[process.env.FAULT!]);
