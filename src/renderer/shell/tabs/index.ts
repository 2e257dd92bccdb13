export { TabBar } from "./bar/tab-bar";
export { RightSurface } from "./right/right-surface";
export { TabContent } from "./content/tab-content";
export { TitleField } from "./bar/title-field";
export { moveTab } from "./bar/tab-order";
export { renameSession } from "./bar/rename-session";
export { StatusMark, useSessionStatus } from "./bar/status-mark";
