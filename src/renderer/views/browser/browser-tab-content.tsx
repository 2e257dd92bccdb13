import { useAtomValue, useStore } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import {
  browserGuestsAtom,
  browserSessionStatesAtom,
  foregroundTabIdAtom,
  guestKeyOf,
  readBrowserState,
  shownTabIdsAtom,
} from "../../state";
import { browserPageState } from "./browser-page-state";
import { BrowserSurface } from "./browser-surface";

interface BrowserTabContentProps {
  /** Of the tab in this window. */
  tabId: string;
  sessionId: string;
  browserTabId: string;
}

/** A page of the web in the browser that person and agent share. */
export function BrowserTabContent({ tabId, sessionId, browserTabId }: BrowserTabContentProps) {
  const state = browserPageState(useAtomValue(browserSessionStatesAtom).get(sessionId), browserTabId);
  const ticket = useAtomValue(browserGuestsAtom).get(guestKeyOf({ sessionId, tabId: browserTabId }));
  const isShown = useAtomValue(shownTabIdsAtom).includes(tabId);
  const isActive = useAtomValue(foregroundTabIdAtom) === tabId && isShown;
  const store = useStore();
  const isKnown = state !== null;

  useEffect(() => {
    if (isKnown) return;
    readBrowserState(store, sessionId).catch((error: unknown) => console.error("[浏览器] 没能读取:", error));
  }, [store, sessionId, isKnown]);

  useEffect(() => {
    if (!ticket) return;
    const tell = (visible: boolean) =>
      desktopAPI.setBrowserGuestVisibility([{ sessionId, tabId: browserTabId, ticket, visible }]);
    tell(isShown);
    return () => tell(false);
  }, [sessionId, browserTabId, ticket, isShown]);

  const isLive = ticket !== undefined;
  /** The page that the person looks at is the one that the agent hears of. One that rests comes back to life. */
  const select = useEffectEvent(() => {
    if (!state || (state.isFront && isLive)) return;
    desktopAPI.selectAgentBrowserTab({ sessionId, tabId: browserTabId }).catch((error: unknown) => {
      const isThere = browserPageState(store.get(browserSessionStatesAtom).get(sessionId), browserTabId);
      // An agent may have closed it: then it rested only for a moment before it was gone.
      if (isThere) console.error("[浏览器] 没能选择网页:", error);
    });
  });
  useEffect(() => {
    if (isShown) select();
  }, [isShown, isKnown, isLive]);
  useEffect(() => {
    if (isActive) select();
  }, [isActive]);

  if (!state) return null;
  return (
    <BrowserSurface
      page={{ sessionId, tabId: browserTabId }}
      state={state}
      ticket={ticket}
      isShown={isShown}
      isActive={isActive}
    />
  );
}
