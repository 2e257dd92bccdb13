/** The way of a tab through the web. A page knows only what it has shown itself, and a tab outlives its pages. */
import type { Protocol } from "devtools-protocol";

/** Back, the same page once more, or forward. */
export type Step = -1 | 0 | 1;

const MOST_KEPT = 50;

export function createTrail() {
  /** What the page that is there now has shown, and which of that it shows. */
  let here: string[] = [];
  let at = 0;
  /** Where the tab was before, and where it could go on from the last of these. */
  let before: string[] = [];
  let after: string[] = [];
  /** With which entry of its own the page has begun this part of the way. Undefined until that is there. */
  let first: number | undefined = 0;

  /** The page tells where it is and was. */
  function follow({ entries, currentIndex }: Protocol.Page.GetNavigationHistoryResponse): void {
    if (first === undefined) return;
    while (first < currentIndex && entries[first]?.url === "about:blank") first += 1;
    [here, at] = [entries.slice(first).map(({ url }) => url), currentIndex - first];
    if (here.length > 1) after = [];
  }

  /** Only what is shown is left of the page. */
  function fold(): void {
    before = [...before, ...here.slice(0, at)].slice(-MOST_KEPT);
    after = [...here.slice(at + 1), ...after].slice(0, MOST_KEPT);
    [here, at] = [here.slice(at, at + 1), 0];
  }

  return {
    follow,
    canGo: (step: -1 | 1) => here[at + step] !== undefined || (step < 0 ? before : after).length > 0,
    /** The entry of the page itself that lies there. */
    entryAfter(history: Protocol.Page.GetNavigationHistoryResponse, step: -1 | 1) {
      follow(history);
      return here[at + step] === undefined ? undefined : history.entries[history.currentIndex + step];
    },
    /** Leaves what the page has shown for another address, or for a step that it cannot take itself. */
    leaveFor(goal: string | -1 | 1): string {
      fold();
      const address = typeof goal === "string" ? goal : goal < 0 ? before.at(-1) : after[0];
      if (address === undefined) throw new Error(`当前标签没有可${goal === -1 ? "后退" : "前进"}的导航记录。`);
      if (goal === -1) [before, after] = [before.slice(0, -1), [...here, ...after]];
      else [before, after] = [[...before, ...here], goal === 1 ? after.slice(1) : []];
      here = [address];
      first = undefined;
      return address;
    },
    /** The page shows that address now. */
    begin: (currentIndex: number) => void (first = currentIndex),
    /** Another page goes on from here. */
    ended(): void {
      fold();
      first = 0;
    },
  };
}
