/**
 * A chat's message as a turn of its session. The message's own id is the trigger, so that one that the platform
 * delivers again, after a kill too, is not done twice. What the agent says goes back when it has finished.
 */
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import { noticeOfRequest } from "@riziro/shared/permissions";
import type { RunRequest } from "../../runs";
import type { HeardMessage, Platform } from "../platform";
import type { BridgesPorts } from "../ports";
import { ChatRefusal, NO_CHANNEL } from "./chat-refusal";
import type { ChatSessions } from "./chat-sessions";
import type { ModelChoice } from "./model-choice";

const STILL_BUSY = "❌ 上一条消息仍在处理中，请稍候再试";

export type ChatTurns = ReturnType<typeof createChatTurns>;

interface ChatTurnsParts {
  ports: Pick<BridgesPorts, "settings" | "sessions" | "runs" | "person" | "approvals">;
  source: Platform["source"];
  chatSessions: ChatSessions;
  models: ModelChoice;
  say(chatId: string, text: string): Promise<void>;
  log(text: string): void;
}

interface ChatTurn {
  chatId: string;
  /** What the agent has said since the chat heard of it last. */
  text: string;
  isStoppedByChat: boolean;
}

export function createChatTurns({ ports, source, chatSessions, models, say, log }: ChatTurnsParts) {
  const { settings, sessions, runs, person, approvals } = ports;
  /** By session. What the person asks for at the computer is no chat's affair. */
  const turns = new Map<string, ChatTurn>();
  const triggerOf = ({ id }: Pick<HeardMessage, "id">) => `${source}:${id}`;

  function tell(chatId: string, text: string): void {
    say(chatId, text).catch((error: unknown) => log(`发送消息失败: ${String(error)}`));
  }
  const releases = [
    runs.follow((sessionId, payload) => {
      const turn = turns.get(sessionId);
      if (turn) turn.text += textSaidIn(payload);
    }),
    // Nobody may sit at the computer.
    approvals.follow((sessionId, event) => {
      const turn = turns.get(sessionId);
      if (!turn || !("request" in event)) return;
      const { title, body } = noticeOfRequest(event.request, sessions.getSession(sessionId)?.title);
      tell(turn.chatId, `⏸️ ${title}：${body}\n请在电脑上的 Riziro 中处理，或发送 /stop 停止。`);
    }),
  ];

  function report(sessionId: string, turn: ChatTurn, completion: RunCompletion): void {
    const isLast = !completion.backgroundTasksPending;
    if (isLast && turns.get(sessionId) === turn) turns.delete(sessionId);
    const said = turn.text.trim();
    turn.text = "";
    if (completion.stoppedByUser && turn.isStoppedByChat) return;
    const reply = replyOf(completion, said);
    log(`Agent 回复: ${reply.length > 100 ? `${reply.slice(0, 100)}...` : reply}`);
    tell(turn.chatId, reply);
  }

  /** A turn that has ended lets go of its session a moment after its reply, and one that was stopped too. */
  const isWorking = (sessionId: string) => runs.ownerOf(sessionId)?.isStopping === false;

  return {
    isBusy(chatId: string): boolean {
      const binding = chatSessions.bindingOf(chatId);
      return binding !== undefined && isWorking(binding.sessionId);
    },
    /** It is being done, or has been. */
    isKnown: (message: Pick<HeardMessage, "id">) => runs.findRunByTrigger(triggerOf(message)) !== undefined,

    /** Resolves when the message is stored. */
    async begin(message: HeardMessage, attachments: readonly string[] = []): Promise<void> {
      const { chatId, text } = message;
      const { agentChannelId, agentModelId } = settings();
      if (!agentChannelId) throw new ChatRefusal(NO_CHANNEL);
      const binding = chatSessions.ensure(message);
      const { sessionId, workspaceId } = binding;
      if (isWorking(sessionId)) throw new ChatRefusal(STILL_BUSY);
      await runs.ownerOf(sessionId)?.released;

      const runtime = chatSessions.runtimeOf(binding);
      const wanted = binding.channelId || agentChannelId;
      const choice = models.pick(wanted, runtime);
      if (choice?.fellBack) log(`渠道 ${wanted} 未启用 ${runtime} 内核，本次发送改用 ${choice.channel.id}`);
      const workspace = workspaceId ? sessions.getWorkspace(workspaceId)?.name : undefined;
      const title = sessions.getSession(sessionId)?.title ?? "新会话";
      await say(chatId, `${workspace ?? "默认"} → ${title}: ⏳ Agent 处理中...`);

      const request: RunRequest = {
        sessionId,
        userMessage: [...attachments, text].join("\n\n"),
        channelId: choice?.channel.id ?? wanted,
        modelId: choice && models.modelOn(choice, binding.modelId ?? agentModelId),
        workspaceId: workspaceId || undefined,
        permissionModeOverride: "bypassPermissions",
        triggerId: triggerOf(message),
        asksInReply: true,
      };
      const turn: ChatTurn = { chatId, text: "", isStoppedByChat: false };
      turns.set(sessionId, turn);
      let hasHeardOfEnd = false;
      try {
        await person.send(request, {
          source,
          onComplete(completion) {
            hasHeardOfEnd = true;
            report(sessionId, turn, completion);
          },
        });
      } catch (error) {
        if (hasHeardOfEnd) return;
        if (turns.get(sessionId) === turn) turns.delete(sessionId);
        const { code, reason, message: text } = error as { code?: string; reason?: string; message: string };
        throw new ChatRefusal(code === "AGENT_SESSION_BUSY" ? STILL_BUSY : `❌ Agent 错误: ${reason ?? text}`);
      }
    },

    stop(sessionId: string): void {
      const turn = turns.get(sessionId);
      if (turn) turn.isStoppedByChat = true;
      person.stop(sessionId).catch((error: unknown) => log(`停止 Agent 失败: ${String(error)}`));
    },
    close(): void {
      for (const release of releases) release();
      turns.clear();
    },
  };
}

/** Of the agent itself, not of those who work for it. */
function textSaidIn(payload: AgentStreamPayload): string {
  if (payload.kind !== "sdk_message" || payload.message.type !== "assistant") return "";
  const { _partial, _errorCode, parent_tool_use_id, error, message } = payload.message;
  if (_partial || _errorCode || parent_tool_use_id || error) return "";
  return message.content.map((block) => (block.type === "text" ? block.text : "")).join("");
}

function replyOf({ outcomeStatus, resultErrors, endReasonLabel, stoppedByUser }: RunCompletion, said: string): string {
  if (outcomeStatus === "failed") return `❌ Agent 错误: ${resultErrors?.[0] ?? endReasonLabel ?? "执行出错"}`;
  if (stoppedByUser || outcomeStatus === "stopped") return `${said}\n\n⏹️ ${endReasonLabel ?? "Agent 已停止"}`.trim();
  return said || "✅ Agent 已完成（无文本输出）";
}
