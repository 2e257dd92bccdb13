import { removeNpmFrom } from "./host-environment.mjs";
import { prepareToStart } from "./setup/prepare.mjs";

await prepareToStart();
removeNpmFrom(process.env);
process.setSourceMapsEnabled(true);
await import("../dist/main/index.js");
