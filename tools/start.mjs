import { removeNpmFrom } from "./host-environment.mjs";
import { prepareToStart } from "./setup/prepare.mjs";
import { projectFolder } from "./setup/project.mjs";

await prepareToStart();
process.chdir(projectFolder);
removeNpmFrom(process.env);
process.setSourceMapsEnabled(true);
await import("../dist/main/index.js");
