import type { TerminalState } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { sessionRestoreStatusAtom } from "../sessions/session-atoms";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import type { TabRecord } from "../tabs/tab-record";
import { openWindowsAtom } from "../window/window-atoms";
import { newTerminalTitle } from "./terminal-title";

/** So long after the tabs of the last time are back: the other window lets go of a session that came from there. */
const longestSearchMs = 10_000;

/**
 * Gives every shell that runs a tab beside its session: after a reload, and when a session has come from another
 * window. The returned function ends the search.
 */
export function findTerminals(store: Store): () => void {
  let running: readonly Terminal[] = [];
  /** Terminals that have had a tab: whoever closes that afterwards means it. */
  const found = new Set<string | undefined>();
  let isOver = false;

  function reconcile(): void {
    const tabs = store.get(tabsAtom);
    const next = withTerminals(
      tabs,
      running.filter(({ terminalId }) => !found.has(terminalId)),
    );
    for (const { terminalId } of next) found.add(terminalId);
    if (next !== tabs) store.set(tabsAtom, next);
  }
  function ask(): void {
    desktopAPI.listTerminals().then(
      (listed) => {
        if (isOver) return;
        running = listed;
        reconcile();
      },
      // Without the list, tabs of terminals are opened as always.
      () => {},
    );
  }
  function end(): void {
    isOver = true;
    clearTimeout(timer);
    releases.forEach((release) => release());
  }
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** A Core can be away for long. */
  function countDown(): void {
    if (store.get(sessionRestoreStatusAtom) === "ready") timer ??= setTimeout(end, longestSearchMs);
  }
  const releases = [
    store.sub(tabsAtom, reconcile),
    store.sub(openWindowsAtom, ask),
    store.sub(sessionRestoreStatusAtom, countDown),
  ];
  countDown();
  ask();
  return end;
}

type Terminal = Pick<TerminalState, "terminalId" | "sessionId">;

/** Answers the same list when no terminal is missing. A tab whose shell has ended starts a new one when it is shown. */
function withTerminals(tabs: readonly TabRecord[], running: readonly Terminal[]): readonly TabRecord[] {
  return running.reduce((before, { terminalId, sessionId }) => {
    // Before the tabs of the sessions are back there is no place for it.
    const isKnown = before.some((tab) => tab.terminalId === terminalId);
    if (isKnown || sessionId === undefined || !before.some((tab) => tab.sessionId === sessionId)) return before;
    const title = newTerminalTitle(before, sessionId);
    return openTab(before, { type: "terminal", sessionId, terminalId, title, workSurface: "right" }).tabs;
  }, tabs);
}
