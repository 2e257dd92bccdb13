import type { BrowserPageProjection, BrowserTabRef } from "@riziro/shared/messages";
import { atom } from "jotai";

/** What the browser of each agent session shows, as the host last told it; a session without pages has none. */
export const browserSessionStatesAtom = atom<ReadonlyMap<string, BrowserPageProjection>>(new Map());

/** The pages that this window may show, with the ticket for their `WebView`. */
export const browserGuestsAtom = atom<ReadonlyMap<string, string>>(new Map());

export const guestKeyOf = ({ sessionId, tabId }: BrowserTabRef) => `${sessionId}:${tabId}`;
