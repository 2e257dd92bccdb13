/** Whether an action has changed what a page shows. */
import type { Fingerprint } from "@riziro/shared/page-visitor";
import type { PageFrame } from "../page/frames";
import { pause } from "../page/limits";
import type { LivePage } from "../page/live-page";

/** Undefined while there is nothing to look at: the document is just being replaced. */
type Look = Fingerprint | undefined;

export interface Snapshot {
  readonly page: Look;
  /** The frame in which something was done. */
  readonly frame: Look;
  readonly dialog: boolean;
  readonly given: number;
  /** Some requests of a page never end. */
  readonly pending: number;
}

const LIMIT_MS = 1500;
/** So long nothing may happen until we say that nothing does. */
const QUIET_MS = 300;
const waits = [16, 16, 32, 64];

export async function lookAt(page: LivePage, frame: PageFrame, signal: AbortSignal): Promise<Snapshot> {
  const look = (one: PageFrame): Promise<Look> =>
    page
      .visit(
        one,
        signal,
      )("fingerprint")
      .catch(() => undefined);
  const main = look(page.mainFrame);
  const isMain = frame.frameId === page.mainFrame.frameId;
  const [whole, part] = await Promise.all([main, isMain ? main : look(frame)]);
  return {
    page: whole,
    frame: part,
    dialog: page.dialogs.pending !== null,
    given: page.given,
    pending: page.requests.pending,
  };
}

const isSame = (one: Snapshot, other: Snapshot): boolean =>
  JSON.stringify({ ...one, pending: 0 }) === JSON.stringify({ ...other, pending: 0 });

/** Waits until the page has come to rest. True when it shows something else than before. */
export async function settle(
  page: LivePage,
  frame: PageFrame,
  before: Snapshot,
  isLoading: () => boolean,
  signal: AbortSignal,
): Promise<boolean> {
  const begun = performance.now();
  let last = before;
  let quietSince = begun;
  // What comes may go at once, as a notice does.
  let hasChanged = false;
  for (let round = 0; ; round++) {
    const now = await lookAt(page, frame, signal);
    const time = performance.now();
    const isQuiet = isSame(last, now);
    if (!isQuiet) quietSince = time;
    last = now;
    hasChanged ||= now.dialog || (now.page !== undefined && !isSame(before, now));
    const isAtWork = isLoading() || now.pending > before.pending || now.page === undefined;
    if (now.dialog || (!isAtWork && isQuiet && (hasChanged || time - quietSince >= QUIET_MS))) return hasChanged;
    if (time - begun >= LIMIT_MS) return hasChanged || isLoading();
    await pause(waits[round] ?? 100, signal);
  }
}
