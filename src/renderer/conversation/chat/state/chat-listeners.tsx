/*
 * Connects what the host tells of running replies with the state that the window holds per
 * conversation. Events pass through `listen`, which matches them by conversation and run, buffers
 * text through reply-pieces and ends a reply by reading the stored messages back. Whenever events
 * may have been missed, the same cure applies: readNewest fetches the conversation as the host has
 * it. Conversations absent from chatStates are ignored, so no event creates a state by itself.
 */
import type { ChatStreamComplete, ConversationMessage } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useEffect } from "react";
import { followChatTools } from "../../../state/chat-tools";
import { refreshAccountCredits } from "../../../state/account/credits";
import { desktopAPI } from "../../../lib/desktop-api";
import { coreTargetStateAtom, tabsAtom, type Store } from "../../../state";
import { isCoreReady, servesChat } from "../../../state/core-target/core-rules";
import { recordSentUserMessage, renameUserMessage } from "../../../timeline";
import { savePromptsWhenClosing } from "../../../state/prompts/prompt-autosave";
import { followPromptConfig } from "../../../state/prompts/prompt-state";
import { noteRecommendation } from "../to-agent/recommendation";
import { chatStates, settle, type ChatState } from "./chat-state";
import { temporaryIdOf, withQuestion } from "./loaded-branch";
import { readNewest } from "./read-messages";
import { addPiece, showWaitingPieces } from "./reply-pieces";

const CUT_OFF = "Core 连接已中断；未自动重发，重新连接后将恢复服务端状态";

/** Shows nothing; while it is there the window hears every reply that is written for it, in whichever tab. */
export function GlobalChatListeners() {
  const store = useStore();
  // `listen` returns its own release, so an unmount or another store takes back every
  // subscription.
  useEffect(() => listen(store), [store]);
  // What goes out with every question is known before the first one is written.
  useEffect(() => followChatTools(store), [store]);
  useEffect(() => followPromptConfig(store), [store]);
  useEffect(() => savePromptsWhenClosing(store), [store]);
  return null;
}

function listen(store: Store): () => void {
  // Drops events of a run that is no longer shown: while the reply holds run "b", a late event of
  // run "a" gets undefined, and so does any event when there is no reply.
  function stateOfRun({ conversationId, runId }: ChatStreamComplete): ChatState | undefined {
    const state = chatStates.get(conversationId);
    return state && store.get(state.reply)?.runId === runId ? state : undefined;
  }

  // The order matters. Buffered text is shown first, since readNewest drops what still waits; then
  // streaming ends, and the stored messages replace the reply. `settle` makes the next question
  // wait for that reading and needs a promise that never rejects, which holds because readNewest
  // catches its failures.
  function end(run: ChatStreamComplete, state: ChatState, error?: string): void {
    showWaitingPieces(store, run.conversationId);
    store.set(state.reply, (reply) => reply && { ...reply, streaming: false, error });
    settle(state, readNewest(store, run.conversationId).then(forgetClosed));
  }

  /** A conversation without a tab is held only while its reply is written. */
  function forgetClosed(): void {
    const open = new Set(store.get(tabsAtom).map(({ sessionId }) => sessionId));
    // A Map allows deleting while it is walked. This runs on each change of the tabs and again
    // from `end`, which catches a conversation whose tab was closed in the middle of a reply.
    for (const [id, state] of chatStates) if (!open.has(id) && !store.get(state.isReplying)) chatStates.delete(id);
  }

  function onLine({ detail }: WindowEventMap["riziro:line"]): void {
    // Several readings of one conversation may overlap; readNewest counts them and lets only the
    // last show its result.
    if (detail.connected && !detail.isComplete) for (const id of chatStates.keys()) void readNewest(store, id);
  }

  /** What a reply has told meanwhile may have been missed. */
  function followCore(): void {
    const core = store.get(coreTargetStateAtom);
    const isBack = isCoreReady(core);
    // isCutOff turns repeated news of the same kind into one step: a second change while the Core
    // is still away does nothing, and the first one after its return clears the flag and reads.
    for (const [id, state] of chatStates) {
      if (!servesChat(core, id)) continue;
      if (isBack && state.isCutOff) {
        state.isCutOff = false;
        store.set(state.error, null);
        void readNewest(store, id);
      } else if (!isBack && !state.isCutOff) {
        state.isCutOff = true;
        // The flag is set before this check, so a conversation without a running reply is read
        // again on return too, but shows no error meanwhile.
        if (!store.get(state.isReplying)) continue;
        showWaitingPieces(store, id);
        store.set(state.reply, (reply) => reply && { ...reply, streaming: false });
        store.set(state.error, CUT_OFF);
      }
    }
  }

  window.addEventListener("riziro:line", onLine);
  const releases = [
    () => window.removeEventListener("riziro:line", onLine),
    store.sub(tabsAtom, forgetClosed),
    store.sub(coreTargetStateAtom, followCore),
    desktopAPI.onStreamUser(({ conversationId, message }) => showQuestion(store, conversationId, message)),
    desktopAPI.onStreamChunk((piece) => (joinReply(store, piece), addPiece(store, "content", piece))),
    desktopAPI.onStreamReasoning((piece) => (joinReply(store, piece), addPiece(store, "reasoning", piece))),
    desktopAPI.onStreamToolActivity(({ activity, ...run }) => {
      const state = stateOfRun(run);
      if (!state) return;
      noteRecommendation(store, run.conversationId, activity);
      // The account has paid for it.
      if (activity.type === "result" && activity.toolName === "generate_image" && !activity.isError) {
        void refreshAccountCredits(store);
      }
      store.set(state.reply, (reply) => reply && { ...reply, toolActivities: [...reply.toolActivities, activity] });
    }),
    desktopAPI.onStreamRest(({ ms, ...run }) => {
      const state = stateOfRun(run);
      // The host sends a duration; it is stored as a moment, so 5000 ms told at time T becomes T +
      // 5000.
      if (state) store.set(state.reply, (reply) => reply && { ...reply, resumesAt: Date.now() + ms });
    }),
    desktopAPI.onStreamComplete((run) => {
      const state = stateOfRun(run);
      if (!state) return;
      end(run, state);
      // Only a completed reply leads here. After an error `naming` stays in place for the next one
      // that completes.
      nameConversation(run.conversationId, state);
    }),
    desktopAPI.onStreamError(({ error, code, ...run }) => {
      // Stands before the run is looked up, so the credits are refreshed even for a reply that
      // this window does not follow.
      if (code === "insufficient_credits") void refreshAccountCredits(store);
      const state = stateOfRun(run);
      if (!state) return;
      console.error("[GlobalChatListeners] 流式错误:", error);
      end(run, state, error);
    }),
  ];
  return () => releases.forEach((release) => release());
}

