import { toast } from "sonner";
import type { Store } from "../core-target/core-target-atoms";
import { browserTabIdFor } from "../tabs/tab-record";
import { shownTabIdsAtom } from "../tabs/work-surfaces";
import { browserSessionStatesAtom } from "./browser-states";
import { showPage } from "./show-page";

/** An agent stands still while a page of it waits for an answer, so whoever does not see the page is told. */
export function tellOfWaitingPages(store: Store): () => void {
  let told = new Set<string>();
  function update(): void {
    const shown = store.get(shownTabIdsAtom);
    const waiting = [...store.get(browserSessionStatesAtom).values()].flatMap(({ sessionId, tabs }) =>
      tabs.flatMap(({ tabId, title, dialog }) => {
        const id = browserTabIdFor(sessionId, tabId);
        return dialog && !shown.includes(id) ? [{ notice: `browser-dialog-${dialog.id}`, id, title }] : [];
      }),
    );
    const current = new Set(waiting.map(({ notice }) => notice));
    for (const notice of told) if (!current.has(notice)) toast.dismiss(notice);
    for (const { notice, id, title } of waiting.filter((each) => !told.has(each.notice))) {
      const action = { label: "前往", onClick: () => showPage(store, id) };
      toast.warning(`网页“${title}”在等你回应`, { id: notice, duration: Infinity, action });
    }
    told = current;
  }
  const ends = [store.sub(browserSessionStatesAtom, update), store.sub(shownTabIdsAtom, update)];
  return () => ends.forEach((end) => end());
}
