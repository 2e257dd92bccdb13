import { useStore } from "jotai";
import { useCallback } from "react";
import type { NotedPlace } from "../../lib/hands";
import type { Store } from "../core-target/core-target-atoms";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import type { SessionType } from "../tabs/tab-record";
import { leadToTab } from "./lead-to-tab";
import { routeToSessionWindow, type SessionRoute } from "./route-session";
import { writeOnAfterPress } from "./write-on";

type OpenSession = (type: SessionType, sessionId: string, title: string) => Promise<SessionRoute>;

/** For the press itself: opens a session in a tab, or brings the window forward that shows it already. */
export function useOpenSession(): OpenSession {
  const store = useStore();
  return useCallback(
    async (type, sessionId, title) => {
      let route: SessionRoute = "blocked";
      await writeOnAfterPress(store, async (place) => {
        route = await openSession(store, { type, sessionId, title }, place);
        return route === "local" ? { type, sessionId } : undefined;
      });
      return route;
    },
    [store],
  );
}

/** `place` was noted when the person asked for it: whoever is elsewhere by now is not led away. */
export function openSession(
  store: Store,
  request: { type: SessionType; sessionId: string; title: string },
  place: NotedPlace,
  focusOther = true,
): Promise<SessionRoute> {
  return routeToSessionWindow(store, request, place, () => openHere(store, request, place), focusOther);
}

/** Opens a tab in this window without asking who else shows the session. Answers whether it is in view. */
export function openHere(store: Store, request: Parameters<typeof openTab>[1], place: NotedPlace): boolean {
  const { tabs, activeTabId } = openTab(store.get(tabsAtom), request);
  store.set(tabsAtom, tabs);
  return leadToTab(store, activeTabId, place);
}
