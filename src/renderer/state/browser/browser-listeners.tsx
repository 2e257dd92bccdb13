/*
 * Ties the host's browser events to the store for as long as the component is mounted. Events for
 * guests, states, downloads and selections each go to their handler, and changes of tabs or
 * browser states bring tabs and pages back in line. A second part sends the window's theme to the
 * host, at the start and again when the page colours change.
 */
import type { BrowserGuestRequest } from "@riziro/shared/messages";
import { viewerThemeTokens } from "@riziro/shared/preview";
import { useStore } from "jotai";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { followPageColors } from "../theme/page-colors";
import { themeLookAtom } from "../theme/theme-state";
import { quoteSelection } from "../agents/composer-chips";
import { tabsAtom } from "../tabs/tab-atoms";
import { browserGuestsAtom, browserSessionStatesAtom, guestKeyOf } from "./browser-states";
import { applyBrowserSessionState, followPages } from "./browser-tabs";
import { tellOfDownload } from "./downloads";
import { tellOfWaitingPages } from "./waiting-pages";

/** Shows nothing. Keeps what the window knows of the sessions' browsers at what the host says. */
export function BrowserListeners() {
  const store = useStore();
  useEffect(() => {
    // A guest event can come before the connect call answers. That answer may then be older than
    // what the event brought, so it is dropped.
    let isTold = false;
    const takeGuests = (guests: readonly BrowserGuestRequest[]) => {
      isTold = true;
      store.set(browserGuestsAtom, new Map(guests.map((guest) => [guestKeyOf(guest), guest.ticket])));
    };
    // Listeners are in place before the host is connected below, so no guest change falls in
    // between. `followPages` writes `tabsAtom`, which runs it again; that ends because it leaves
    // the atom alone when nothing has changed.
    const ends = [
      desktopAPI.onBrowserGuestsChanged(takeGuests),
      desktopAPI.onAgentBrowserStateChanged((state) => applyBrowserSessionState(store, state)),
      desktopAPI.onAgentBrowserDownloadStatus((download) => tellOfDownload(store, download)),
      desktopAPI.onAgentBrowserLocalFileSelection((selection) => quoteSelection(store, selection)),
      tellOfWaitingPages(store),
      // A conversation has been opened, or the host could not close a page.
      store.sub(tabsAtom, () => followPages(store)),
      store.sub(browserSessionStatesAtom, () => followPages(store)),
      tellTheme(() => store.get(themeLookAtom).tone),
    ];
    desktopAPI.connectBrowserGuestHost().then(
      (guests) => isTold || takeGuests(guests),
      (error: unknown) => console.error("[浏览器] 没能连接:", error),
    );
    return () => ends.forEach((end) => end());
  }, [store]);
  return null;
}

/** Local files in the browser are shown in the window's colours. */
function tellTheme(modeNow: () => "light" | "dark"): () => void {
  let told = "";
  function tell(): void {
    const style = getComputedStyle(document.documentElement);
    const tokens = Object.fromEntries(
      viewerThemeTokens.map((name) => [name, style.getPropertyValue(`--${name}`).trim()]),
    );
    const theme = { mode: modeNow(), tokens };
    // A colour change that leaves mode and tokens the same is not sent. `told` is set before the
    // call ends, so a theme that failed is not sent again until another one has been.
    if (JSON.stringify(theme) === told) return;
    told = JSON.stringify(theme);
    desktopAPI.refreshBrowserPreviewTheme(theme).catch((error: unknown) => {
      console.error("[浏览器] 没能更换文件预览的颜色:", error);
    });
  }
  tell();
  return followPageColors(tell);
}
