import { useStore } from "jotai";
import { useCallback } from "react";
import { flushSync } from "react-dom";
import { notePlace, type NotedPlace } from "../../lib/hands";
import { writeAhead } from "../../lib/write-ahead";
import type { Store } from "../core-target/core-target-atoms";
import { findHome, focusOn } from "../keys/navigation/marks";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import type { SessionType } from "../tabs/tab-record";
import { leadToTab } from "./lead-to-tab";
import { draftsAtoms } from "./session-atoms";
import { routeToSessionWindow, type SessionRoute } from "./route-session";

type OpenSession = (type: SessionType, sessionId: string, title: string) => Promise<SessionRoute>;

/** For the press itself: opens a session in a tab, or brings the window forward that shows it already. */
export function useOpenSession(): OpenSession {
  const store = useStore();
  return useCallback(
    async (type, sessionId, title) => {
      const place = notePlace();
      // Whoever moves through a list with the keys keeps the focus there.
      const isByKeys = document.querySelector(":focus-visible") !== null;
      const opener = document.activeElement as HTMLElement | null;
      const handOver = isByKeys ? undefined : writeAhead("正在打开会话");
      const route = await openSession(store, { type, sessionId, title }, place);
      requestAnimationFrame(
        () =>
          void handOver?.((words, hadFocus) => {
            const isHere = route === "local";
            if (words && isHere) {
              const draft = store.get(draftsAtoms[type]).get(sessionId) ?? "";
              flushSync(() =>
                store.set(draftsAtoms[type], (drafts) => new Map([...drafts, [sessionId, draft + words]])),
              );
            }
            if (hadFocus && !(isHere && focusOn(findHome()))) opener?.focus();
          }),
      );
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
