import { isCoreSessionId } from "@riziro/shared/core-target";
import { atom } from "jotai";
import { flushSync } from "react-dom";
import { notePlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { focusHome, focusTabView } from "../keys";
import { activateTab } from "../sessions/activate-tab";
import { openHere } from "../sessions/open-session";
import { activeTabAtom, tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import { isWorkTab, mruKeyOf, scratchTabId, type TabRecord } from "../tabs/tab-record";
import { newTerminalTitle } from "./terminal-title";

/** Why the session in front has no terminal, if it has none. */
export const noTerminalReasonAtom = atom((get) => {
  const isFarAway = isCoreSessionId(get(activeTabAtom)?.sessionId ?? "");
  return isFarAway ? "这个会话在另一台设备上工作，终端只能打开这台电脑上的文件夹" : undefined;
});

/** Opens one more terminal beside a session; it begins where that works. */
export function openTerminal(store: Store, sessionId: string): void {
  const terminalId = crypto.randomUUID();
  const title = newTerminalTitle(store.get(tabsAtom), sessionId);
  flushSync(() =>
    openHere(store, { type: "terminal", sessionId, terminalId, workSurface: "right", title }, notePlace()),
  );
  // The terminal comes a moment later. Were the focus nowhere until then, the composer could take the command for a message.
  const tab = store.get(tabsAtom).find((each) => each.terminalId === terminalId);
  if (tab) focusTabView(tab.id);
}

/** One key leads from the conversation to its terminal, which opens when there is none, and back again. */
export function toggleTerminal(store: Store): void {
  const reason = store.get(noTerminalReasonAtom);
  if (reason) return void toast.info(reason, { id: "no-terminal" });
  const active = store.get(activeTabAtom);
  const focused = document.activeElement?.closest<HTMLElement>("[data-terminal-id]");
  if (focused) {
    // Where there is no room for both, the terminal has taken the conversation's place.
    const isAlone = active && isWorkTab(active);
    const owner = store.get(tabsAtom).find((tab) => !isWorkTab(tab) && tab.sessionId === active?.sessionId);
    if (isAlone && owner) flushSync(() => activateTab(store, owner));
    focusHome();
    return;
  }
  const sessionId = active?.sessionId ?? scratchTabId;
  const latest = latestTerminalOf(store, sessionId);
  if (!latest) return openTerminal(store, sessionId);
  flushSync(() => activateTab(store, latest));
  focusTabView(latest.id);
}

function latestTerminalOf(store: Store, sessionId: string): TabRecord | undefined {
  const terminals = store.get(tabsAtom).filter((tab) => tab.type === "terminal" && tab.sessionId === sessionId);
  const used = store.get(tabMruAtom).find((key) => terminals.some((tab) => mruKeyOf(tab) === key));
  return terminals.find((tab) => mruKeyOf(tab) === used) ?? terminals[0];
}
