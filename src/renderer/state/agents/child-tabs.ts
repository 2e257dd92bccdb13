import { atom } from "jotai";
import type { Store } from "../core-target/core-target-atoms";
import { routeToSessionWindow } from "../sessions/route-session";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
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

  function openBehind(sessionId: string): void {
    const child = store.get(agentSessionsByIdAtom).get(sessionId);
    if (hasEnded || !child || !isAtWork(child) || isOpen(store, sessionId)) return;
    store.set(tabsAtom, openTab(store.get(tabsAtom), { type: "agent", sessionId, title: child.title }).tabs);
  }
  function update(): void {
    const atWork = store.get(childrenAtWorkAtom).filter(({ parentSessionId }) => isOpen(store, parentSessionId));
    const before = offered;
    offered = new Set(atWork.map(({ id }) => id));
    for (const sessionId of offered) {
      if (before.has(sessionId) || isOpen(store, sessionId)) continue;
      void routeToSessionWindow(store, { type: "agent", sessionId }, () => openBehind(sessionId), false);
    }
  }
  update();
  const stop = store.sub(childrenAtWorkAtom, update);
  return () => {
    hasEnded = true;
    stop();
  };
}
