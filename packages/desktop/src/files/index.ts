export { isOnlyListed } from "./only-listed";
export { pauseSync } from "./pause";
export { renamePatiently } from "./rename";
export { windowsFolder } from "./windows-folder";
