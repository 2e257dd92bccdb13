import { enableCompileCache } from "node:module";
import { join } from "node:path";

// Beside the program, so that a new build begins without the old one's. Where nobody may write there, it does without. It
// holds only what is imported after this line.
enableCompileCache(join(import.meta.dirname, "compiled"));
const { run } = await import("./run");
await run();
