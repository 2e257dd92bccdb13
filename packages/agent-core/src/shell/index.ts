// What an agent's tools stand on when the host itself runs them.

export { createFileVersions, notLegible, observeFile, type FileVersions } from "./file-versions";
export { withoutSecret } from "./launch";
export { createOutputTail } from "./output-tail";
export { overwriteFile } from "./overwrite-file";
export { createShell, type Shell } from "./shell";
