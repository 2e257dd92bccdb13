/*
 * Draws the open sessions of one type under a heading that folds them away. The entries come from
 * listOpenSessions, and their order is also the order of the tab ids used for closing. Whether the
 * list is unfolded is kept in an atom, so the choice outlives this component, which draws nothing
 * without entries. Row focus, dragging and the marks for other windows come from hooks that run
 * before that early return.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { ChevronRight, GripVertical } from "lucide-react";
import { useEffect, useMemo } from "react";
import { ScrollRegion } from "../../../ui/scroll-region";
import { currentSessionIdAtom, sessionListAtoms, tabsAtom, type SessionType } from "../../../state";
import { closeTabsHere } from "../../tabs/keep-focus";
import { SessionRow } from "../rows/session-row";
import { useSessionsOfOtherWindows } from "../rows/other-windows";
import { useRowFocus } from "../rows/row-focus";
import { openListShownAtom, renamedRowAtom } from "../sidebar-atoms";
import { listOpenSessions } from "./open-sessions";
import { useRowReorder } from "./row-reorder";

/** The sessions that have a tab. It stands below the others, so that they stay in place when one is opened. */
export function OpenSessionList({ type }: { type: SessionType }) {
  const store = useStore();
  const tabs = useAtomValue(tabsAtom);
  const sessions = useAtomValue(sessionListAtoms[type]);
  const currentId = useAtomValue(currentSessionIdAtom);
  const renamed = useAtomValue(renamedRowAtom);
  const elsewhere = useSessionsOfOtherWindows();
  const reorder = useRowReorder();
  const [isShown, setIsShown] = useAtom(openListShownAtom);
  const entries = useMemo(() => listOpenSessions(tabs, sessions), [tabs, sessions]);
  // The id of an entry does double duty: it is compared with the current session, and it is handed
  // on as a tab id for closing and reordering. Whatever listOpenSessions returns must keep both
  // uses valid.
  const tabIds = entries.map(({ id }) => id);
  const { stopId, list } = useRowFocus(tabIds, currentId);
  const { ref } = list;
  // Folding removes the list from the DOM, so isShown is among the dependencies: on unfolding, the
  // list is new and the current row has to be brought into view again. While it is folded the ref
  // is empty and nothing happens.
  useEffect(() => {
    ref.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [ref, currentId, isShown]);
  if (entries.length === 0) return null;

  // Each action passes its tabs in a single call, so they are closed as one group. For a lone
  // entry the spread adds nothing, and a row can tell from the missing closeOthers that there is
  // nothing else to close.
  const closingOf = (tabId: string) => ({
    close: () => closeTabsHere(store, [tabId]),
    ...(entries.length > 1 && {
      closeOthers: () =>
        closeTabsHere(
          store,
          tabIds.filter((id) => id !== tabId),
        ),
    }),
    closeAll: () => closeTabsHere(store, tabIds),
  });

  // The heading is a button outside the scrolling part, so it stays in place and still gives the
  // number of open sessions when the list is folded. The chevron turns by way of aria-expanded,
  // which keeps its look and the announced state in step.
  return (
    <section className="flex max-h-1/3 shrink-0 flex-col border-t border-border">
      <h2>
        <button
          type="button"
          aria-expanded={isShown}
          onClick={() => setIsShown(!isShown)}
          className="group flex h-9 w-full items-center gap-1 pr-5.5 pl-3 text-caption text-muted-foreground tabular-nums transition-colors hover:text-foreground focus-visible:-outline-offset-2"
        >
          <ChevronRight aria-hidden className="size-4 shrink-0 transition-transform group-aria-expanded:rotate-90" />
          <span className="flex-1 text-start">当前会话</span> {entries.length}
        </button>
      </h2>
      {isShown && (
        <ScrollRegion className="min-h-0 [scrollbar-gutter:stable] px-2 pb-2">
          <ul {...list} data-list="open" aria-label="当前会话" className="flex flex-col gap-px">
            {entries.map((session) => {
              const { id } = session;
              // Whether the handle shows is decided per row and used twice, for the row's padding
              // and for the handle's visibility; the two must change together or the handle would
              // lie over the title.
              const showsHandle = reorder.showsHandle(id);
              // A rename counts here only if it was started in the list called "open", because the
              // same session can have a row in the main list too, and both would otherwise go into
              // editing.
              return (
                <li
                  key={id}
                  {...reorder.rowOf(id)}
                  className={`relative transition-[padding] ${showsHandle ? "pl-5" : ""} ${reorder.draggedId === id ? "opacity-40" : ""}`}
                >
                  <span
                    {...reorder.handleOf(id)}
                    aria-hidden
                    data-riziro-reorder-handle
                    title="拖拽调整顺序"
                    className={`absolute inset-y-0 left-0 flex w-5 cursor-grab items-center justify-center text-muted-foreground transition-opacity *:size-4 ${showsHandle ? "" : "pointer-events-none opacity-0"}`}
                  >
                    <GripVertical />
                  </span>
                  <SessionRow
                    list="open"
                    type={type}
                    session={session}
                    isActive={id === currentId}
                    isStop={id === stopId}
                    isRenaming={renamed?.list === "open" && renamed.id === id}
                    isInOtherWindow={elsewhere.has(id)}
                    tab={closingOf(id)}
                  />
                  {reorder.lineAt(id)}
                </li>
              );
            })}
          </ul>
        </ScrollRegion>
      )}
    </section>
  );
}
