export { TabBar } from "./bar/tab-bar";
export { TabContent } from "./content/tab-content";
export { TitleField } from "./bar/title-field";
export { moveTab } from "./bar/tab-order";
export { ReplyMark } from "./bar/reply-mark";
