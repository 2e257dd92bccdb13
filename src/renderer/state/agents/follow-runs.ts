import type { AgentStreamEnvelope, PersonRequest, RiziroEvent, RunCompletion } from "@riziro/shared/messages";
import { fromWire } from "@riziro/shared/permissions";
import { unsavedText } from "@riziro/shared/sessions";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { coreKey, isCoreReady, isSameCore } from "../core-target/core-rules";
import { coreTargetStateAtom, type Store } from "../core-target/core-target-atoms";
import { sessionRestoreStatusAtom } from "../sessions/session-atoms";
import { currentSessionIdAtom, tabsAtom } from "../tabs/tab-atoms";
import { seenSessionIdAtom } from "../tabs/work-surfaces";
import { openWindowsAtom } from "../window/window-atoms";
import { trackActivity } from "./activity-tracker";
import { createArrivingMessages } from "./arriving-messages";
import { noteCommandOutput } from "./command-outputs";
import { isAtWork } from "./children";
import { followContextUsage } from "./context-usage";
import { discardStaleReadsAfterRewind, forgetHistory, isHistoryHeld, refreshHistory } from "./history";
import { endShownRun, removeRequest } from "./run-commands";
import { clearRequestNotice, tellOfEnd, tellOfRequest } from "./run-notices";
import { agentDraftsAtom, agentSessionsByIdAtom } from "./session-list";
import { agentStateOf, agentStates, noMessages, noRequests } from "./session-state";
import { agentStreamReducer, isSameRun, settleAgentStreamingState, withStartedRun } from "./stream-state";
import { readByLooking } from "./unread";

const writtenInAtom = atom((get) => {
  const sessionId = get(currentSessionIdAtom);
  return sessionId && get(agentDraftsAtom).has(sessionId) ? sessionId : null;
});

