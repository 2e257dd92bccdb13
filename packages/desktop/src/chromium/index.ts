export { showFailedStart } from "./failed-start";
export { findBrowser } from "./find-browser.mjs";
export { startChromiumDesktop, type ChromiumDesktopOptions } from "./start";
export { startBrowser } from "./browser-process";
