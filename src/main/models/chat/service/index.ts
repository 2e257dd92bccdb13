/**
 * Chat with models: one reply at a time in each conversation, streamed to its reader and kept. A conversation is a log
 * of messages that form a tree; an edit or a second reply is a branch. A question is stored before the model is asked,
 * and a reply before the page hears its end.
 */
import { once } from "node:events";
import type { HttpClient } from "@riziro/desktop/network";
import {
  describeFailure,
  openModel,
  type ChannelPorts,
  type OpenedModel,
  type ModelToolDefinition,
  type ModelToolCall,
  type EndReason,
} from "@riziro/model-client";
import type { ConversationStore, NewMessage } from "@riziro/storage/conversations";
import { diskReason } from "@riziro/storage/files";
import type { GrowingReplies } from "@riziro/storage/growing-replies";
import {
  isImageAttachment,
  QUESTION_TIMES_EXPLAINED,
  withQuestionTime,
  type ChatAttachment,
  type ConversationMessage,
} from "@riziro/shared/conversations";
import type {
  ChatSendRequest,
  ChatStreamComplete,
  ChatStreamDelta,
  ChatStreamError,
  ChatStreamRest,
  ChatStreamToolActivity,
  ReplyInProgress,
} from "@riziro/shared/messages";
import { withoutKey } from "@riziro/shared/providers";
import { formModelMessage, type AttachmentPorts } from "./attached-content";
import { afterDivider, selectContextMessages } from "./history";
import { runTurn, type GatheredReply, type ToolOutcome } from "./turn";

export interface ChatServicePorts {
  conversations: ConversationStore;
  channels: ChannelPorts;
  http(): HttpClient;
  attachments: AttachmentPorts;
  tools: ChatToolPorts;
  /** By conversation, for a sudden end. */
  growing: GrowingReplies<NewMessage>;
}

export interface ChatToolPorts {
  offered(toolIds: readonly string[] | undefined): { tools: ModelToolDefinition[]; instructions?: string };
  /** Never rejects: a failure is a result too. `toolIds` are those with which the tools were offered. */
  run(
    call: ModelToolCall,
    request: { toolIds: readonly string[] | undefined; signal: AbortSignal; place: CallPlace },
  ): Promise<ToolOutcome>;
}

/** Where in a conversation a tool is called. */
export interface CallPlace {
  conversationId: string;
  runId: string;
  /** How much the turn had done before: some providers give every call the same id. */
  step: number;
  /** The files of the question itself, and of what was said last before the call. */
  files(): { current: readonly ChatAttachment[]; earlier: readonly ChatAttachment[] };
}

/** Where the reply is read while it is written. */
export interface ReplyReader {
  asked(event: { conversationId: string; message: ConversationMessage }): void;
  text(event: ChatStreamDelta): void;
  reasoning(event: ChatStreamDelta): void;
  toolActivity(event: ChatStreamToolActivity): void;
  rest(event: ChatStreamRest): void;
  /** The reply is stored. */
  complete(event: ChatStreamComplete): void;
  /** What arrived is stored together with the error. */
  failed(event: ChatStreamError): void;
}

export interface ChatService {
  /** Those that a sudden end has cut off stand in their conversations, as far as they were written down. */
  recoverReplies(): void;
  /** Returns when the question is stored and the model is asked. Throws when nothing of that has happened. */
  send(request: ChatSendRequest, reader: ReplyReader): void;
  /** What its reader has been told so far of the reply that is being written. */
  replyInProgress(conversationId: string): ReplyInProgress | undefined;
  /** Resolves when what had arrived is stored. Without a run's id it ends whatever is being written. */
  stop(conversationId: string, runId?: string): Promise<void>;
  stopAll(): Promise<void>;
  /** The conversations whose replies are being written. */
  atWork(): string[];
}

interface Generation {
  runId: string;
  progress(): ReplyInProgress;
  controller: AbortController;
  ended: Promise<void>;
}

const unfinished: Partial<Record<EndReason, string>> = {
  length: "回复达到了模型的长度上限，在此中断",
  filter: "回复被模型服务的内容过滤中断",
  broken: "模型服务没有写完就结束了回复，内容可能不完整",
};

const CUT_OFF = "Riziro 意外退出，回复在此中断，最后几秒的内容可能缺失";

const hasPicture = (attachments: readonly ChatAttachment[] = []) =>
  attachments.some(({ mediaType }) => isImageAttachment(mediaType));

