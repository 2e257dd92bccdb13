import { atom } from "jotai";
import { elsewhere } from "../../lib/hands";
import type { Store } from "../core-target/core-target-atoms";
import { routeToSessionWindow } from "../sessions/route-session";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { openWindowsAtom } from "../window/window-atoms";
import { isAtWork } from "./children";
import { agentSessionsAtom, agentSessionsByIdAtom } from "./session-list";

const isOpen = (store: Store, id: string | null | undefined) =>
  store.get(tabsAtom).some(({ type, sessionId }) => type === "agent" && sessionId === id);

const childrenAtWorkAtom = atom((get) =>
  get(agentSessionsAtom).filter((each) => each.sourceDelegationId && each.parentSessionId && isAtWork(each)),
);

/** Who hands work to others gets a tab for each of them, where the parent is open and behind what is in front. */
export function openChildTabs(store: Store): () => void {
  /** Once for each time that a child works: a tab that the person closes stays closed. */
  let offered: ReadonlySet<string> = new Set();
  let hasEnded = false;

  function openBehind(sessionIds: readonly string[]): boolean {
    const sessions = store.get(agentSessionsByIdAtom);
    const children = sessionIds.flatMap((id) => sessions.get(id) ?? []).filter(isAtWork);
    const added = children.filter(({ id }) => !isOpen(store, id));
    if (hasEnded || added.length === 0) return false;
    store.set(tabsAtom, (tabs) =>
      added.reduce((all, { id: sessionId, title }) => openTab(all, { type: "agent", sessionId, title }).tabs, tabs),
    );
    return false;
  }
  function update(): void {
    const atWork = store.get(childrenAtWorkAtom).filter(({ parentSessionId }) => isOpen(store, parentSessionId));
    const before = offered;
    offered = new Set(atWork.map(({ id }) => id));
    const added = [...offered].filter((id) => !before.has(id) && !isOpen(store, id));
    // No other window can show them.
    if (store.get(openWindowsAtom).length === 1) return void openBehind(added);
    for (const sessionId of added) {
      void routeToSessionWindow(store, { type: "agent", sessionId }, elsewhere, () => openBehind([sessionId]), false);
    }
  }
  update();
  const stop = store.sub(childrenAtWorkAtom, update);
  return () => {
    hasEnded = true;
    stop();
  };
}
