import type { BrowserPageProjection, BrowserTabRef } from "@riziro/shared/messages";
import { atom } from "jotai";

/** What windows use of it: the pages, which of them is in front, and what the agent does there. */
export type BrowserSessionState = Pick<
  BrowserPageProjection,
  "sessionId" | "activeTabId" | "agentTabId" | "tabs" | "trace"
>;

/** As the host last told them, sessions without pages included. */
export const toldBrowserStatesAtom = atom<ReadonlyMap<string, BrowserSessionState>>(new Map());

/** Pages whose tabs the person has closed. The host may still speak of them for a moment. */
export const closedPagesAtom = atom<ReadonlySet<string>>(new Set<string>());

/** What the browser of each agent session shows; a session without pages has none. */
export const browserSessionStatesAtom = atom<ReadonlyMap<string, BrowserSessionState>>((get) => {
  const closed = get(closedPagesAtom);
  const states = [...get(toldBrowserStatesAtom).values()].map((state) => ({
    ...state,
    tabs: state.tabs.filter(({ tabId }) => !closed.has(tabId)),
  }));
  return new Map(states.filter(({ tabs }) => tabs.length > 0).map((state) => [state.sessionId, state]));
});

/** The pages that this window may show, with the ticket for their `WebView`. */
export const browserGuestsAtom = atom<ReadonlyMap<string, string>>(new Map());

export const guestKeyOf = ({ sessionId, tabId }: BrowserTabRef) => `${sessionId}:${tabId}`;
