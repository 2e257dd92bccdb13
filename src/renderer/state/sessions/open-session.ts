import { useStore } from "jotai";
import { useCallback } from "react";
import type { Store } from "../core-target/core-target-atoms";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import type { SessionType } from "../tabs/tab-record";
import { activateTab } from "./activate-tab";
import { routeToSessionWindow, type SessionRoute } from "./route-session";

interface OpenSessionOptions {
  /** "skip-other" leaves a window that shows the session already where it is. */
  routing?: "skip-other";
}

type OpenSession = (type: SessionType, sessionId: string, title: string) => Promise<SessionRoute>;

/** Opens a session in a tab, or brings the window forward that shows it already. */
export function useOpenSession({ routing }: OpenSessionOptions = {}): OpenSession {
  const store = useStore();
  return useCallback(
    (type, sessionId, title) => openSession(store, { type, sessionId, title }, routing !== "skip-other"),
    [store, routing],
  );
}

export function openSession(
  store: Store,
  request: { type: SessionType; sessionId: string; title: string },
  focusOther = true,
): Promise<SessionRoute> {
  const { type, sessionId } = request;
  return routeToSessionWindow(store, { type, sessionId }, () => openHere(store, request), focusOther);
}

/** Opens a tab in this window without asking who else shows the session. */
export function openHere(store: Store, request: Parameters<typeof openTab>[1]): void {
  const { tabs, activeTabId } = openTab(store.get(tabsAtom), request);
  store.set(tabsAtom, tabs);
  activateTab(store, tabs.find(({ id }) => id === activeTabId) ?? null);
}