/** Somebody has asked at a Core. What the reply has told before, the host knows. */
function joinReply(store: Store, { conversationId, runId }: ChatStreamComplete): void {
  const state = chatStates.get(conversationId);
  // Called for every piece of text, so it must be cheap and read once per run. A reply that is
  // already held, even an ended one, also stops it.
  if (!state || state.joinedRunId === runId || store.get(state.reply)) return;
  // Set before the reading starts, because further pieces come in while it is under way and would
  // each begin another.
  state.joinedRunId = runId;
  void readNewest(store, conversationId);
}

function showQuestion(store: Store, conversationId: string, question: ConversationMessage): void {
  const state = chatStates.get(conversationId);
  if (!state) return;
  const reply = store.get(state.reply);
  // Somebody else has asked, at the Core or at another desktop that works with it.
  if (!reply?.streaming) return void readNewest(store, conversationId);
  const temporaryId = temporaryIdOf(reply.runId);
  // A reply without questionId belongs to a question still shown as, say, "temp-r1", which the
  // timeline now renames. A different questionId means that a stored question is being asked in
  // another wording, which is recorded as newly sent; the same id needs nothing.
  if (!reply.questionId) renameUserMessage(temporaryId, question.id);
  else if (reply.questionId !== question.id) recordSentUserMessage(question.id);
  store.set(state.branch, (held) => held && withQuestion(held, question, temporaryId));
  // From now on the state's `messages` end at this question, which hides an older answer below it
  // while the new one is written.
  store.set(state.reply, { ...reply, questionId: question.id });
}

/** The host decides whether it is time for a title, and tells every window when the list has changed. */
function nameConversation(conversationId: string, state: ChatState): void {
  const { naming } = state;
  if (!naming) return;
  // Taken away before the call, so one completed reply asks for a title at most once and a failure
  // is not repeated.
  state.naming = undefined;
  desktopAPI.autoTitleConversation({ conversationId, ...naming }).then(
    (named) => named && console.info("[GlobalChatListeners] 自动命名窗口更新标题:", named.title),
    (error: unknown) => console.error("[GlobalChatListeners] 自动命名失败:", error),
  );
}
