import { nameSome } from "@riziro/shared";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { closePagesWithSessions, pagesWithSessions } from "../browser/close-browser-page";
import type { Store } from "../core-target/core-target-atoms";
import { closeTabs } from "../tabs/close-tabs";
import { tabsAtom } from "../tabs/tab-atoms";
import { isSessionTab, type TabRecord } from "../tabs/tab-record";

/** What the person wants to close although something runs in it. It stays when they have answered, for the dialog to leave. */
export const heldClosingAtom = atom({ isOpen: false, interrupted: "", close() {} });

/**
 * A terminal ends with its tab, and with that of its session. Whoever has a program in one is asked before. A session also
 * takes its pages along, and one of these can ask whether it may go: then `close` gets the other tabs.
 */
export function closeWhenAgreed(
  store: Store,
  tabIds: readonly string[],
  closeThese: (tabIds: readonly string[]) => void,
): void {
  const { closedTabs } = closeTabs(store.get(tabsAtom), null, tabIds, []);
  function close(): void {
    if (pagesWithSessions(store, closedTabs).length === 0) return closeThese(tabIds);
    void closePagesWithSessions(store, closedTabs).then((held) => {
      const isHeld = (id: string) =>
        closedTabs.some((tab) => tab.id === id && isBesidePages(tab) && held.includes(tab.sessionId));
      const rest = tabIds.filter((id) => !isHeld(id));
      if (rest.length > 0) closeThese(rest);
    });
  }
  const terminals = closedTabs.filter(({ terminalId }) => terminalId);
  if (terminals.length === 0) return close();
  const ask = (interrupted: readonly TabRecord[]) =>
    store.set(heldClosingAtom, {
      isOpen: true,
      interrupted: nameSome(interrupted.map(({ title }) => `“${title}”`)),
      close,
    });
  void desktopAPI.listBusyTerminals().then(
    (busy) => {
      const interrupted = terminals.filter(({ terminalId }) => busy.includes(terminalId!));
      if (interrupted.length > 0) ask(interrupted);
      else close();
    },
    (error: unknown) => {
      console.error("[终端] 不知道还有什么在运行:", error);
      ask(terminals);
    },
  );
}

/** What the session takes along otherwise closes when it is named itself. */
const isBesidePages = (tab: TabRecord) => isSessionTab(tab) || tab.browserTabId !== undefined;
