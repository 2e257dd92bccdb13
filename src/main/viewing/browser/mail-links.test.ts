/*
 * Sends five navigation requests through an in-memory page and collects what would open outside.
 * The first comes before usedAt is set, the second while an agent operates the tab, the third is
 * no mail address.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, test } from "vitest";
import { followMailLinks } from "./mail-links";

test("only what the person presses opens their mail program, and only once", async () => {
  const { webPages } = createMemoryDesktop();
  await webPages.open({ profile: "a", proxyAddress: "" });
  const [page] = webPages.all();
  const opened: string[] = [];
  const tab = { isOperated: false };
  followMailLinks(tab, page!, { openExternal: async (address) => void opened.push(address) });
  const ask = (url: string) => page!.tell({ name: "Page.frameRequestedNavigation", payload: { url } } as never);
  ask("mailto:early@shop");
  // This one press serves both remaining mail links: the first uses it up, the second finds usedAt
  // unchanged.
  page!.usedAt = performance.now();
  tab.isOperated = true;
  ask("mailto:agent@shop");
  tab.isOperated = false;
  ask("weixin://shop");
  ask("mailto:tea@shop");
  ask("mailto:again@shop");
  expect(opened).toEqual(["mailto:tea@shop"]);
});
