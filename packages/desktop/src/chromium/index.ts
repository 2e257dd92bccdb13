export { findBrowser } from "../../../../tools/setup/find-browser.mjs";
export { startChromiumDesktop, type ChromiumDesktopOptions } from "./start";
