import type { BrowserTabRef } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { applyBrowserSessionState } from "../../state";
import { useAppSetting } from "../../state/settings/app-settings";
import { normalizeBrowserInput, searchAddressOf } from "./address-text";

interface Attempt {
  address: string;
  /** What the page showed before. Once it shows something else, the attempt is history. */
  from: string;
  failure?: string;
}

/** Opens what somebody has typed. Its address and what went wrong stay until the page shows something else. */
export function useOpenAddress(page: BrowserTabRef, shown: string) {
  const searchAddress = useAppSetting("browserSearchUrl") || "https://www.bing.com/search";
  const store = useStore();
  const [latest, setLatest] = useState<Attempt | null>(null);
  const attempt = latest?.from === shown ? latest : null;
  // For good: the person may go back to where it began.
  if (latest && !attempt) setLatest(null);

  async function open(typed: string): Promise<void> {
    const address = normalizeBrowserInput(typed, searchAddress);
    if (!address) return;
    const mine: Attempt = { address, from: shown };
    const settle = (outcome: Attempt | null) => setLatest((current) => (current === mine ? outcome : current));
    setLatest(mine);
    try {
      applyBrowserSessionState(store, await desktopAPI.navigateAgentBrowser({ ...page, url: address }));
      settle(null);
    } catch (error) {
      settle({ ...mine, failure: failureText(error) });
    }
  }
  return {
    open: (typed: string) => void open(typed),
    address: attempt?.address,
    failure: attempt?.failure,
    /** Goes back to what the page shows. */
    forget: () => setLatest(null),
    searchFor: (text: string) => searchAddressOf(text, searchAddress),
  };
}
