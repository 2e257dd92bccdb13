export { isOnlyListed } from "./only-listed";
export { pauseSync } from "./pause";
export { removePatiently } from "./remove";
export { renamePatiently } from "./rename";
export { inTemporaryFolder } from "./temporary-folder";
export { windowsFolder } from "./windows-folder";
