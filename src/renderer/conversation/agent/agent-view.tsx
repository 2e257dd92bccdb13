import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { useAtomValue, useStore } from "jotai";
import { useEffect, useMemo, useState, type CSSProperties, type ReactNode } from "react";
import { FileDropZone } from "../../attachments";
import { agentStateOf, pendingAgentMessagesAtom, useAgentHistory } from "../../state/agents";
import { AgentTimeline, MessageControlsContext, WelcomeEmptyState, type AgentActions } from "../../timeline";
import { StatusNotice } from "../../ui/status-notice";
import { chatContentWidthAtom, ContentWidthHandle } from "../content-width";
import { AgentComposerStack } from "./agent-composer";
import { useBinding } from "./binding";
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
import { returnToComposer, sendDraft, submitAgentMessage } from "./sending/send-draft";

interface AgentViewProps {
  sessionId: string;
  /** Stands under the greeting until the first message. */
  welcome?: ReactNode;
}

/** A session with an agent: what has happened, and below it the place to write and to answer. */
export function AgentView({ sessionId, welcome }: AgentViewProps) {
  const store = useStore();
  const width = useAtomValue(chatContentWidthAtom);
  const session = useAtomValue(agentStateOf(sessionId).record);
  const [isChoosingModel, setIsChoosingModel] = useState(false);
  usePendingMessage(sessionId);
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
  const actions = useMemo((): AgentActions => {
    const whenIdle = (action: () => Promise<unknown>) => () =>
      void (store.get(agentStateOf(sessionId).isBusy) || action());
    return {
      onRetry: whenIdle(() => retry(store, sessionId)),
      onRetryInNewSession: () => void retryInNewSession(store, sessionId),
      onReply: (text) => whenIdle(() => submitAgentMessage(store, sessionId, newMessage(text)))(),
      onCompact: () => void startContextCompaction(store, sessionId),
      onSelectModel: () => onChoosingModel(true),
    };
  }, [store, sessionId, onChoosingModel]);

  const historyEpoch = useAtomValue(state.historyEpoch);
  const controls = useMemo(() => messageControlsOf(sessionId), [sessionId]);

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
        emptyState={<WelcomeEmptyState mode="agent">{welcome}</WelcomeEmptyState>}
      />
    </MessageControlsContext>
  );
}

/** Sends what another view has left for this session, once, as soon as it can go. */
function usePendingMessage(sessionId: string): void {
  const store = useStore();
  const pending = useAtomValue(pendingAgentMessagesAtom).find((each) => each.sessionId === sessionId);
  const { status } = useBinding(sessionId);
  useEffect(() => {
    if (!status || !pending || !store.get(pendingAgentMessagesAtom).includes(pending)) return;
    const { message: text, sessionId: _, ...more } = pending;
    const isPersons = Object.keys(more).length === 0;
    // Instructions wait until they can be sent. What the person has written is theirs to keep.
    if (status !== "ok" && !isPersons) return;
    store.set(pendingAgentMessagesAtom, (waiting) => waiting.filter((each) => each !== pending));
    const message = { ...newMessage(text), ...more };
    if (status !== "ok") return returnToComposer(store, sessionId, message);
    // The files of the person's own message lie in the draft.
    if (isPersons) return void sendDraft(store, sessionId, text);
    void submitAgentMessage(store, sessionId, message).then(
      (isSent) => isSent || returnToComposer(store, sessionId, message),
    );
  }, [store, sessionId, pending, status]);
}
