/*
 * Draws the main session list of the sidebar as a virtual list. Items pass from useListItems
 * through useHeldWhilePressed, and the result feeds the focus handling, the virtualizer and the
 * drawing of each line. Positions come from fixed heights per kind of item, so scrolling to a row
 * works even while that row is not in the DOM. Loading, error and empty states replace the list,
 * but only after all hooks have run.
 */
import { defaultRangeExtractor, useVirtualizer } from "@tanstack/react-virtual";
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { useEffect, useEffectEvent, useMemo, useRef } from "react";
import { EmptyState } from "../../../ui/empty-state";
import { ScrollRegion } from "../../../ui/scroll-region";
import { SkeletonRows } from "../../../ui/skeleton";
import { StatusNotice } from "../../../ui/status-notice";
import {
  currentSessionIdAtom,
  sessionRefreshTriggerAtom,
  sessionRestoreStatusAtom,
  type SessionType,
} from "../../../state";
import { agentListStatusAtom } from "../../../state/agents";
import { sessionKinds } from "../../session-kinds";
import { SessionRow } from "../rows/session-row";
import { useMinuteClock } from "../rows/minute-clock";
import { useSessionsOfOtherWindows } from "../rows/other-windows";
import { useRowDrag } from "../../../ui/row-drag";
import { useRowFocus } from "../rows/row-focus";
import { QuietRow } from "../rows/quiet-row";
import { listViewAtom, renamedRowAtom } from "../sidebar-atoms";
import { moveWorkspace } from "../workspaces/change-workspace";
import { MoreSessionsRow, WorkspaceRow } from "../workspaces/workspace-row";
import { useHeldWhilePressed } from "./held-while-pressed";
import type { ListItem } from "./list-items";
import { useListItems } from "./use-list-items";

/**
 * No row is measured after it is drawn, so these pixel values alone decide where each line stands
 * and how tall the list is. A heading followed by two sessions puts them at 0, 30 and 63, with a
 * total of 96. Change a row's height in its styles and the number here has to follow, or rows
 * overlap or leave gaps.
 */
const heights: Record<ListItem["kind"], number> = { heading: 30, session: 33, workspace: 37, more: 29, archived: 37 };

