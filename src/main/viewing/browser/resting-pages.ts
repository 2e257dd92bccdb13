import type { Release } from "@riziro/desktop";
import type { LivePage } from "./page/live-page";
import type { BrowserTab } from "./sessions/tab";

const UNUSED_MS = 30 * 60_000;
/** Large files go in parts, with a moment between them. */
const BETWEEN_PARTS_MS = 5000;

/** Pages that nobody needs give their memory back. They come again when somebody looks at them or works there. */
export function letPagesRest(tabs: () => Iterable<BrowserTab>): Release {
  const timer = setInterval(() => {
    for (const tab of tabs()) if (isUnused(tab)) void restUnlessEdited(tab);
  }, 60_000).unref();
  return () => clearInterval(timer);
}

const isUnused = ({ live, state, downloads, isOperated, usedAt }: BrowserTab) =>
  live !== undefined &&
  !(state.visible || state.audible || state.dialog || downloads.size > 0 || isOperated || isTransferring(live)) &&
  performance.now() - usedAt > UNUSED_MS;

/** The page sends or gets something that would be cut off. */
const isTransferring = ({ requests }: LivePage) =>
  requests.pending > 0 || performance.now() - requests.changedAt < BETWEEN_PARTS_MS;

/** What somebody has written there and not sent would be lost. */
async function restUnlessEdited(tab: BrowserTab): Promise<void> {
  const page = tab.live!;
  const holdsEdits = (await page.frames()).map((frame) =>
    page
      .visit(frame)("holdsEdits")
      .catch(() => false),
  );
  if (!(await Promise.all(holdsEdits)).includes(true) && isUnused(tab)) tab.rest();
}
