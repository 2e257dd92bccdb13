/*
 * Lays out one agent session: headers, the messages, and below them the stack for writing and
 * answering. `AgentView` finds the record and holds what its parts share, above all whether the
 * model chooser is open, since both the timeline and the composer can open it. `AgentMessages`
 * loads the history and turns the timeline's actions into calls that retry, reply or compact. The
 * whole view is also a drop zone for files and mentions.
 */
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { useMemo, useState, type CSSProperties, type ReactNode } from "react";
import { FileDropZone } from "../../attachments";
import { agentStateOf, useAgentHistory } from "../../state/agents";
import { AgentTimeline, MessageControlsContext, WelcomeEmptyState, type AgentActions } from "../../timeline";
import { EmptyState } from "../../ui/empty-state";
import { StatusNotice } from "../../ui/status-notice";
import { chatContentWidthAtom, ContentWidthHandle } from "../content-width";
import { AgentComposerStack } from "./agent-composer";
import { ExplorationBranchHeader } from "./forks/branch-header";
import { TaskGraphSheet } from "./graph/task-graph-sheet";
import { messageControlsOf } from "./message-controls";
import { startContextCompaction } from "./context/start-compaction";
import { mentionDrops, takeFiles } from "./mentions/drop-mentions";
import { ProjectNotice } from "./project-notice";
import { SessionRewind } from "./rewind/session-rewind";
import { newMessage } from "./sending/agent-message";
import { WorkerHeader } from "./workers/worker-header";
import { retry, retryInNewSession } from "./sending/retry";
import { submitAgentMessage } from "./sending/send-draft";

interface AgentViewProps {
  sessionId: string;
  /** Stands under the greeting until the first message. */
  welcome?: ReactNode;
}

/** A session with an agent: what has happened, and below it the place to write and to answer. */
export function AgentView({ sessionId, welcome }: AgentViewProps) {
  const store = useStore();
  const width = useAtomValue(chatContentWidthAtom);
  const record = useAtomValue(agentStateOf(sessionId).record);
  // Keeps the last record seen, so that `session` still has a value when the store's record
  // disappears.
  const [known, setKnown] = useState(record);
  // Setting state during render makes React render again at once with the new value. The
  // comparison ends this: on the second pass `known` is already the record.
  if (record && record !== known) setKnown(record);
  // Whoever writes in one that was deleted elsewhere goes on until the words have another place.
  const session = record ?? known;
  // Lives here because its two users are siblings: an action in the messages sets it, and the
  // selector in the composer stack shows it.
  const [isChoosingModel, setIsChoosingModel] = useState(false);
  // A notice or an older list of found messages may still lead to one that was deleted.
  if (!session)
    return <p className="grid h-full place-items-center text-muted-foreground">找不到这个会话，它可能已被删除</p>;
  return (
    <FileDropZone
      onFiles={takeFiles(store, sessionId)}
      rows={mentionDrops(store, sessionId)}
      data-agent-session-id={sessionId}
      className="flex h-full min-w-0 flex-col"
      style={{ "--chat-width": `${width}px` } as CSSProperties}
    >
      <ExplorationBranchHeader session={session} />
      <WorkerHeader session={session} />
      <AgentMessages session={session} welcome={welcome} onChoosingModel={setIsChoosingModel} />
      <SessionRewind sessionId={sessionId} />
      <TaskGraphSheet sessionId={sessionId} />
      <AgentComposerStack session={session} isChoosingModel={isChoosingModel} onChoosingModel={setIsChoosingModel} />
      <ContentWidthHandle side="left" />
      <ContentWidthHandle side="right" />
    </FileDropZone>
  );
}

interface AgentMessagesProps {
  session: AgentSessionRecord;
  welcome: ReactNode;
  onChoosingModel(isChoosing: boolean): void;
}

function AgentMessages({ session, welcome, onChoosingModel }: AgentMessagesProps) {
  const { id: sessionId } = session;
  const store = useStore();
  const state = agentStateOf(sessionId);
  const { history, error, refresh, loadEarlier } = useAgentHistory(sessionId);
  // Memoised so that the timeline gets the same object until the store, the session or the
  // callback changes. For that reason `onChoosingModel` should be stable; the state setter passed
  // above is.
  const actions = useMemo((): AgentActions => {
    // Wraps an action so that it does nothing while a turn is running; it is dropped then, not
    // queued. `isBusy` is read from the store at the click and not during render, so the check is
    // current and the memo need not depend on it.
    const whenIdle = (action: () => Promise<unknown>) => () =>
      void (store.get(agentStateOf(sessionId).isBusy) || action());
    return {
      onRetry: whenIdle(() => retry(store, sessionId)),
      // Not wrapped in `whenIdle`, unlike a retry in place: a running turn does not hold it back.
      onRetryInNewSession: () => void retryInNewSession(store, sessionId),
      // The wrapper takes no arguments, so one is made for this text and called at once.
      onReply: (text) => whenIdle(() => submitAgentMessage(store, sessionId, newMessage(text)))(),
      onCompact: () => void startContextCompaction(store, sessionId),
      onSelectModel: () => onChoosingModel(true),
    };
  }, [store, sessionId, onChoosingModel]);

  // A changed epoch remounts the timeline through its key, which drops the component state inside
  // it.
  const historyEpoch = useAtomValue(state.historyEpoch);
  // The context value keeps its identity for a session, so renders of this component alone do not
  // make the readers of the context render again.
  const controls = useMemo(() => messageControlsOf(sessionId), [sessionId]);

  // A failed load shows a notice with a retry above the timeline and does not replace it, so
  // messages already there stay readable. `history` is null until the first load, which keeps "not
  // loaded yet" apart from "empty". For an empty session, `emptiedAt` decides between the welcome
  // and the note that its content was deleted.
  return (
    <MessageControlsContext value={controls}>
      <ProjectNotice session={session}>
        {error !== null && <StatusNotice message={error} onRetry={() => void refresh()} />}
      </ProjectNotice>
      <AgentTimeline
        // What the timeline remembers of earlier turns does not outlast a rewind.
        key={historyEpoch}
        sessionId={sessionId}
        messagesAtom={state.messages}
        isLoaded={history !== null}
        hasMore={history?.hasMore ?? false}
        onLoadMore={loadEarlier}
        actions={actions}
        sessionModelId={session.modelId ?? undefined}
        emptyState={
          session.emptiedAt === undefined ? (
            <WelcomeEmptyState mode="agent">{welcome}</WelcomeEmptyState>
          ) : (
            <div className="flex flex-1 flex-col justify-center">
              <EmptyState
                title="对话内容已自动删除"
                description="这个会话归档了很久。工作区里的文件不受影响，也可以在这里继续。"
              />
            </div>
          )
        }
      />
    </MessageControlsContext>
  );
}
