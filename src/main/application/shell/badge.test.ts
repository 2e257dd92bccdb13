/*
 * Opens two windows on an in-memory desktop and follows the badge while they set counts, one
 * closes and the badge becomes unavailable.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, test } from "vitest";
import { registerBadgeHandler } from "./badge";

test("the badge is the sum over all windows, as long as each is open", async () => {
  const desktop = createMemoryDesktop();
  registerBadgeHandler(desktop);
  const [one, other] = [await desktop.windows.open({ address: "" }), await desktop.windows.open({ address: "" })];
  const shown = async (window: typeof one, count: number) => {
    expect(await window.page.call("dock-badge:set-count", count)).toBe(true);
    return desktop.system.badge;
  };
  expect(await shown(one, 2)).toBe(2);
  // The fraction is cut off, so 2 + 3 gives 5; the -1 below counts as 0 and leaves the 3.
  expect(await shown(other, 3.9)).toBe(5);
  expect(await shown(one, -1)).toBe(3);
  await other.userCloses();
  expect(desktop.system.badge).toBe(0);

  desktop.missing.set("badge", "没有角标");
  expect(await one.page.call("dock-badge:set-count", 1)).toBe(false);
});