/** The sessions of one kind, or the archived ones. Only what can be seen is drawn, however many there are. */
export function SessionList({ type, isArchive }: { type: SessionType; isArchive: boolean }) {
  const status = useAtomValue(type === "agent" ? agentListStatusAtom : sessionRestoreStatusAtom);
  const refresh = useSetAtom(sessionRefreshTriggerAtom);
  const currentId = useAtomValue(currentSessionIdAtom);
  const renamed = useAtomValue(renamedRowAtom);
  // A session can stand in the open list as well, so the name is edited here only if the rename
  // was started in the list called "all".
  const renamedId = renamed?.list === "all" ? renamed.id : null;
  const elsewhere = useSessionsOfOtherWindows();
  // One clock serves both the grouping by day and the rows, so a heading and the times below it
  // are reckoned from the same moment.
  const now = useMinuteClock();
  const region = useRef<HTMLDivElement>(null);
  const [items, hold] = useHeldWhilePressed(useListItems(type, isArchive, now));
  const store = useStore();
  const drag = useRowDrag("application/x-riziro-workspace", (id, place) => moveWorkspace(store, id, place));
  // Headings cannot take the focus, so their ids are left out before the row focus is worked out.
  const ids = useMemo(() => items.flatMap(({ kind, id }) => (kind === "heading" ? [] : [id])), [items]);
  const { stopId, list } = useRowFocus(ids, currentId);
  const { noun } = sessionKinds[type];
  const setView = useSetAtom(listViewAtom);

  // eslint-disable-next-line react-hooks/incompatible-library
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => region.current,
    estimateSize: (index) => heights[items[index]!.kind],
    // Keys follow the item and not its index, so a row keeps its DOM and state when others are
    // inserted above it. Ids must therefore be unique across all kinds of item.
    getItemKey: (index) => items[index]!.id,
    // Whoever has scrolled away from the row with the focus must find it there again.
    rangeExtractor: (range) => {
      // The row being renamed is kept as well, since scrolling it out of range would otherwise
      // unmount it in the middle of the edit.
      const kept = items.flatMap(({ id }, index) => (id === stopId || id === renamedId ? [index] : []));
      // The set drops a kept row that is in range anyway, and the numeric sort keeps DOM order
      // equal to list order. With rows 20 to 30 visible in a long list, the overscan gives 12 to
      // 38, and a kept row 3 goes in front of them.
      return [...new Set([...defaultRangeExtractor(range), ...kept])].sort((a, b) => a - b);
    },
    overscan: 8,
  });

  // Somebody who comes to a session from elsewhere sees where it stands: among its neighbours, below its workspace if that is near.
  const isCurrentListed = currentId !== null && ids.includes(currentId);
  // As an effect event this reads the latest items and measurements without making the effect
  // below run again whenever they change. It must be called only while the current session is
  // listed, because the index found here is used unchecked.
  const showCurrent = useEffectEvent(() => {
    if (!region.current) return;
    const { scrollTop, clientHeight } = region.current;
    const place = items.findIndex(({ id }) => id === currentId);
    const { start, end } = rows.measurementsCache[place]!;
    if (start >= scrollTop && end <= scrollTop + clientHeight) return;
    const head = items.findLastIndex(
      ({ kind }, index) => index < place && (kind === "workspace" || kind === "heading"),
    );
    // The row goes to the middle unless its heading or workspace is nearer, in which case that
    // goes to the top. For a view of 600 and a row at 1000, a head at 900 gives max(900, 700) =
    // 900, and a head at 200 gives 700.
    rows.scrollToOffset(Math.max(rows.measurementsCache[head]?.start ?? 0, start - clientHeight / 2));
  });
  // Runs when another session comes to the front or when the current one enters the list, for
  // instance once it has loaded. Other changes to the list leave the scroll position alone.
  useEffect(() => {
    if (isCurrentListed) showCurrent();
  }, [currentId, isCurrentListed]);

  function lineOf(item: ListItem) {
    const marks = { isStop: item.id === stopId, isRenaming: item.id === renamedId };
    switch (item.kind) {
      case "heading":
        return <h2 className="px-2 pt-2.5 pb-0.5 text-caption text-muted-foreground">{item.label}</h2>;
      case "workspace":
        return <WorkspaceRow item={item} drag={drag} {...marks} />;
      case "more":
        return <MoreSessionsRow item={item} isStop={marks.isStop} />;
      case "archived":
        // The padding above the row lies inside the list item, so it is part of the height given
        // for this kind.
        return (
          <div className="pt-2">
            <QuietRow id={item.id} isStop={marks.isStop} onClick={() => setView("archived")}>
              {item.count} 个{noun}已归档
            </QuietRow>
          </div>
        );
      case "session":
        return (
          <SessionRow
            list="all"
            type={type}
            session={item.session}
            isInWorkspace={item.isInWorkspace}
            family={item.family}
            isChild={item.isChild}
            isActive={item.id === currentId}
            isInOtherWindow={elsewhere.has(item.id)}
            now={now}
            {...marks}
          />
        );
    }
  }

  // Sessions that were known before are shown at once.
  if (status === "loading" && items.length === 0) return <SkeletonRows count={6} />;
  // An error replaces even rows that are already known, whereas loading gives way to them.
  // Retrying raises a counter, so each press yields a new value.
  if (status === "error") {
    return <StatusNotice message={`${noun}列表加载失败`} onRetry={() => refresh((count) => count + 1)} />;
  }
  if (items.length === 0) return <EmptyState title={isArchive ? `没有归档的${noun}` : `还没有${noun}`} />;
  // The list is as tall as all items together, which gives the scrollbar its true range, while the
  // drawn rows are shifted to their own start. Only the primary button calls hold.
  return (
    <ScrollRegion ref={region} className="min-h-0 flex-1 [scrollbar-gutter:stable] px-2 pb-2">
      <ul
        {...list}
        onPointerDown={({ button }) => button === 0 && hold()}
        data-list="all"
        aria-label={isArchive ? `已归档的${noun}` : noun}
        className="relative"
        style={{ height: rows.getTotalSize() }}
      >
        {rows.getVirtualItems().map(({ index, key, start }) => (
          <li key={key} className="absolute inset-x-0 top-0" style={{ transform: `translateY(${start}px)` }}>
            {lineOf(items[index]!)}
          </li>
        ))}
      </ul>
    </ScrollRegion>
  );
}
