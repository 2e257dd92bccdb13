import { removeNpmFrom } from "./host-environment.mjs";
import { prepareToStart } from "./setup/prepare.mjs";
import { projectFolder } from "./setup/project.mjs";

await prepareToStart();
process.chdir(projectFolder);
removeNpmFrom(process.env);
// By its address, so that no tool reads the bundled host as a source of ours.
await import(new URL("../dist/main/index.js", import.meta.url).href);
