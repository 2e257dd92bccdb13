import { useStore } from "jotai";
import { useCallback } from "react";
import type { Store } from "../core-target/core-target-atoms";
import { touchMru } from "../tabs/recently-used";
import { activeTabIdAtom, tabMruAtom } from "../tabs/tab-atoms";
import type { TabRecord } from "../tabs/tab-record";
import { appModeAtom, currentConversationIdAtom, sidebarViewAtom } from "../window/window-atoms";

/** Makes a tab the active one, with all that follows from it. Null is a window without an active tab. */
export function activateTab(store: Store, tab: TabRecord | null): void {
  store.set(activeTabIdAtom, tab?.id ?? null);
  store.set(currentConversationIdAtom, tab?.type === "chat" ? tab.sessionId : null);
  if (!tab) return;
  store.set(tabMruAtom, (mru) => touchMru(mru, tab.sessionId));
  store.set(sidebarViewAtom, "conversations");
  if (tab.type === "chat") store.set(appModeAtom, "chat");
}

export function useActivateTab(): (tab: TabRecord | null) => void {
  const store = useStore();
  return useCallback((tab) => activateTab(store, tab), [store]);
}
