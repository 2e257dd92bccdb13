/** A turn is computed from its log messages alone, so it reads the same live and after a restart. */
import { isGoalNotice, isUserAuthoredMessage } from "@riziro/shared/transcripts";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { useAtomValue, useStore } from "jotai";
import { useCallback, useMemo, useState } from "react";
import { PictureSessionContext } from "../../attachments";
import { agentStateOf, childrenAtomOf, hydrateMessage, isAtWork, type AgentStreamingState } from "../../state/agents";
import { useGoal } from "../../state/goals/goals";
import { MissingReply } from "../message/missing-reply";
import { QuoteSourceMarkers } from "../quotes/quote-source-markers";
import { MessageColumn } from "../scroller/message-column";
import { useVisualizations, VisualizationsContext } from "../visualizations/turn-visualizations";
import type { AgentTimelineProps } from "./agent-timeline-props";
import { collectTaskHistory, lastTurnWithTasks } from "./model/task-list";
import { createItemBuilder, type TimelineItem } from "./model/timeline-items";
import { AgentNavigation } from "./navigation/agent-navigation";
import { waitingCallsIn } from "./model/tool-calls";
import { createExcerpts } from "./navigation/excerpt";
import { PicturesContext, usePictures } from "./pictures/use-pictures";
import { HydrateContext } from "./rows/externalized-notice";
import { TimelineRow } from "./rows/timeline-row";
import { RunStatus } from "./run/run-status";
import { WaitingCallsContext } from "./turn/step-view";
import { TaskHistoryContext } from "./turn/task-panel";

/**
 * Two lists of rows are built, from the newest messages and from an excerpt, and the excerpt's
 * rows are drawn while one is shown. What concerns the run (`last`, `awaited`, the asking turn)
 * comes from the newest rows. Each list has its own builder and objects, so no row of an excerpt
 * equals `last` or `awaited`.
 */
