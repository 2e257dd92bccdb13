/*
 * Opens three more tabs, each with an unsent draft, ends the app and starts it again on the same
 * home. The tabs on screen are then compared with the settings read after the end.
 */
import { expect } from "vitest";
import { composerOf } from "./frame/chat";
import { savedSettings } from "./frame/settings";
import { test } from "./frame/test";

test("tabs are saved as they open, so a kill of everything takes none", async ({ startRiziro }) => {
  const first = await startRiziro();
  const page = await first.mainWindow();
  for (let count = 2; count <= 4; count++) {
    await page.keyboard.press("Control+n");
    await expect.poll(() => page.getByRole("tab").count()).toBe(count);
    // An empty one would be used again.
    await composerOf(page).fill("还没发出去");
  }
  // Ending before all four are saved would make the later comparison meaningless.
  await expect.poll(() => savedSettings(first).coreTabStates?.local?.tabs.length).toBe(4);
  await first.end();

  const saved = savedSettings(first).coreTabStates!.local!;
  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  await expect.poll(() => returned.getByRole("tab").count()).toBe(4);
  const ids = await returned.getByRole("tab").evaluateAll((tabs) => tabs.map(({ id }) => id.replace("tab-", "")));
  expect(ids).toEqual(saved.tabs.map(({ id }) => id));
  // Index 3 is the tab opened last, which was in front at the end.
  await expect.poll(() => returned.getByRole("tab", { selected: true }).getAttribute("id")).toBe(`tab-${ids[3]}`);
});
