import type { BrowserGuestRequest } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { browserGuestsAtom, guestKeyOf } from "./browser-states";
import { applyBrowserSessionState } from "./browser-tabs";

/** Shows nothing. Keeps what the window knows of the sessions' browsers at what the host says. */
export function BrowserListeners() {
  const store = useStore();
  useEffect(() => {
    let isTold = false;
    const takeGuests = (guests: readonly BrowserGuestRequest[]) => {
      isTold = true;
      store.set(browserGuestsAtom, new Map(guests.map((guest) => [guestKeyOf(guest), guest.ticket])));
    };
    const ends = [
      desktopAPI.onBrowserGuestsChanged(takeGuests),
      desktopAPI.onAgentBrowserStateChanged((state) => applyBrowserSessionState(store, state)),
    ];
    desktopAPI.connectBrowserGuestHost().then(
      (guests) => isTold || takeGuests(guests),
      (error: unknown) => console.error("[浏览器] 没能连接:", error),
    );
    return () => ends.forEach((end) => end());
  }, [store]);
  return null;
}