export default function LoadedAgentTimeline(props: AgentTimelineProps) {
  const { sessionId, isLoaded, actions, sessionModelId } = props;
  const store = useStore();
  const state = agentStateOf(sessionId);
  const stream = useAtomValue(state.stream);
  const isBusy = useAtomValue(state.isBusy);
  const requests = useAtomValue(state.requests);
  const pictures = usePictures(sessionId);
  const visualizations = useVisualizations(sessionId);
  // Made once for the life of the component, with the session id of the first render.
  // `AgentTimeline` keys its tree by session, so another session mounts anew.
  const [excerpts] = useState(() => createExcerpts(store, sessionId));
  const excerpt = useAtomValue(excerpts.shown);

  const messages = useAtomValue(props.messagesAtom);
  // After a reload the end of a long turn arrives before its log: alone it would show wrong counts, and then jump.
  const isTorn = !useAtomValue(state.historyError) && !isLoaded && !(messages[0] && isUserAuthoredMessage(messages[0]));
  // A torn log gives no rows at all. If loading the history has failed, `isTorn` is false and what
  // there is gets shown.
  const newestItems = useItems(isTorn ? undefined : messages, sessionModelId);
  const excerptItems = useItems(excerpt?.messages, sessionModelId);
  const items = excerpt ? excerptItems : newestItems;
  // `filter` returns a new array on every render. `useSameList` hands on the earlier one, so the
  // navigation gets the same list while only the live turn grows.
  const settledItems = useSameList(newestItems.filter((item) => !isWrittenBy(stream, item)));
  // A notice behind the newest turn must not take its place.
  const last = newestItems.findLast(({ type }) => type !== "system");
  const hasHelpers = useAtomValue(useMemo(() => childrenAtomOf(sessionId), [sessionId])).some(isAtWork);
  const awaited = stream.backgroundWaiting || hasHelpers ? lastTurnWithTasks(newestItems) : undefined;
  // The last row is left out, as it may still grow, and `continuedBy` can answer for it all the
  // same: of turns A, B and C only A and B are read, and C's unknown key gets what is still open
  // after B.
  const earlierItems = useSameList(items.slice(0, -1));
  const taskHistory = useMemo(() => collectTaskHistory(earlierItems), [earlierItems]);
  const isAtRest = isLoaded && !isBusy && !excerpt;
  const isPursuingGoal = useGoal(sessionId)?.status === "active";

  const askingIds = useMemo(() => requests.map(({ toolUseId }) => toolUseId), [requests]);
  // Stays undefined while nothing is asked, so the search for waiting calls does not run again as
  // the turn grows.
  const askingTurn = askingIds.length > 0 && last?.type === "assistant-turn" ? last : undefined;
  const waitingCalls = useMemo(
    () => waitingCallsIn(askingTurn?.assistantMessages ?? [], askingIds),
    [askingTurn, askingIds],
  );
  // Looks up the excerpt when it is called, not when it is made, so the function stays the same
  // object when an excerpt opens or closes.
  const hydrate = useCallback(
    (message: SDKMessage) =>
      store.get(excerpts.shown) ? excerpts.hydrate(message) : hydrateMessage(store, sessionId, message),
    [store, sessionId, excerpts],
  );

  return (
    <MessageColumn
      id={sessionId}
      isLoaded={isLoaded}
      isGrowing={stream.running}
      isBusy={isBusy}
      hasMore={excerpt ? excerpt.hasMore : props.hasMore}
      onLoadMore={excerpt ? excerpts.loadEarlier : props.onLoadMore}
      navigation={
        <AgentNavigation sessionId={sessionId} excerpts={excerpts} items={items} settledItems={settledItems} />
      }
    >
      <HydrateContext value={hydrate}>
        <WaitingCallsContext value={waitingCalls}>
          <PictureSessionContext value={sessionId}>
            <PicturesContext value={pictures}>
              <VisualizationsContext value={visualizations}>
                <TaskHistoryContext value={taskHistory}>
                  {items.map((item) => (
                    <TimelineRow
                      key={item.key}
                      item={item}
                      isLive={isWrittenBy(stream, item)}
                      isAwaiting={item === awaited}
                      runningSince={
                        stream.running && item === last ? (stream.resumedAt ?? stream.startedAt) : undefined
                      }
                      actions={isAtRest && item === last ? actions : undefined}
                    />
                  ))}
                </TaskHistoryContext>
              </VisualizationsContext>
            </PicturesContext>
          </PictureSessionContext>
        </WaitingCallsContext>
      </HydrateContext>
      {isAtRest && items.length === 0 && props.emptyState}
      {isAtRest && !isPursuingGoal && hasNoReply(items.at(-1)) && (
        <MissingReply onResend={actions.onRetry}>这条消息还没有得到回复</MissingReply>
      )}
      {!excerpt && <RunStatus sessionId={sessionId} />}
      <QuoteSourceMarkers sessionId={sessionId} />
    </MessageColumn>
  );
}

const hasNoReply = (item: TimelineItem | undefined) => item?.type === "user" && !isGoalNotice(item.message);

function useItems(messages: readonly SDKMessage[] | undefined, sessionModelId: string | undefined): TimelineItem[] {
  // React calls `createItemBuilder` once and keeps the function that it returns, so each use of
  // this hook has its own memory of earlier rows.
  const [build] = useState(createItemBuilder);
  return useMemo(() => build(messages ?? [], sessionModelId), [build, messages, sessionModelId]);
}

/** A prompt that is sent in mid-turn parts what one run writes into several turns. What a compaction has closed is over. */
function isWrittenBy(stream: AgentStreamingState, item: TimelineItem): boolean {
  // `startedAt` stands in where `resumedAt` is undefined. When a run started at 100 and resumed at
  // 200, a turn last written at 150 is settled, and one written at 200 or later is live.
  const { running, resumedAt: startedAt = stream.startedAt } = stream;
  if (!running || item.type !== "assistant-turn" || item.isContinued) return false;
  const { _partial, _createdAt } = item.assistantMessages.at(-1)!;
  // Unless both times are known, only the `_partial` mark of the last message can tell.
  return startedAt === undefined || _createdAt === undefined ? _partial === true : _createdAt >= startedAt;
}

/** The list from before, for as long as its members are the same. */
function useSameList<Member>(list: readonly Member[]): readonly Member[] {
  const [held, setHeld] = useState(list);
  if (held.length === list.length && held.every((member, index) => member === list[index])) return held;
  // Setting state during render makes React render again at once; that pass finds equal members
  // and ends. Members must keep their identity between passes, or this would repeat until React
  // throws.
  setHeld(list);
  return list;
}
