/** Loaded into the host. A signal makes it collect its garbage and tell how much is left. */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";

// The programs that the host starts are not measured.
delete process.env.NODE_OPTIONS;

setFlagsFromString("--expose-gc");
const collectGarbage = runInNewContext("gc");

process.on("SIGUSR2", () => {
  // What lies outside the heap is given back a round later.
  collectGarbage();
  collectGarbage();
  const { heapUsed, external } = process.memoryUsage();
  process.stdout.write(`host memory: ${heapUsed + external}\n`);
});
