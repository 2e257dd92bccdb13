/*
 * Takes a question from the composer, the editor or the stored branch to the host or the Core. All
 * three ways first wait in readyModel for a usable model and then meet in ask, which shows the
 * question and an empty reply at once, forms the request, and takes both back if it fails. A
 * refusal is told through the conversation's error and a toast. Stopping a reply hands its promise
 * to the conversation's state, because the next question must wait until that has settled.
 */
import type { ChatAttachment, ChatSendRequest, ConversationMessage } from "@riziro/shared/messages";
import { toast } from "../../../lib/toast";
import { channelsAtom } from "../../../state/channels/channel-list";
import { addChannelAtom, openSettingsAtom } from "../../../state/settings/settings-dialog";
import { enabledChatToolIdsAtom } from "../../../state/chat-tools";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import type { Store } from "../../../state";
import { recordSentUserMessage, requestFollowAtom } from "../../../timeline";
import { clearBefore } from "../context/context-dividers";
import { contextLengthsAtom } from "../context/context-length";
import type { ModelBinding } from "../../models/model-options";
import { modelOf, modelOptionsAtom, thinkingEnabledAtom } from "../model-state";
import { keepPromptChoice, systemMessageFor } from "../prompts/system-message";
import { chatStateOf, settle } from "../state/chat-state";
import { conversationIn } from "../state/conversation-entry";
import { temporaryIdOf, withQuestion } from "../state/loaded-branch";
import { readNewest } from "../state/read-messages";
import { isKeptByCore, submitToCore } from "./core-requests";
import { knowsWhatGoesAlong } from "./what-goes-along";

/** What the user has written. */
interface Writing {
  text: string;
  attachments: ChatAttachment[];
}

/** Answers whether the host has taken the question. When it has not, the user has been told why. */
export async function sendChatMessage(
  store: Store,
  conversationId: string,
  { text, attachments }: Writing,
): Promise<boolean> {
  const model = await readyModel(store, conversationId);
  return model !== undefined && ask(store, conversationId, model, { content: text, attachments });
}

/** Another reply to a stored question. What followed it until now stays as a branch. */
export async function askAgain(store: Store, conversationId: string, question: ConversationMessage): Promise<boolean> {
  const model = await readyModel(store, conversationId);
  if (!model) return false;
  clearBefore(store, conversationId, question);
  return ask(store, conversationId, model, question);
}

/** The changed question becomes a branch beside the old one. Answers whether it is stored. */
export async function resendEditedMessage(
  store: Store,
  conversationId: string,
  original: ConversationMessage,
  { text, attachments }: Writing,
): Promise<boolean> {
  const model = await readyModel(store, conversationId);
  if (!model) return false;
  clearBefore(store, conversationId, original);
  if (isKeptByCore(store)) {
    // One request stores the edit and has it answered: nobody's newer messages go out of sight by the way.
    const tail = store.get(chatStateOf(conversationId).branch)?.messages.at(-1);
    // With m1 to m5 loaded and m3 edited, the anchor is m3 and the expected tail m5. The tail is
    // null when no message is loaded.
    const fork = { anchorMessageId: original.id, expectedActiveTailId: tail?.id ?? null };
    return ask(store, conversationId, model, { content: text, attachments, fork });
  }
  let question: ConversationMessage;
  try {
    question = await desktopAPI.forkBranchAt(conversationId, original.id, { role: "user", content: text, attachments });
  } catch (error) {
    refuse(store, conversationId, error);
    return false;
  }
  recordSentUserMessage(question.id);
  // ask draws only questions without an id, so this stored one has to come into the branch by
  // reading.
  await readNewest(store, conversationId);
  // The result is dropped on purpose: the edit is stored by now, so the answer is true even if no
  // reply could be started.
  await ask(store, conversationId, model, question);
  return true;
}

async function readyModel(store: Store, conversationId: string): Promise<ModelBinding | undefined> {
  if (!(await knowsWhatGoesAlong(store))) return undefined;
  const state = chatStateOf(conversationId);
  // Read anew after each wait, since another promise may have taken the place of the settled one.
  while (state.settling) await state.settling;
  // Ends without a toast, unlike a missing model; callers see undefined in both cases.
  if (store.get(state.isReplying)) return undefined;
  const model = modelOf(store, conversationId);
  if (!model) offerWayToModel(store);
  return model;
}

function offerWayToModel(store: Store): void {
  const id = "chat-model-missing";
  // Only a list known to be empty counts here. One that is absent falls through to the general
  // message below.
  if (store.get(channelsAtom)?.length === 0) {
    const action = { label: "添加渠道", onClick: () => store.set(addChannelAtom) };
    toast.warning("还没有渠道，添加后即可发送", { id, action });
    return;
  }
  const hasOthers = store.get(modelOptionsAtom).length > 0;
  const action = hasOthers ? undefined : { label: "打开设置", onClick: () => store.set(openSettingsAtom, "channels") };
  toast.error("当前模型不可用，请重新选择已启用的 Chat 模型", { id, action });
}

/**
 * An id means the question is stored already, a fork that the Core is to store an edit. With
 * neither, the question is new.
 */