export function createChatService(ports: ChatServicePorts): ChatService {
  const { conversations, channels, attachments, tools, growing } = ports;
  const generations = new Map<string, Generation>();

  function storeQuestion(request: ChatSendRequest): ConversationMessage {
    const { conversationId, pendingUserMessageId, userMessage, attachments } = request;
    if (!pendingUserMessageId) {
      try {
        return conversations.appendBranchTail(conversationId, {
          role: "user",
          content: userMessage,
          ...(attachments?.length && { attachments }),
        });
      } catch (error) {
        throw new Error(`消息没能保存：${diskReason(error)}`, { cause: error });
      }
    }
    const branch = conversations.getConversationBranch(conversationId);
    const question = branch.find(({ id, role }) => id === pendingUserMessageId && role === "user");
    if (!question) throw new Error("要发送的消息不在当前分支中，请刷新对话后重试");
    return question;
  }

  async function readMessages(request: ChatSendRequest, question: ConversationMessage, askedAt: number) {
    const branch = await conversations.getConversationBranchFull(request.conversationId);
    const place = branch.findIndex(({ id }) => id === question.id);
    const otherVersions = conversations.getOtherVersions(request.conversationId);
    const before = selectContextMessages(branch.slice(0, place), { ...request, otherVersions }).filter(
      ({ role }) => role !== "system",
    );
    const lastAsked = new Map(branch.slice(0, place).map(({ parentId, askedAt }) => [parentId, askedAt]));
    const form = async (message: ConversationMessage, time = lastAsked.get(message.id) ?? message.createdAt) => {
      const formed = await formModelMessage(message, attachments);
      const isDated = request.tellsTime && formed.role === "user";
      return isDated ? { ...formed, content: withQuestionTime(formed.content, time) } : formed;
    };
    const messages = await Promise.all([
      ...before.map((message) => form(message)),
      form(branch[place] ?? question, askedAt),
    ]);
    // Many services refuse a conversation that a model has begun, as ours does that welcomes people.
    return messages[0]?.role === "assistant"
      ? [{ role: "user", content: "你好", images: [] } as const, ...messages]
      : messages;
  }

  /** What "change this picture" can mean: the question's own, and those of the last question and the last reply. */
  function filesAround(request: ChatSendRequest, question: ConversationMessage, reply: GatheredReply) {
    const branch = conversations.getConversationBranch(request.conversationId);
    const before = afterDivider(
      branch.slice(
        0,
        branch.findIndex(({ id }) => id === question.id),
      ),
      request.contextDividers,
    );
    const lastOf = (role: string) => before.findLast((message) => message.role === role)?.attachments ?? [];
    const made = reply.attachments.length > 0 ? [...reply.attachments] : lastOf("assistant");
    const current = question.attachments ?? [];
    const around = [...lastOf("user"), ...made];
    if (hasPicture([...current, ...around])) return { current, earlier: around };
    // Between the picture and this question may lie some talk, or an attempt that failed.
    return { current, earlier: before.findLast(({ attachments }) => hasPicture(attachments))?.attachments ?? [] };
  }

  async function generate(
    request: ChatSendRequest,
    model: OpenedModel,
    question: ConversationMessage,
    reply: GatheredReply,
    signal: AbortSignal,
    reader: ReplyReader,
  ): Promise<() => void> {
    const { conversationId, runId, enabledToolIds, systemMessage, thinkingEnabled } = request;
    const run = { conversationId, runId };
    const isAskedAgain = request.pendingUserMessageId !== undefined;
    const askedAt = isAskedAgain ? Date.now() : question.createdAt;

    const written = (): NewMessage => ({
      parentId: question.id,
      role: "assistant",
      content: reply.content,
      model: model.modelId,
      ...(isAskedAgain && { askedAt }),
      ...(reply.reasoning && { reasoning: reply.reasoning }),
      ...(reply.toolActivities.length > 0 && { toolActivities: reply.toolActivities }),
      ...(reply.attachments.length > 0 && { attachments: reply.attachments }),
      // Of earlier pictures the person has read this before.
      ...(reply.picturesLeftOut && hasPicture(question.attachments) && { picturesLeftOut: true }),
    });
    function store(outcome: Pick<ConversationMessage, "stopped" | "error" | "errorCode">): void {
      conversations.appendBranchTail(conversationId, { ...written(), ...outcome });
      growing.drop(conversationId);
    }
    const failed = (failure: { error: string; code?: string }) => {
      console.error(`[聊天服务] 回复失败 (${conversationId}): ${failure.error}`);
      return () => reader.failed({ ...run, ...failure });
    };
    let outcome: Parameters<typeof store>[0];
    let failure: Parameters<typeof failed>[0] | undefined;

    try {
      const { tools: offered, instructions } = tools.offered(enabledToolIds);
      const input = {
        model,
        // A long document goes on being read for the next turn, but a stop does not wait for it.
        messages: await Promise.race([readMessages(request, question, askedAt), once(signal, "abort").then(() => [])]),
        system: [systemMessage, request.tellsTime && QUESTION_TIMES_EXPLAINED, instructions]
          .filter(Boolean)
          .join("\n\n"),
        thinkingEnabled: thinkingEnabled === true,
        tools: offered,
        signal,
      };
      signal.throwIfAborted();
      const endReason = await runTurn(input, reply, {
        http: ports.http(),
        runTool: (call) =>
          tools.run(call, {
            toolIds: enabledToolIds,
            signal,
            place: { ...run, step: reply.toolActivities.length, files: () => filesAround(request, question, reply) },
          }),
        onEvent(event) {
          growing.grows(conversationId, written);
          if (event.type === "text") reader.text({ ...run, delta: event.delta });
          else if (event.type === "reasoning") reader.reasoning({ ...run, delta: event.delta });
        },
        onToolActivity: (activity) => reader.toolActivity({ ...run, activity }),
        onRest: (ms) => reader.rest({ ...run, ms }),
      });
      const isEmpty = reply.content.trim() === "" && reply.attachments.length === 0;
      const error = unfinished[endReason] ?? (isEmpty ? "模型结束了回复，但没有写出任何内容" : undefined);
      const isRefused = isEmpty && endReason === "filter";
      outcome = error ? { error, ...(isRefused && { errorCode: "content_refused" }) } : {};
    } catch (error) {
      const { message, code } = describeFailure(model.provider, error);
      if (!signal.aborted) failure = { error: withoutKey(message, model.apiKey), ...(code && { code }) };
      outcome = failure ? { error: failure.error, ...(code && { errorCode: code }) } : { stopped: true };
    }
    try {
      store(outcome);
    } catch (refusal) {
      return failed({ error: `回复没能保存：${diskReason(refusal)}` }); // nothing is stored: that is what the user must know
    }
    return failure ? failed(failure) : () => reader.complete(run);
  }

  async function stop(conversationId: string, runId?: string): Promise<void> {
    const generation = generations.get(conversationId);
    if (!generation || (runId && runId !== generation.runId)) return;
    generation.controller.abort(new Error("Chat请求已停止"));
    console.info(`[聊天服务] 已中止对话: ${conversationId}`);
    await generation.ended;
  }

  return {
    recoverReplies: () =>
      growing.recover((conversationId, reply) => {
        if (conversations.getConversationMeta(conversationId))
          conversations.appendBranchTail(conversationId, { ...reply, error: CUT_OFF });
      }),
    send(request, reader) {
      const { conversationId, runId, channelId, modelId } = request;
      if (generations.has(conversationId)) throw new Error("这个对话正在回复，请等它写完或先停止");
      const model = openModel(channels, channelId, modelId);
      const question = storeQuestion(request);
      reader.asked({ conversationId, message: question });

      const controller = new AbortController();
      const reply: GatheredReply = { content: "", reasoning: "", toolActivities: [], attachments: [] };
      const run = { runId, questionId: question.id, model: model.modelId, startedAt: Date.now() };
      const progress = () => {
        const { content, reasoning, toolActivities } = reply;
        return { ...run, content, reasoning, toolActivities: [...toolActivities] };
      };
      const ended = generate(request, model, question, reply, controller.signal, reader).then((tell) => {
        generations.delete(conversationId);
        tell();
      });
      generations.set(conversationId, { runId, progress, controller, ended });
    },
    replyInProgress: (conversationId) => generations.get(conversationId)?.progress(),
    stop,
    async stopAll() {
      if (generations.size === 0) return;
      console.info(`[聊天服务] 正在中止所有活跃对话 (${generations.size} 个)...`);
      await Promise.all([...generations.keys()].map((id) => stop(id)));
    },
    atWork: () => [...generations.keys()],
  };
}
