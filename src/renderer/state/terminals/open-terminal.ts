import { isCoreSessionId } from "@riziro/shared/core-target";
import { atom } from "jotai";
import { flushSync } from "react-dom";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { focusHome } from "../keys";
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
  leaveField();
  openHere(store, {
    type: "terminal",
    sessionId,
    terminalId: crypto.randomUUID(),
    workSurface: "right",
    title: newTerminalTitle(store.get(tabsAtom), sessionId),
  });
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
  leaveField();
  flushSync(() => activateTab(store, latest));
  document.querySelector<HTMLElement>(`[data-terminal-id="${latest.terminalId}"] textarea`)?.focus();
}

function latestTerminalOf(store: Store, sessionId: string): TabRecord | undefined {
  const terminals = store.get(tabsAtom).filter((tab) => tab.type === "terminal" && tab.sessionId === sessionId);
  const used = store.get(tabMruAtom).find((key) => terminals.some((tab) => mruKeyOf(tab) === key));
  return terminals.find((tab) => mruKeyOf(tab) === used) ?? terminals[0];
}

/** A terminal that appears takes the focus, unless somebody writes elsewhere. */
function leaveField(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}
