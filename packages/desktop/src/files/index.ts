export { pauseSync } from "./pause";
export { renamePatiently } from "./rename";
