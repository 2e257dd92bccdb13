/** The Core as a program of its own. Its options stand in CORE_OPTIONS; it says on one line where it is. */
import { join } from "node:path";
import { startCore, type CoreOptions } from ".";

const options = JSON.parse(process.env.CORE_OPTIONS!) as CoreOptions;
const core = await startCore({
  ...options,
  shadowThreadProgram: join(import.meta.dirname, "../shadow-thread.js"),
});
process.stdout.write(`CORE ${core.url}\n`);
for (const signal of ["SIGINT", "SIGTERM"] as const) {
  process.on(signal, () => void core.close().finally(() => process.exit(0)));
}
