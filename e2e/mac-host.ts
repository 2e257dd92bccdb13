/** The real program, whose browser is handed what macOS hands to a browser. */
import { run } from "../src/main/run";

await run(undefined, { platform: "darwin" });
