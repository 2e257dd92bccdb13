import { atom } from "jotai";
import type { TabRecord } from "./tab-record";

/** In the order of the tab bar. Every change stores a new list. */
export const tabsAtom = atom<readonly TabRecord[]>([]);
export const activeTabIdAtom = atom<string | null>(null);
/** Session ids of tabs, the most recently used first. */
export const tabMruAtom = atom<readonly string[]>([]);

/** The conversation that the active tab shows. */
export const currentConversationIdAtom = atom((get) => {
  const activeTabId = get(activeTabIdAtom);
  const tab = get(tabsAtom).find(({ id, type }) => id === activeTabId && type === "chat");
  return tab?.sessionId ?? null;
});