type Question = Pick<ConversationMessage, "content" | "attachments"> & Pick<ChatSendRequest, "fork"> & { id?: string };

async function ask(store: Store, conversationId: string, model: ModelBinding, question: Question): Promise<boolean> {
  const state = chatStateOf(conversationId);
  // Another one has waited for the same, and was first.
  if (store.get(state.isReplying)) return false;
  // One id ties the run together: the reply, the temporary message and the request carry it, and
  // the clean-up after a failure looks for it.
  const runId = crypto.randomUUID();
  const temporaryId = temporaryIdOf(runId);
  const startedAt = Date.now();
  const { channelId, modelId } = model;

  // What the reply state held before this run, put back if the request fails.
  const unstored = store.get(state.reply);
  state.reading++; // what is being read knows nothing of this question
  // A question of attachments alone has no text and leaves the naming as it was.
  if (question.content) state.naming = { channelId, modelId };
  store.set(state.error, null);
  const { fork } = question;
  // The editor keeps what was written until the Core has taken it.
  if (!fork) store.set(state.editingId, null);
  store.set(state.excerpt, null);
  store.set(requestFollowAtom, conversationId);
  const nothingYet = { content: "", reasoning: "", toolActivities: [] };
  // A stored question gives its own id and a fork that of the original; a new question gives
  // undefined, and is therefore drawn below.
  const questionId = question.id ?? fork?.anchorMessageId;
  store.set(state.reply, { runId, questionId, model: modelId, startedAt, streaming: true, ...nothingYet });
  if (!questionId) {
    const parentId = store.get(state.branch)?.messages.at(-1)?.id ?? null;
    const shown = { ...question, id: temporaryId, parentId, role: "user" as const, createdAt: startedAt };
    recordSentUserMessage(temporaryId);
    store.set(state.branch, (held) => held && withQuestion(held, shown));
  }

  try {
    // Formed inside the try, so that an error here also takes back what was shown.
    const request = formRequest(store, { conversationId, runId, channelId, modelId }, question);
    // submitToCore resolves when an answer merely got lost, so such a question counts as taken and
    // does not return to the composer. It rejects when the Core refuses or the request could not
    // be noted beforehand.
    await (isKeptByCore(store) ? submitToCore(store, request) : desktopAPI.sendMessage(request));
    // Only a question that was taken fixes the prompt; after a refusal the conversation goes on
    // following the default.
    keepPromptChoice(store, conversationId);
    store.set(state.editingId, null);
    return true;
  } catch (error) {
    // Checked by run, so that a reply which has replaced this one in the meantime is not
    // overwritten.
    store.set(state.reply, (reply) => (reply?.runId === runId ? unstored : reply));
    // Taking out the one temporary message, rather than restoring the earlier branch, keeps
    // whatever else has joined it since. For a stored question or a fork nothing matches.
    store.set(
      state.branch,
      (held) => held && { ...held, messages: held.messages.filter(({ id }) => id !== temporaryId) },
    );
    refuse(store, conversationId, error);
    return false;
  } finally {
    // A branch that was not loaded could not take the question in above, so it is read now,
    // whether the request succeeded or not.
    if (!store.get(state.branch)) void readNewest(store, conversationId);
  }
}

/**
 * Most optional fields are left out when there is nothing to say: with no tools enabled, the
 * request has no enabledToolIds at all. The id goes along as pendingUserMessageId, by which
 * submitToCore knows that no text need return to the draft.
 */
function formRequest(
  store: Store,
  run: ModelBinding & Pick<ChatSendRequest, "conversationId" | "runId">,
  { id, content, attachments = [], fork }: Question,
): ChatSendRequest {
  const enabledToolIds = store.get(enabledChatToolIdsAtom);
  return {
    ...run,
    userMessage: content,
    messageHistory: [],
    ...systemMessageFor(store, run.conversationId),
    ...(enabledToolIds.length > 0 && { enabledToolIds }),
    contextLength: store.get(contextLengthsAtom)[run.conversationId],
    contextDividers: conversationIn(store, run.conversationId)?.contextDividers,
    ...(attachments.length > 0 && { attachments }),
    ...(store.get(thinkingEnabledAtom) && { thinkingEnabled: true }),
    ...(id && { pendingUserMessageId: id }),
    ...(fork && { fork }),
  };
}

function refuse(store: Store, conversationId: string, error: unknown): void {
  const text = failureText(error, "消息发送失败，请重试");
  store.set(chatStateOf(conversationId).error, text);
  toast.error(text);
}

export function stopReply(store: Store, conversationId: string): void {
  const state = chatStateOf(conversationId);
  const runId = store.get(state.reply)?.runId;
  store.set(state.isStopping, true);
  const stopped = desktopAPI
    .stopGeneration(conversationId, runId)
    .catch((error: unknown) => void toast.error("没能停止回复", { description: failureText(error) }))
    .finally(() => store.set(state.isStopping, false));
  // The failure has become a toast by now, so a failed stop does not make the next question's wait
  // in readyModel throw.
  settle(state, stopped);
}
