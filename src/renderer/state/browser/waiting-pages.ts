/*
 * Raises a toast for each browser dialog whose page is not on screen, and takes it down once the
 * dialog is gone or the page is shown. Every change of the browser states or of the shown tabs
 * computes the waiting dialogs anew, and only the difference from the last run reaches the toasts.
 * A click on one leads to the page, by way of its session where no tab has it.
 */
import { notePlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { agentSessionsAtom } from "../agents/session-list";
import { openHere } from "../sessions/open-session";
import { leadBelowSettings } from "../settings/settings-dialog";
import { tabsAtom } from "../tabs/tab-atoms";
import { browserTabIdFor } from "../tabs/tab-record";
import { shownTabIdsAtom } from "../tabs/work-surfaces";
import { browserSessionStatesAtom } from "./browser-states";
import { showPage } from "./show-page";

/** An agent stands still while a page of it waits for an answer, so whoever does not see the page is told. */
export function tellOfWaitingPages(store: Store): () => void {
  // Holds notices, not visible toasts: one that the person has closed stays in here and is not
  // raised again while its dialog waits unseen.
  let told = new Set<string>();
  function goTo(id: string, sessionId: string): void {
    // An agent goes on while its session is closed here, and then no tab shows its pages.
    const isOpen = store.get(tabsAtom).some((tab) => tab.id === id);
    const title = store.get(agentSessionsAtom).find((session) => session.id === sessionId)?.title ?? "";
    // This comes before `showPage`, which does nothing for an id that no tab has.
    if (!isOpen) openHere(store, { type: "agent", sessionId, title }, notePlace());
    showPage(store, id);
    leadBelowSettings(store);
  }
  function update(): void {
    const shown = store.get(shownTabIdsAtom);
    const waiting = [...store.get(browserSessionStatesAtom).values()].flatMap(({ sessionId, tabs }) =>
      tabs.flatMap(({ tabId, title, dialog }) => {
        const id = browserTabIdFor(sessionId, tabId);
        if (!dialog || shown.includes(id)) return [];
        const name = title || URL.parse(dialog.origin ?? "")?.host;
        return [{ notice: `browser-dialog-${dialog.id}`, id, name, sessionId }];
      }),
    );
    // A page that comes into view drops out of this set. Hidden again with its dialog still open,
    // it counts as new and is told of once more.
    const current = new Set(waiting.map(({ notice }) => notice));
    for (const notice of told) if (!current.has(notice)) toast.dismiss(notice);
    for (const { notice, id, name, sessionId } of waiting.filter((each) => !told.has(each.notice))) {
      const action = { label: "前往", onClick: () => goTo(id, sessionId) };
      toast.warning(`网页“${name}”在等你回应`, { id: notice, duration: Infinity, action });
    }
    told = current;
  }
  const ends = [store.sub(browserSessionStatesAtom, update), store.sub(shownTabIdsAtom, update)];
  return () => ends.forEach((end) => end());
}
