import { findBrowser } from "@riziro/desktop/chromium";

/** Path of the browser that Riziro uses too. */
export function installedBrowser(): string {
  const browser = findBrowser();
  if ("problem" in browser) throw new Error(browser.problem);
  return browser.path;
}
