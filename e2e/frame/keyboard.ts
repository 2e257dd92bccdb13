import type { Page } from "playwright-core";
import { until } from "./until";

/** What a screen reader calls the element that has the focus. */
export const focused = (page: Page): Promise<string> =>
  page.evaluate(() => {
    const element = document.activeElement;
    const label = element instanceof HTMLInputElement ? element.labels?.[0] : null;
    return element?.ariaLabel ?? label?.textContent ?? element?.textContent ?? "";
  });

/** It goes round and round: what it leads to may not have been drawn yet. */
export async function tabTo(page: Page, name: string, key: "Tab" | "Shift+Tab" = "Tab"): Promise<void> {
  await until(`${key} leads to "${name}"`, async () => {
    await page.keyboard.press(key);
    return (await focused(page)) === name;
  });
}
