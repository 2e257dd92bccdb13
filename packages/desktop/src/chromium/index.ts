export { showFailedStart } from "./browser/failed-start";
export { findBrowser } from "./browser/find-browser.mjs";
export { startChromiumDesktop, type ChromiumDesktopOptions } from "./start";
export { startBrowser } from "./browser/browser-process";
