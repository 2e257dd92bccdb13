import type { TerminalState } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import type { TabRecord } from "../tabs/tab-record";
import { newTerminalTitle } from "./terminal-title";

/** By then the tabs of the last time are back. */
const longestRestoreMs = 10_000;

/**
 * Gives every shell that runs a tab beside its session: after a reload, and when a session has come from another
 * window. The returned function ends the search.
 */
export function findTerminals(store: Store): () => void {
  let end = () => {};
  let isOver = false;
  desktopAPI.listTerminals().then(
    (running) => {
      if (isOver || running.length === 0) return;
      let missing: readonly Terminal[] = running;
      function reconcile(): void {
        const tabs = store.get(tabsAtom);
        const next = withTerminals(tabs, missing);
        // Whoever closes it afterwards means it.
        missing = missing.filter(({ terminalId }) => !next.some((tab) => tab.terminalId === terminalId));
        if (next !== tabs) store.set(tabsAtom, next);
      }
      const release = store.sub(tabsAtom, reconcile);
      const timer = setTimeout(release, longestRestoreMs);
      end = () => {
        clearTimeout(timer);
        release();
      };
      reconcile();
    },
    // Then its tabs are opened as always.
    () => {},
  );
  return () => {
    isOver = true;
    end();
  };
}

type Terminal = Pick<TerminalState, "terminalId" | "sessionId">;

/** The same list when nothing is missing. A tab whose shell has ended starts a new one when it is shown. */
function withTerminals(tabs: readonly TabRecord[], running: readonly Terminal[]): readonly TabRecord[] {
  return running.reduce((before, { terminalId, sessionId }) => {
    // Before the tabs of the sessions are back there is no place for it.
    const isKnown = before.some((tab) => tab.terminalId === terminalId);
    if (isKnown || sessionId === undefined || !before.some((tab) => tab.sessionId === sessionId)) return before;
    const title = newTerminalTitle(before, sessionId);
    return openTab(before, { type: "terminal", sessionId, terminalId, title, workSurface: "right" }).tabs;
  }, tabs);
}
