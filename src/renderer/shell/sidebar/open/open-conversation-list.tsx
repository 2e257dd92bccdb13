/*
 * Draws the open conversations as a short list that can be reordered and closed from its rows.
 * Tabs and conversations are joined by openConversations, and the entries then carry two ids: the
 * tab id serves closing and dragging, the conversation id serves focus, highlighting, renaming and
 * drafts. Mixing them up would address the wrong thing. Hooks run before the early return for an
 * empty list.
 */
import { useAtomValue, useStore } from "jotai";
import { GripVertical } from "lucide-react";
import { useEffect, useMemo } from "react";
import { ScrollRegion } from "../../../ui/scroll-region";
import { chatDraftsAtom, closeTabsOf, conversationsAtom, currentConversationIdAtom, tabsAtom } from "../../../state";
import { ConversationRow } from "../rows/conversation-row";
import { useSessionsOfOtherWindows } from "../rows/other-windows";
import { useRowFocus } from "../rows/row-focus";
import { renamedRowAtom } from "../sidebar-atoms";
import { openConversations } from "./open-conversations";
import { useRowReorder } from "./row-reorder";

/** The conversations that have a tab. It stands below the others, so that they stay in place when one is opened. */
export function OpenConversationList() {
  const store = useStore();
  const tabs = useAtomValue(tabsAtom);
  const conversations = useAtomValue(conversationsAtom);
  const currentId = useAtomValue(currentConversationIdAtom);
  const drafts = useAtomValue(chatDraftsAtom);
  const renamed = useAtomValue(renamedRowAtom);
  const elsewhere = useSessionsOfOtherWindows();
  const reorder = useRowReorder();
  const entries = useMemo(() => openConversations(tabs, conversations), [tabs, conversations]);
  // These are the tabs listed here and no others, so closing all of them leaves tabs of another
  // type open.
  const tabIds = entries.map(({ tabId }) => tabId);
  const { stopId, list } = useRowFocus(
    entries.map(({ conversation }) => conversation.id),
    currentId,
  );
  const { ref } = list;
  // Runs after the rows are in the DOM, so the mark of the current row is up to date when it is
  // looked up. "nearest" does not scroll if the row is already in view, and nothing happens if no
  // row is current or the list is not drawn.
  useEffect(() => {
    ref.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [ref, currentId]);
  if (entries.length === 0) return null;

  // Gathers the closing actions for one row. With a single entry there are no others to close, so
  // closeOthers is absent from the object altogether. With t1, t2 and t3 open, closeOthers of t2
  // closes t1 and t3 in one call.
  const closingOf = (tabId: string) => ({
    close: () => closeTabsOf(store, [tabId]),
    ...(entries.length > 1 && {
      closeOthers: () =>
        closeTabsOf(
          store,
          tabIds.filter((id) => id !== tabId),
        ),
    }),
    closeAll: () => closeTabsOf(store, tabIds),
  });

  // The section takes at most a third of the height and scrolls within itself, so many open
  // conversations cannot push the list above out of view.
  return (
    <section className="flex max-h-1/3 shrink-0 flex-col border-t border-border">
      <h2 className="flex justify-between pr-5.5 pl-4 pt-2.5 pb-0.5 text-caption text-muted-foreground tabular-nums">
        当前会话 <span>{entries.length}</span>
      </h2>
      <ScrollRegion className="min-h-0 [scrollbar-gutter:stable] px-2 pb-2">
        <ul {...list} data-list="open" aria-label="当前会话" className="flex flex-col gap-px">
          {entries.map(({ tabId, conversation }) => {
            const { id } = conversation;
            // The handle stays in the DOM and is merely transparent and deaf to the pointer while
            // it is not shown. The padding of the row makes room for it at the same moment, so it
            // does not cover the name.
            const showsHandle = reorder.showsHandle(tabId);
            // The drop line lies over the edge of the row without taking up space, so rows do not
            // shift under the pointer during a drag. An empty draft counts as none.
            return (
              <li
                key={tabId}
                {...reorder.rowOf(tabId)}
                className={`relative transition-[padding] ${showsHandle ? "pl-5" : ""} ${reorder.draggedId === tabId ? "opacity-40" : ""}`}
              >
                <span
                  {...reorder.handleOf(tabId)}
                  aria-hidden
                  data-riziro-reorder-handle
                  title="拖拽调整顺序"
                  className={`absolute inset-y-0 left-0 flex w-5 cursor-grab items-center justify-center text-muted-foreground transition-opacity *:size-4 ${showsHandle ? "" : "pointer-events-none opacity-0"}`}
                >
                  <GripVertical />
                </span>
                <ConversationRow
                  list="open"
                  conversation={conversation}
                  isActive={id === currentId}
                  isStop={id === stopId}
                  isRenaming={renamed?.list === "open" && renamed.id === id}
                  isInOtherWindow={elsewhere.has(id)}
                  hasDraft={Boolean(drafts.get(id))}
                  tab={closingOf(tabId)}
                />
                {reorder.place?.tabId === tabId && (
                  <span
                    className={`pointer-events-none absolute inset-x-0 h-0.5 bg-primary ${reorder.place.position === "before" ? "top-0" : "bottom-0"}`}
                  />
                )}
              </li>
            );
          })}
        </ul>
      </ScrollRegion>
    </section>
  );
}
