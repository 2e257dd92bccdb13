/** `npm run release`: what makes the release useless is told before the build, which takes minutes. */
import path from "node:path";
import { prepareToCheck, prepareToTest } from "../setup/prepare.mjs";
import { projectFolder } from "../setup/project.mjs";

await prepareToCheck();
const { runnerImport } = await import("vite");
const run = (program) =>
  runnerImport(path.join(import.meta.dirname, program), { configFile: false, root: projectFolder, logLevel: "warn" });
await run("check.ts");
await prepareToTest();
await run("run.ts");
