export { TabBar } from "./bar/tab-bar";
export { RightSurface } from "./right/right-surface";
export { MainSurface } from "./main-surface";
export { TabViews } from "./content/tab-views";
export { TitleField } from "./bar/title-field";
export { renameSession } from "./bar/rename-session";
export { StatusMark, useSessionStatus } from "./bar/status-mark";
