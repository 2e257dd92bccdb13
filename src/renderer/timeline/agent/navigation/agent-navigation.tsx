/*
 * Draws the aids for moving through one session and answers requests to reveal a message. The list
 * for the banner and the minimap is joined from outline entries of unloaded turns and from the
 * loaded rows. A jump only writes a request into a shared atom; RowRevealer picks it up, and where
 * no row holds the message it has the excerpts changed, which brings other rows. Once the row is
 * there, the request is replaced by one that names the row's key, and only that one mounts the
 * MessageRevealer.
 */
import { groupPreviewText, isSaidByOthers } from "@riziro/shared/transcripts";
import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { useCallback, useEffect, useEffectEvent, useMemo } from "react";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import { openPart } from "../../message/use-opened";
import { LaterMessagesLoader } from "../../navigation/later-messages-loader";
import { MessageRevealer, revealRequestAtom, type RevealRequest } from "../../navigation/message-revealer";
import { SessionMinimap } from "../../navigation/session-minimap";
import { StickyUserMessageBanner } from "../../navigation/sticky-user-message";
import type { ListedMessage } from "../../one-line/message-line";
import { parseUserPromptParts } from "../model/prompt-parts";
import { isTaskStep } from "../model/task-list";
import type { TimelineItem, TurnItem } from "../model/timeline-items";
import { foldCountOf, layoutTurn } from "../model/turn-layout";
import { turnSteps } from "../model/turn-steps";
import { olderStepsIdOf, processIdOf } from "../turn/turn-view";
import type { Excerpts } from "./excerpt";

/** The newest turns are drawn before the host is asked to go through the whole log. */
const outlineDelayMs = 400;

interface AgentNavigationProps {
  sessionId: string;
  /**
   * Has to stay the same object between renders: the outline effect depends on it, and a new one
   * would start the delay again.
   */
  excerpts: Excerpts;
  /** The rows that are shown. */
  items: readonly TimelineItem[];
  /** The rows of the loaded end of the session, without those that are still being written. */
  settledItems: readonly TimelineItem[];
}

/** What leads through a session. It stands inside the scroller. */
export function AgentNavigation({ sessionId, excerpts, items, settledItems }: AgentNavigationProps) {
  const history = useAtomValue(agentStateOf(sessionId).history);
  const outline = useAtomValue(excerpts.outline);
  const excerpt = useAtomValue(excerpts.shown);
  const reveal = useSetAtom(revealRequestAtom);
  const later = useAction("后面的消息没能加载", excerpts.loadLater);
  // Until the history is known nothing counts as unloaded: no index is below 0, and the outline is
  // not read.
  const { startIndex = 0, hasMore = false } = history ?? {};

  useEffect(() => {
    if (!hasMore) return;
    const read = () =>
      excerpts.readOutline().catch((error) => console.error("[AgentTimeline] 读取会话导航失败:", error));
    // Leaving within the delay cancels the read. A failed read is only logged, and since
    // readOutline forgets its failed promise, a later jump asks the host again.
    const timer = setTimeout(() => void read(), outlineDelayMs);
    return () => clearTimeout(timer);
  }, [excerpts, hasMore]);

  // The two sources meet at startIndex. If it is 120, the outline gives the entry at 119 but not
  // the one at 120, which the loaded rows bring, so no message is listed twice. When earlier turns
  // are loaded, startIndex falls and their entries leave the outline's part.
  const listed = useMemo(() => {
    const unloaded = outline.filter(({ index }) => index < startIndex);
    return [
      ...unloaded.map(({ preview, ...entry }) => ({ ...entry, content: preview })),
      ...settledItems.flatMap(listedOf),
    ];
  }, [outline, startIndex, settledItems]);
  // The minimap looks for its rows again whenever it gets another list.
  const listedNow = useMemo(() => (excerpt ? [...listed] : listed), [listed, excerpt]);
  // Each click makes a new request object, so a second jump to the same message counts too. It has
  // no query, so the turn is not unfolded.
  const jump = useCallback((messageId: string) => reveal({ messageId }), [reveal]);
  return (
    <>
      <StickyUserMessageBanner items={listedNow} />
      <SessionMinimap items={listedNow} onJump={jump} />
      <RowRevealer sessionId={sessionId} excerpts={excerpts} items={items} />
      {excerpt && <LaterMessagesLoader onLoadLater={later.run} onLeave={excerpts.leave} />}
    </>
  );
}