/** Folds what the host pushes of runs into the state of their sessions. */
export function followRuns(store: Store): () => void {
  const messages = createArrivingMessages(store);
  const tracker = trackActivity(store);
  /** While the host repeats what this page has missed, nothing of it is news to the person. */
  let restores = 0;
  let openIds = new Set<string>();
  /** The disk refuses their messages, and the host keeps trying. */
  const unsavedIds = new Set<string>();
  let served = store.get(coreTargetStateAtom);
  let windowCount = store.get(openWindowsAtom).length;

  function take({ sessionId, payload }: AgentStreamEnvelope): void {
    if (payload.kind === "sdk_message") {
      followContextUsage(store, sessionId, payload);
      const { message } = payload;
      // Otherwise the sign of a compaction goes away as after a success.
      if (message.type === "system" && message.compact_error && sessionId === store.get(seenSessionIdAtom)) {
        toast.warning("上下文没能压缩", { id: `compaction:${sessionId}`, description: message.compact_error });
      }
      return messages.add(sessionId, message, restores > 0);
    }
    messages.show(sessionId);
    if (payload.kind === "riziro_event") takeEvent(sessionId, payload.event);
    else if (payload.kind === "run_complete") end(payload.completion);
    else if (payload.kind === "run_error") {
      console.error("[GlobalAgentListeners] 流式错误:", payload.error);
      store.set(agentStateOf(sessionId).streamError, payload.error);
    }
  }

  function takeEvent(sessionId: string, event: RiziroEvent): void {
    const state = agentStateOf(sessionId);
    const told = fromWire(event);
    if (told?.type === "asked") return addRequest(told.request);
    if (told?.type === "settled") {
      removeRequest(store, sessionId, told.requestId);
      if (store.get(state.status) !== "blocked") clearRequestNotice(sessionId);
      return;
    }
    switch (event.type) {
      case "external_run_started": {
        const { runId, startedAt, modelId: model } = event;
        tracker.note(sessionId, true);
        store.set(state.streamError, null);
        return store.set(state.stream, (stream) => withStartedRun(stream, { runId, startedAt, model }));
      }
      case "run_resumed": {
        const { resumedAt } = event;
        return store.set(state.stream, (stream) => ({ ...stream, running: true, backgroundWaiting: false, resumedAt }));
      }
      case "retry":
        // The next attempt says anew what a failed one had begun to say.
        if (event.status !== "cleared") store.set(state.arrived, (live) => live.filter(({ _partial }) => !_partial));
        return store.set(state.stream, (stream) => agentStreamReducer(stream, event));
      case "session_persistence":
        return followSaving(sessionId, event);
      case "history_rewritten":
        return discardStaleReadsAfterRewind(store, sessionId);
      case "run_idle":
        return tracker.note(sessionId, false);
      case "command_output":
        return noteCommandOutput(store, sessionId, event.toolUseId, event.output);
      case "enter_plan_mode":
        return store.set(state.planMode, true);
      case "plan_mode_changed":
        // Where everything is allowed, an agent that plans is held to nothing. Elsewhere `enter_plan_mode` follows.
        if (event.active && event.source === "tool") return;
        return store.set(state.planMode, event.active);
      case "permission_mode_changed":
        return store.set(state.planMode, event.mode === "plan");
    }
  }

  function followSaving(sessionId: string, { status, message }: RiziroEvent & { type: "session_persistence" }): void {
    if (status === "failed" && !unsavedIds.has(sessionId)) warnOfUnsaved(sessionId, unsavedText(message ?? "写入失败"));
    else if (status === "saved" && unsavedIds.delete(sessionId)) toast.dismiss(`unsaved:${sessionId}`);
  }

  function warnOfUnsaved(sessionId: string, text: string): void {
    unsavedIds.add(sessionId);
    toast.warning(text, { id: `unsaved:${sessionId}`, duration: Infinity });
  }

  function addRequest(request: PersonRequest): void {
    const { requests, status } = agentStateOf(request.sessionId);
    const held = store.get(requests);
    const isSame = ({ requestId }: PersonRequest) => requestId === request.requestId;
    if (held.some(isSame)) {
      return store.set(
        requests,
        held.map((each) => (isSame(each) ? request : each)),
      );
    }
    const isFirst = store.get(status) !== "blocked";
    store.set(requests, [...held, request]);
    if (isFirst && restores === 0) tellOfRequest(store, request);
  }

  function end(completion: RunCompletion): void {
    const { sessionId, persistence } = completion;
    const state = agentStateOf(sessionId);
    if (!isSameRun(store.get(state.stream), completion)) return;
    const { backgroundTasksPending } = completion;
    if (!backgroundTasksPending) endShownRun(store, sessionId);
    else store.set(state.stream, (stream) => ({ ...settleAgentStreamingState(stream), backgroundWaiting: true }));

    if (persistence?.status === "failed") {
      warnOfUnsaved(sessionId, persistence.error ?? "本轮消息未能保存到会话历史；实时答复已保留，请勿重新运行 Agent");
    } else if (openIds.has(sessionId) && isHistoryHeld(sessionId))
      void refreshHistory(store, sessionId, store.get(state.arrived));
    else store.set(state.arrived, noMessages);

    if (sessionId === store.get(seenSessionIdAtom)) readByLooking(store);
    if (restores === 0 && !backgroundTasksPending) tellOfEnd(store, completion);
  }

  async function restore(sessionIds?: readonly string[]): Promise<void> {
    restores++;
    try {
      const restored = await desktopAPI.restoreActiveAgentStreams(sessionIds);
      for (const { sessionId, active } of restored) {
        tracker.note(sessionId, active);
        store.set(agentStateOf(sessionId).waitsElsewhere, false);
      }
    } catch (error) {
      console.error("[GlobalAgentListeners] 恢复运行中的会话失败:", error);
    } finally {
      restores--;
    }
  }

  /** A tab that opens takes its session's run over from whichever window followed it; one that closes frees its messages. */
  function followTabs(): void {
    const before = openIds;
    openIds = new Set(store.get(tabsAtom).flatMap(({ type, sessionId }) => (type === "agent" ? [sessionId] : [])));
    for (const id of before) if (!openIds.has(id)) forgetHistory(store, id);
    if (store.get(sessionRestoreStatusAtom) !== "ready") return;
    for (const id of openIds) if (!before.has(id) && !comesByItself(id)) void takeOver(id);
  }
  /** The run of a child that was just given its work: there is no other window that could follow it. */
  function comesByItself(sessionId: string): boolean {
    const session = store.get(agentSessionsByIdAtom).get(sessionId);
    const isBehind = sessionId !== store.get(currentSessionIdAtom);
    return isBehind && session !== undefined && isAtWork(session) && store.get(openWindowsAtom).length === 1;
  }
  async function takeOver(sessionId: string): Promise<void> {
    const { stream } = agentStateOf(sessionId);
    if (store.get(stream).running) return;
    // The question makes the host load the session's runtime, and the messages must not wait for that.
    await refreshHistory(store, sessionId);
    if ((await tracker.check(sessionId)) && !store.get(stream).running) await restore([sessionId]);
  }
  /** Tabs that came back with the start were not asked about: their runtime loads while the person writes. */
  function onWriting(): void {
    const sessionId = store.get(writtenInAtom);
    if (sessionId) void tracker.check(sessionId);
  }

  function release(sessionId: string): void {
    messages.show(sessionId);
    endShownRun(store, sessionId);
    store.set(agentStateOf(sessionId).arrived, noMessages);
    void tracker.check(sessionId);
  }

  /** What a window that has closed was following would go on unheard, and wait for answers that nobody can give. */
  function followWindows(): void {
    const before = windowCount;
    windowCount = store.get(openWindowsAtom).length;
    if (windowCount < before) void restore();
  }

  const requestsOf = (sessionId: string) => store.get(agentStateOf(sessionId).requests);

  /** What runs have told may have been missed. The person may just be writing an answer: what still waits stays in sight. */
  async function catchUp(): Promise<void> {
    const held = Array.from(agentStates.keys()).flatMap(requestsOf);
    for (const id of agentStates.keys()) if (isHistoryHeld(id)) void refreshHistory(store, id);
    await restore();
    // The host has repeated the others, which took their places.
    for (const request of held) {
      const { sessionId, requestId } = request;
      if (requestsOf(sessionId).includes(request)) removeRequest(store, sessionId, requestId);
    }
  }
  function onLine({ detail }: WindowEventMap["riziro:line"]): void {
    if (!detail.connected) return;
    if (!detail.isComplete) return void catchUp();
    for (const [id, state] of agentStates) if (store.get(state.historyError)) void refreshHistory(store, id);
  }

  /** The Core has come back. For another one the window begins anew. */
  function followCore(): void {
    const state = store.get(coreTargetStateAtom);
    if (!isCoreReady(state) || isSameCore(state, served)) return;
    const isBack = coreKey(state) === coreKey(served);
    served = state;
    if (isBack) void catchUp();
    else for (const each of agentStates.values()) store.set(each.requests, noRequests);
  }

  window.addEventListener("riziro:line", onLine);
  const releases = [
    () => window.removeEventListener("riziro:line", onLine),
    desktopAPI.onAgentStreamEvent(take),
    desktopAPI.onAgentSessionReleased(release),
    store.sub(coreTargetStateAtom, followCore),
    store.sub(tabsAtom, followTabs),
    store.sub(openWindowsAtom, followWindows),
    store.sub(writtenInAtom, onWriting),
    store.sub(sessionRestoreStatusAtom, () => void (store.get(sessionRestoreStatusAtom) === "ready" && restore())),
    messages.dispose,
    tracker.dispose,
  ];
  return () => releases.forEach((each) => each());
}
