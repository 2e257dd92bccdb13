// What an agent's tools stand on when the host itself runs them.

export { createFileVersions, observeFile, type FileVersions } from "./file-versions";
export { createShell, type Shell } from "./shell";
