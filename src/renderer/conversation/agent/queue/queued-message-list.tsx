/*
 * Draws the messages that wait for the running turn, under a header that says whether they go out
 * by themselves. The order and the pause belong to the caller: rows come in as items, each wish
 * goes out through a callback, and a row moves or goes only when new items are handed in. Dropping
 * a row and pressing an arrow key both end in onMove. A pause that lasts is also spoken through
 * sayAloud.
 */
import { draftInWords } from "@riziro/shared/quotes";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { useStore } from "jotai";
import { CornerUpLeft, GripVertical, ListEnd, Paperclip, SendHorizontal, Trash2 } from "lucide-react";
import { useEffect, type KeyboardEvent } from "react";
import { sayAloud } from "../../../lib/say-aloud";
import { mentionNameOf } from "../../../state/agents";
import { IconButton } from "../../../ui/icon-button";
import { useRowDrag } from "../../../ui/row-drag";
import { Tooltip } from "../../../ui/tooltip";

interface QueuedMessageListProps {
  items: readonly AgentMessage[];
  /**
   * Guards only the send button of a row; recalling, removing and moving stay possible while it is
   * false.
   */
  canSendNow: boolean;
  paused: boolean;
  /** The turn waits for the person. */
  isAsking: boolean;
  onResume(): void;
  onSendNow(id: string): void;
  onRecall(id: string): void;
  onRemove(id: string): void;
  onMove(movedId: string, targetId: string, place: "before" | "after"): void;
}

/** From one message to the next the list also looks held back for a moment. */
const HELD_BACK_MS = 1_000;

/** What waits for the running turn to end, the next one first. */
export function QueuedMessageList({ items, canSendNow, paused, isAsking, ...on }: QueuedMessageListProps) {
  const store = useStore();
  // A message is not dragged as text: dropped beside the list, it would land in the draft.
  const drag = useRowDrag("application/x-riziro-queued-message", (movedId, { id, position }) =>
    on.onMove(movedId, id, position),
  );
  // An empty queue can be paused too but has nothing to announce: SessionQueue passes isResting,
  // which is true even before the first read.
  const isHeldBack = paused && items.length > 0;
  // The hook stands above the return for an empty list because React needs the same hooks in each
  // render. It depends on the boolean alone, so one more message in a paused queue does not repeat
  // the announcement.
  useEffect(() => {
    if (!isHeldBack) return;
    const timer = setTimeout(() => sayAloud("排队的消息已暂停，直接发送消息即恢复"), HELD_BACK_MS);
    // A pause that ends after 400 ms clears the timer of 1,000 ms, and nothing is said.
    return () => clearTimeout(timer);
  }, [isHeldBack]);
  if (items.length === 0) return null;

  function moveByKey(event: KeyboardEvent, place: number): void {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    // Comes before the search for a neighbour, so an arrow key at either end of the list does not
    // scroll it instead.
    event.preventDefault();
    // The first row going up reads items[-1] and the last one going down items[items.length]; both
    // are undefined, and nothing moves.
    const neighbour = items[place + step];
    // With a, b, c, ArrowDown on b asks for b "after" c, which means a, c, b; ArrowUp asks for b
    // "before" a, which means b, a, c.
    if (neighbour) on.onMove(items[place]!.id, neighbour.id, step < 0 ? "before" : "after");
  }

  return (
    <section aria-label="排队的消息" className="cursor-default border-b border-border px-2 pt-1.5 pb-1.5">
      <header className="flex h-7 items-center gap-1.5 px-2 text-caption text-muted-foreground">
        <ListEnd aria-hidden className="size-3.5" />
        {paused ? (
          <Tooltip text="自动发送已暂停；点此或直接发送消息即恢复">
            <button
              type="button"
              onClick={on.onResume}
              className="h-5.5 rounded-full bg-warning-soft px-2 font-medium text-warning transition-colors hover:bg-warning/20"
            >
              已暂停 · 继续
            </button>
          </Tooltip>
        ) : (
          `本轮结束后自动发送${isAsking ? "；现在 Agent 在等你答复" : ""}`
        )}
      </header>
      <ol className="max-h-[20vh] overflow-y-auto">
        {items.map(({ id, text, attachments }, place) => {
          // An empty text must fall through to the file names, hence || and not ??: two files
          // without words read as "a.png、b.pdf". The result also names the row's group, which
          // tells apart buttons that have the same label in each row.
          const words =
            draftInWords(text, (mention) => mentionNameOf(store, mention)) ||
            attachments.map(({ filename }) => filename).join("、");
          return (
            <li
              key={id}
              {...drag.handleOf(id)}
              {...drag.targetOf(id)}
              onMouseDown={(event) => event.stopPropagation()}
              className={`relative flex items-center gap-1 rounded-md border-y-2 border-transparent px-1 text-control ${place === 0 ? "bg-hover" : "text-muted-foreground"} ${id === drag.draggedId ? "opacity-45" : ""}`}
            >
              {drag.lineAt(id)}
              <div role="group" aria-label={words} className="contents">
                <span
                  role="button"
                  tabIndex={0}
                  aria-label="调整顺序（↑↓）"
                  onKeyDown={(event) => moveByKey(event, place)}
                  className="flex h-7 w-5 shrink-0 cursor-grab items-center justify-center rounded-sm text-muted-foreground -outline-offset-2"
                >
                  <GripVertical aria-hidden className="size-3.5" />
                </span>
                <p className="my-1 line-clamp-2 min-w-0 flex-1 wrap-anywhere">{words}</p>
                {attachments.length > 0 && (
                  <span className="flex shrink-0 items-center gap-0.5 px-1 text-caption text-muted-foreground tabular-nums">
                    <Paperclip aria-label="附件" className="size-3.5" />
                    {attachments.length}
                  </span>
                )}
                <IconButton
                  size="small"
                  label="立即发送"
                  icon={<SendHorizontal />}
                  disabled={!canSendNow}
                  onClick={() => on.onSendNow(id)}
                />
                <IconButton size="small" label="撤回到输入框" icon={<CornerUpLeft />} onClick={() => on.onRecall(id)} />
                <IconButton size="small" label="删除" tone="danger" icon={<Trash2 />} onClick={() => on.onRemove(id)} />
              </div>
            </li>
          );
        })}
      </ol>
    </section>
  );
}
