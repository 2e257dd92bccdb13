import { useVirtualizer } from "@tanstack/react-virtual";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { useMemo, useRef, useState } from "react";
import { EmptyState } from "../../../ui/empty-state";
import { ScrollRegion } from "../../../ui/scroll-region";
import { SkeletonRows } from "../../../ui/skeleton";
import { StatusNotice } from "../../../ui/status-notice";
import { useShortcut } from "../../keys";
import {
  chatDraftsAtom,
  conversationsAtom,
  currentConversationIdAtom,
  sessionRefreshTriggerAtom,
  sessionRestoreStatusAtom,
} from "../../state";
import { listViewAtom, pendingDeletionAtom } from "../sidebar-atoms";
import { groupConversations } from "./conversation-groups";
import { ConversationRow } from "./conversation-row";
import { useMinuteClock } from "./minute-clock";
import { useSessionsOfOtherWindows } from "./other-windows";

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
  const [pendingDeletion, askToDelete] = useAtom(pendingDeletionAtom);
  const [renamedId, setRenamedId] = useState<string | null>(null);
  const elsewhere = useSessionsOfOtherWindows();
  const now = useMinuteClock();
  const region = useRef<HTMLDivElement>(null);

  useShortcut("rename-item", () => currentId && setRenamedId(currentId));
  useShortcut("delete-item", () => askToDelete(pendingDeletion ? null : currentId));

  const items = useMemo(() => {
    const shown = conversations.filter(({ archived = false }) => archived === (view === "archived"));
    return groupConversations(shown, new Date(now)).flatMap(({ label, conversations: members }) => [label, ...members]);
  }, [conversations, view, now]);
  // eslint-disable-next-line react-hooks/incompatible-library
  const rows = useVirtualizer({
    count: items.length,
    getScrollElement: () => region.current,
    estimateSize: (index) => (typeof items[index] === "string" ? HEADING_HEIGHT : ROW_HEIGHT),
    getItemKey: (index) => {
      const item = items[index]!;
      return typeof item === "string" ? item : item.id;
    },
    overscan: 12,
  });

  if (status === "loading") return <SkeletonRows count={6} />;
  if (status === "error") {
    return <StatusNotice message="对话列表加载失败" onRetry={() => refresh((count) => count + 1)} />;
  }
  if (items.length === 0) {
    return <EmptyState title={view === "archived" ? "没有归档的对话" : "还没有对话"} />;
  }
  return (
    <ScrollRegion ref={region} className="min-h-0 flex-1 px-2 pb-2">
      <ul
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
                  conversation={item}
                  isActive={item.id === currentId}
                  isRenaming={item.id === renamedId}
                  isInOtherWindow={elsewhere.has(item.id)}
                  hasDraft={Boolean(drafts.get(item.id))}
                  now={now}
                  onRename={setRenamedId}
                />
              )}
            </li>
          );
        })}
      </ul>
    </ScrollRegion>
  );
}