/**
 * Keeps an entry's identity while the list is built anew. An item whose content changes must
 * therefore be a new object, or its old entry is shown.
 */
const listedItems = new WeakMap<TimelineItem, ListedMessage>();

function listedOf(item: TimelineItem): ListedMessage[] {
  if (item.type === "system") return [];
  if (!listedItems.has(item)) {
    const named = { id: item.key, content: groupPreviewText(item) };
    // Only the last message counts, so an error that the turn has got past is not listed.
    const error = item.type === "user" ? undefined : item.assistantMessages.at(-1)?.error?.message;
    listedItems.set(
      item,
      item.type === "user"
        ? {
            ...named,
            role: "user",
            ...(isSaidByOthers(item.message) && { isRelayed: true }),
            attachments: parseUserPromptParts(item.message).files,
          }
        : { ...named, role: "assistant", model: item.model, error },
    );
  }
  return [listedItems.get(item)!];
}

/** Requests that name a row which is there. */
const preparedRequests = new WeakSet<RevealRequest>();

/** A request may name any message. It is answered once the message's row is there, with the message unfolded. */
function RowRevealer({ sessionId, excerpts, items }: Omit<AgentNavigationProps, "settledItems">) {
  const store = useStore();
  const [request, setRequest] = useAtom(revealRequestAtom);
  // Told by the object's identity, so a copy of a prepared request would be prepared again.
  const isPrepared = request !== null && preparedRequests.has(request);
  const wanted = !isPrepared && request;
  const item = wanted && items.find((each) => holds(each, wanted.messageId));

  // An effect event sees the newest item and request without making the effect run for each new
  // list of rows.
  const prepare = useEffectEvent(({ messageId, query }: RevealRequest) => {
    if (item) {
      if (query && item.type === "assistant-turn") unfold(item, messageId);
      const forRow = { messageId: item.key, query };
      // Without this mark the new request would be taken for an unprepared one and be replaced
      // again on every render that follows.
      preparedRequests.add(forRow);
      return setRequest(forRow);
    }
    // The message is loaded, but an excerpt may stand in place of its row. Leaving the excerpt
    // brings the row back, and the effect runs again when it is found.
    if (store.get(agentStateOf(sessionId).messages).some(({ uuid }) => uuid === messageId)) return excerpts.leave();
    excerpts.showAround(messageId).catch((error: unknown) => {
      // A newer request may have come while this one was being looked for, and it must not be
      // cleared.
      setRequest((now) => (now === wanted ? null : now));
      toast.error("没能跳转到这条消息", { description: failureText(error) });
    });
  });
  const isLoaded = items.length > 0;
  // The effect depends on whether the row is found, not on the rows themselves; otherwise every
  // change of the list would start the search again.
  const isFound = Boolean(item);
  useEffect(() => {
    if (wanted && isLoaded) prepare(wanted);
  }, [wanted, isLoaded, isFound]);
  return isPrepared && <MessageRevealer />;
}

function unfold(turn: TurnItem, messageId: string): void {
  const steps = turnSteps(turn, false).filter((step) => !isTaskStep(step));
  const place = layoutTurn(steps).process.findIndex((step) => step.messageId === messageId);
  // A message in the turn's answer is not among the process steps, and there is nothing to open
  // for it.
  if (place < 0) return;
  openPart(processIdOf(turn));
  // With 65 steps foldCountOf gives 20, so a match at place 19 needs the older steps opened as
  // well, and one at place 20 does not.
  if (place < foldCountOf(steps.length)) openPart(olderStepsIdOf(turn));
}

function holds(item: TimelineItem, id: string): boolean {
  return item.key === id || (item.type === "assistant-turn" && item.turnMessages.some(({ uuid }) => uuid === id));
}
