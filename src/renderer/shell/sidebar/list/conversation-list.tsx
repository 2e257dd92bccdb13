/*
 * Draws the conversations as a virtual list under date headings. The atoms are filtered by view
 * and grouped by day, then flattened into `items` for the virtualizer and `ids` for the keyboard
 * focus. The virtualizer gives each drawn line its offset, and the `ul` is given the total height
 * so that the scrollbar fits the whole list. Loading, error and empty states return early, but
 * only after all hooks have run.
 */
import { defaultRangeExtractor, useVirtualizer } from "@tanstack/react-virtual";
import { useAtomValue, useSetAtom } from "jotai";
import { useMemo, useRef } from "react";
import { EmptyState } from "../../../ui/empty-state";
import { ScrollRegion } from "../../../ui/scroll-region";
import { SkeletonRows } from "../../../ui/skeleton";
import { StatusNotice } from "../../../ui/status-notice";
import {
  chatDraftsAtom,
  conversationsAtom,
  currentConversationIdAtom,
  sessionRefreshTriggerAtom,
  sessionRestoreStatusAtom,
} from "../../../state";
import { ConversationRow } from "../rows/conversation-row";
import { useMinuteClock } from "../rows/minute-clock";
import { useSessionsOfOtherWindows } from "../rows/other-windows";
import { useRowFocus } from "../rows/row-focus";
import { listViewAtom, renamedRowAtom } from "../sidebar-atoms";
import { groupConversations } from "./conversation-groups";

/**
 * Nothing measures the drawn lines, so these pixel heights must match what the rows and headings
 * really take up; otherwise lines overlap or leave gaps.
 */
const ROW_HEIGHT = 33;
const HEADING_HEIGHT = 30;

/** All conversations, or the archived ones. Only what can be seen is drawn, however many there are. */
export function ConversationList() {
  const conversations = useAtomValue(conversationsAtom);
  const status = useAtomValue(sessionRestoreStatusAtom);
  const refresh = useSetAtom(sessionRefreshTriggerAtom);
  const view = useAtomValue(listViewAtom);
  const currentId = useAtomValue(currentConversationIdAtom);
  const drafts = useAtomValue(chatDraftsAtom);
  const renamed = useAtomValue(renamedRowAtom);
  // A rename that began in another list must not open a field here, even for the same
  // conversation.
  const renamedId = renamed?.list === "all" ? renamed.id : null;
  const elsewhere = useSessionsOfOtherWindows();
  const now = useMinuteClock();
  const region = useRef<HTMLDivElement>(null);

  // Headings are plain strings among the conversations. With A pinned and B and C changed today,
  // `items` is ["置顶", A, "今天", B, C] while `ids` holds only those of A, B and C. Since `now` is a
  // dependency, the groups also follow the clock past midnight.
  const { items, ids } = useMemo(() => {
    const shown = conversations.filter(({ archived = false }) => archived === (view === "archived"));
    const groups = groupConversations(shown, new Date(now));
    return {
      items: groups.flatMap(({ label, conversations: members }) => [label, ...members]),
      ids: groups.flatMap(({ conversations: members }) => members.map(({ id }) => id)),
    };
  }, [conversations, view, now]);
  const { stopId, list } = useRowFocus(ids, currentId);

  // eslint-disable-next-line react-hooks/incompatible-library
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => region.current,
    estimateSize: (index) => (typeof items[index] === "string" ? HEADING_HEIGHT : ROW_HEIGHT),
    // A label can serve as a key because each group occurs once. Keys by id let a row keep its
    // state when it changes places.
    getItemKey: (index) => {
      const item = items[index]!;
      return typeof item === "string" ? item : item.id;
    },
    // Whoever has scrolled away from the row with the focus must find it there again.
    rangeExtractor: (range) => {
      // The row being renamed is kept as well, so that scrolling doesn't unmount its field.
      const kept = items.flatMap((item, index) =>
        typeof item !== "string" && (item.id === stopId || item.id === renamedId) ? [index] : [],
      );
      // The set drops a kept row that is in range anyway, and sorting keeps the document order.
      // With 20 to 30 in sight, the overscan of 8 gives 12 to 38, and a kept row 3 makes it 3, 12,
      // …, 38.
      return [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b);
    },
    overscan: 8,
  });

  // Loading and failure are checked before emptiness, or an unfinished load would claim that there
  // are no conversations.
  if (status === "loading") return <SkeletonRows count={6} />;
  if (status === "error") {
    return <StatusNotice message="对话列表加载失败" onRetry={() => refresh((count) => count + 1)} />;
  }
  if (items.length === 0) {
    return <EmptyState title={view === "archived" ? "没有归档的对话" : "还没有对话"} />;
  }
  return (
    <ScrollRegion ref={region} className="min-h-0 flex-1 [scrollbar-gutter:stable] px-2 pb-2">
      <ul
        {...list}
        data-list="all"
        aria-label={view === "archived" ? "已归档的对话" : "对话"}
        className="relative"
        style={{ height: rows.getTotalSize() }}
      >
        {rows.getVirtualItems().map(({ index, key, start }) => {
          const item = items[index]!;
          return (
            <li key={key} className="absolute inset-x-0 top-0" style={{ transform: `translateY(${start}px)` }}>
              {typeof item === "string" ? (
                <h2 className="px-2 pt-2.5 pb-0.5 text-caption text-muted-foreground">{item}</h2>
              ) : (
                <ConversationRow
                  list="all"
                  conversation={item}
                  isActive={item.id === currentId}
                  isStop={item.id === stopId}
                  isRenaming={item.id === renamedId}
                  isInOtherWindow={elsewhere.has(item.id)}
                  hasDraft={Boolean(drafts.get(item.id))}
                  now={now}
                />
              )}
            </li>
          );
        })}
      </ul>
    </ScrollRegion>
  );
}
