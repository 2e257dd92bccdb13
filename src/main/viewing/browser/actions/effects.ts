/** Whether an action has changed what a page shows. */
import type { Fingerprint } from "@riziro/shared/page-visitor";
import type { PageFrame } from "../page/frames";
import { pause } from "../page/limits";
import type { LivePage } from "../page/live-page";

export interface Watched {
  page: LivePage;
  /** The frame in which something is done. */
  frame: PageFrame;
  isLoading(): boolean;
  signal: AbortSignal;
}

export interface Effect {
  hasChanged: boolean;
  /** Words that have come, also those that went again, as notices do. */
  appeared: string[];
}

interface Look {
  /** Undefined while there is nothing to look at: the document is just being replaced. */
  page: Fingerprint | undefined;
  frame: Fingerprint | undefined;
  dialog: boolean;
  given: number;
}

const LIMIT_MS = 1500;
/** So long nothing may happen until we say that nothing does. */
const QUIET_MS = 300;
const waits = [16, 16, 32, 64];

const isSame = (one: Look, other: Look): boolean => JSON.stringify(one) === JSON.stringify(other);

/** Looks at the page before something is done. What it returns waits until the page has come to rest, and tells. */
export async function watchEffects({ page, frame, isLoading, signal }: Watched): Promise<() => Promise<Effect>> {
  const isMain = frame.frameId === page.mainFrame.frameId;
  const readPrint = (one: PageFrame, isFirst: boolean) =>
    page
      .visit(one, signal)("fingerprint", isFirst)
      .catch(() => undefined);
  async function look(isFirst: boolean): Promise<Look> {
    const main = readPrint(page.mainFrame, isFirst);
    const [whole, part] = await Promise.all([main, isMain ? undefined : readPrint(frame, isFirst)]);
    return { page: whole, frame: part, dialog: page.dialogs.pending !== null, given: page.given };
  }
  const before = await look(true);
  // Some requests of a page never end.
  const endless = page.requests.pending;

  return async () => {
    const begun = performance.now();
    let last = before;
    let quietSince = begun;
    let hasChanged = false;
    for (let round = 0; ; round++) {
      const now = await look(false);
      if (page.web.isClosed) return { hasChanged: true, appeared: [] };
      const time = performance.now();
      const isQuiet = isSame(last, now);
      if (!isQuiet) quietSince = time;
      last = now;
      hasChanged ||= now.dialog || (now.page !== undefined && !isSame(before, now));
      const isAtWork = isLoading() || page.requests.pending > endless || now.page === undefined;
      const isAtRest = !isAtWork && isQuiet && (hasChanged || time - quietSince >= QUIET_MS);
      if (now.dialog || isAtRest || time - begun >= LIMIT_MS) {
        const appeared = [...(now.page?.appeared ?? []), ...(now.frame?.appeared ?? [])];
        return { hasChanged: hasChanged || isLoading(), appeared };
      }
      await pause(waits[round] ?? 100, signal);
    }
  };
}
