import { nameSome } from "@riziro/shared";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { closeTabs } from "../tabs/close-tabs";
import { tabsAtom } from "../tabs/tab-atoms";
import type { TabRecord } from "../tabs/tab-record";

/** What the person wants to close although something runs in it. It stays when they have answered, for the dialog to leave. */
export const heldClosingAtom = atom({ isOpen: false, interrupted: "", close() {} });

/** A terminal ends with its tab, and with that of its session. Whoever has a program in one is asked before. */
export function closeWhenAgreed(store: Store, tabIds: readonly string[], close: () => void): void {
  const { closedTabs } = closeTabs(store.get(tabsAtom), null, tabIds, []);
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
