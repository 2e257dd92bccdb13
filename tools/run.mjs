/** Runs a TypeScript program of ours that needs the built application: `node tools/run.mjs bench/run.ts`. */
import path from "node:path";
import { prepareToTest } from "./setup/prepare.mjs";
import { projectFolder } from "./setup/project.mjs";

await prepareToTest();
const { runnerImport } = await import("vite");
await runnerImport(path.resolve(process.argv[2]), { configFile: false, root: projectFolder, logLevel: "warn" });
