/** Whoever closes a page hears what it asks, and whoever ends the program would not. */
import type { LivePage } from "./page/live-page";
import { within } from "./page/limits";
import type { BrowserTab } from "./sessions/tab";

const PATIENCE_MS = 1000;

/** The sites of pages that the person has used, and that hold something unsaved. */
export async function sitesWithUnsavedPages(tabs: readonly BrowserTab[]): Promise<string[]> {
  const sites = await Promise.all(
    tabs.map(async ({ live, state }) => {
      const isUsed = live !== undefined && live.web.usedAt > -Infinity;
      return isUsed && (await asksWhoLeaves(live)) ? [URL.parse(state.url)?.host || state.title] : [];
    }),
  );
  return [...new Set(sites.flat())];
}

/** Only the page knows: one that saves by itself, or has no more than a search in it, does not ask. */
export async function asksWhoLeaves(page: LivePage): Promise<boolean> {
  if (page.dialogs.pending) return false;
  const inTime = <Answer>(answer: Promise<Answer>) => within(answer, { step: "asksWhoLeaves", ms: PATIENCE_MS });
  const frames = await inTime(page.frames(undefined, PATIENCE_MS / 2)).catch(() => []);
  // The first that asks is enough, and one that hangs hides no other.
  const asks = frames.map(async (frame) => {
    if (!(await inTime(page.visit(frame)("asksWhoLeaves")))) throw new Error("不询问");
  });
  return Promise.any(asks).then(
    () => true,
    () => false,
  );
}
