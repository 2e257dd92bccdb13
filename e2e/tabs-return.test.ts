import { expect } from "vitest";
import { savedSettings } from "./frame/settings";
import { test } from "./frame/test";

test("a kill of everything 400 ms after the last tab was opened takes no tab", async ({ startRiziro }) => {
  const first = await startRiziro();
  const page = await first.mainWindow();
  for (let count = 2; count <= 4; count++) {
    await page.keyboard.press("Control+n");
    await expect.poll(() => page.getByRole("tab").count()).toBe(count);
  }
  await new Promise((resolve) => setTimeout(resolve, 400));
  await first.end();

  const saved = savedSettings(first).coreTabStates!.local!;
  const second = await startRiziro({ home: first.home });
  const returned = await second.mainWindow();
  await expect.poll(() => returned.getByRole("tab").count()).toBe(4);
  const ids = await returned.getByRole("tab").evaluateAll((tabs) => tabs.map(({ id }) => id.replace("tab-", "")));
  expect(ids).toEqual(saved.tabs.map(({ id }) => id));
  await expect.poll(() => returned.getByRole("tab", { selected: true }).getAttribute("id")).toBe(`tab-${ids[3]}`);
});
