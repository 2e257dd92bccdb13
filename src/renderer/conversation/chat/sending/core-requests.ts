/**
 * A Core keeps the questions that it has taken on. Each is noted here before it goes out, so that one whose answer got lost,
 * in a broken line or a reload, is asked about and never sent a second time.
 */
import type { ChatAttachment, ChatSendRequest, CoreChatRequestStatus } from "@riziro/shared/messages";
import { atom, useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { draftTrayOf } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { chatDraftsAtom, coreTargetStateAtom, markCore, type Store } from "../../../state";
import { currentTarget, isCoreReady } from "../../../state/core-target/core-rules";
import { draftAtomOf, putBack } from "../../composer/draft";
import { chatStateOf, type CoreReceipt } from "../state/chat-state";
import { temporaryIdOf } from "../state/loaded-branch";
import { readNewest } from "../state/read-messages";

interface PendingRequest {
  /** It names the Core too. */
  conversationId: string;
  runId: string;
  sentAt: number;
  /** What returns to the draft should the Core never have heard of it. Absent when the question was stored before. */
  writing?: { text: string; attachments: readonly ChatAttachment[] } | undefined;
}

const STORAGE_KEY = "riziro-core-chat-requests";
const ASK_EACH_MS = 4000;
/** Until then a question may still be on its way to a slow Core that does not know it yet. */
const LONGEST_WAY_MS = 60_000;
const REFUSED = "CHAT_SUBMIT_REJECTED:";

/** Requests of which nobody knows yet what became of them. */
const pendingAtom = atom<readonly PendingRequest[]>(readStored());
/** Requests whose answers are still on the way. */
const unanswered = new Set<string>();

function readStored(): PendingRequest[] {
  try {
    return JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "[]") as PendingRequest[];
  } catch {
    return [];
  }
}

/** Other windows have theirs in the same place. Answers whether this request was noted there. */
function note(store: Store, runId: string, request?: PendingRequest): boolean {
  const noted = readStored();
  const others = noted.filter((each) => each.runId !== runId);
  const pending = request ? [...others, request] : others;
  localStorage.setItem(STORAGE_KEY, JSON.stringify(pending));
  store.set(pendingAtom, pending);
  return others.length < noted.length;
}

export const isKeptByCore = (store: Store): boolean =>
  currentTarget(store.get(coreTargetStateAtom))?.capabilities?.includes("chat.requests.v1") === true;

/** Rejects when the Core has refused the question. When nobody knows, it is found out as long as the conversation is open. */
export async function submitToCore(store: Store, request: ChatSendRequest): Promise<void> {
  const { conversationId, runId, userMessage: text, attachments = [], pendingUserMessageId } = request;
  const { receipt } = chatStateOf(conversationId);
  const answered = (label: string, state?: CoreReceipt["state"]) =>
    store.set(receipt, (shown) => (shown?.runId === runId && shown.state === "sent" ? { runId, label, state } : shown));
  try {
    const writing = pendingUserMessageId ? undefined : { text, attachments };
    note(store, runId, { conversationId, runId, sentAt: Date.now(), writing });
  } catch (error) {
    throw new Error("无法保存原请求身份，未发送", { cause: error });
  }
  unanswered.add(runId);
  store.set(receipt, { runId, label: "等待 Core 受理；尚未确认落库", state: "sent" });
  try {
    await desktopAPI.submitChatRequest(request);
    answered("已受理；正在核对落库与运行结果", "accepted");
  } catch (error) {
    const [, reason] = failureText(error).split(REFUSED);
    if (reason === undefined) return answered("原请求回执未确认；未自动重发，正在查询原请求");
    note(store, runId);
    answered("Core 明确未受理；没有启动新一轮");
    throw new Error(reason.trim() || "消息发送失败，请重试", { cause: error });
  } finally {
    unanswered.delete(runId);
  }
}

/** Finds out what became of the conversation's questions, as long as it is shown and its Core can be asked. */
export function useCoreRequests(conversationId: string): void {
  const store = useStore();
  const core = useAtomValue(coreTargetStateAtom);
  const hasPending = useAtomValue(pendingAtom).some((each) => each.conversationId === conversationId);
  const isAsked = hasPending && isCoreReady(core) && isKeptByCore(store);
  const { generation } = core;
  const isReplying = useAtomValue(chatStateOf(conversationId).isReplying);
  useEffect(() => {
    if (!isAsked) return;
    const isSameCore = markCore(store);
    let isOver = false;
    let timer = 0;
    async function askAll(): Promise<void> {
      for (const request of store.get(pendingAtom)) {
        if (request.conversationId !== conversationId || unanswered.has(request.runId)) continue;
        const status = await desktopAPI.getChatRequestStatus(request).catch(() => undefined);
        if (isOver || !isSameCore()) return;
        settle(store, request, status);
      }
      timer = window.setTimeout(() => void askAll(), ASK_EACH_MS);
    }
    timer = window.setTimeout(() => void askAll(), 500);
    return () => {
      isOver = true;
      clearTimeout(timer);
    };
  }, [store, conversationId, isAsked, isReplying, generation]);
}

function settle(store: Store, request: PendingRequest, status?: CoreChatRequestStatus): void {
  const { conversationId, runId, sentAt, writing } = request;
  const state = chatStateOf(conversationId);
  const current = store.get(state.reply)?.runId;
  const isLatest = current === undefined || current === runId;
  if (!status?.found) {
    const isAccepted = store.get(state.receipt)?.state === "accepted";
    if (isLatest && !isAccepted) store.set(state.receipt, { runId, label: "原请求回执未确认；未自动重发" });
    if (!status) return;
    if (current === runId) store.set(state.reply, null);
    if (Date.now() - sentAt < LONGEST_WAY_MS) return;
    // Another window that shows the conversation may have put it back.
    const isStillLost = note(store, runId);
    store.set(
      state.branch,
      (held) => held && { ...held, messages: held.messages.filter(({ id }) => id !== temporaryIdOf(runId)) },
    );
    if (!writing || !isStillLost) return;
    putBack(store, draftAtomOf(chatDraftsAtom, conversationId), writing.text);
    const files = writing.attachments.map((attachment) => ({
      key: attachment.id,
      filename: attachment.filename,
      attachment,
    }));
    draftTrayOf(conversationId).update((entries) => [...files, ...entries]);
    return;
  }
  const { isOver, isWhole, ...shown } = describe(status);
  if (isLatest)
    store.set(state.receipt, (before) => (!isWhole ? { runId, ...shown } : before?.runId === runId ? null : before));
  if (!isOver) return;
  note(store, runId);
  void readNewest(store, conversationId);
}

const ends: Partial<Record<CoreChatRequestStatus["state"], string>> = {
  completed: "运行完成",
  stopped: "已停止",
  failed: "运行失败",
  interrupted: "运行中断",
};

function describe({ state, live, userMessageSaved, messageId }: CoreChatRequestStatus) {
  const end = ends[state];
  const run = end ?? (live ? "已受理，执行或收尾中" : "已受理，运行结果未确认");
  const question = userMessageSaved ? "用户消息已保存；" : end ? "用户消息未确认落库；" : "";
  const reply = messageId ? "回复已保存" : end ? "未确认回复落库" : "等待保存回复";
  const isOver = end !== undefined && !live;
  return {
    isOver,
    isWhole: isOver && userMessageSaved && Boolean(messageId),
    label: `${run}；${question}${reply}`,
    ...(!end && { state: "accepted" as const }),
  };
}
