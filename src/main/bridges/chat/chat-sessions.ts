/** The session behind a chat: found, or made for it. */
import { createSingleFlight } from "@riziro/session-store/work";
import { messageOf } from "@riziro/shared";
import type { ImChatBinding } from "@riziro/shared/messages";
import { agentRuntimeLabel, normalizeAgentRuntime, type AgentRuntime } from "@riziro/shared/sessions";
import { mayCommand } from "../bots/access";
import type { Bindings } from "../bots/bindings";
import type { Bot } from "../bots/bot-store";
import type { HeardMessage, Platform } from "../platform";
import type { BridgesPorts } from "../ports";
import { ChatRefusal, NO_CHANNEL } from "./chat-refusal";
import type { ModelChoice } from "./model-choice";

export type Asking = Pick<HeardMessage, "chatId" | "senderId" | "chatType" | "groupName">;
export type ChatSessions = ReturnType<typeof createChatSessions>;

interface ChatSessionsParts extends Pick<BridgesPorts, "settings" | "sessions"> {
  source: Platform["source"];
  bot(): Bot;
  bindings: Bindings;
  models: ModelChoice;
  /** Of a session that begins with a message. */
  usualTitle(): string | undefined;
  log(text: string): void;
}

export function createChatSessions(parts: ChatSessionsParts) {
  const { settings, sessions, source, bot, bindings, models, log } = parts;
  const runtimeNow = () => normalizeAgentRuntime(settings().agentRuntime);
  // The bot's own choice goes before the one for the whole app. Both are read at each call, so a
  // change holds for the next session.
  const preferredChannel = () => bot().defaultChannelId ?? settings().agentChannelId;
  const preferredModel = () => bot().defaultModelId ?? settings().agentModelId;

  // The bot's workspace comes first, then the one set for bots, each only if it still exists.
  // After them come the unarchived one with the slug "default", the first unarchived one, and at
  // last "" when there is none.
  function defaultWorkspaceId(): string {
    const workspaces = sessions.listWorkspaces().filter(({ archived }) => !archived);
    const fallback = workspaces.find(({ slug }) => slug === "default") ?? workspaces[0];
    const wanted = [bot().defaultWorkspaceId, settings().botWorkspaceId];
    return wanted.find((id) => id && sessions.getWorkspace(id)) ?? fallback?.id ?? "";
  }

  /** The person has moved the chat there, and nothing was said in it since. */
  function chosenFor(chatId: string): string | undefined {
    // Bindings.update empties the sessionId when a chat is moved to another workspace. A chat
    // without a binding has undefined there, not "", and so has no choice.
    const { sessionId, workspaceId = "" } = bindings.get(chatId) ?? {};
    return sessionId === "" && sessions.getWorkspace(workspaceId) ? workspaceId : undefined;
  }

  // The binding is made anew and takes the place of the chat's earlier one. What is not in fields
  // or asking is lost, and createdAt starts again.
  function bind(asking: Asking, fields: Omit<ImChatBinding, "chatId" | "userId">): ImChatBinding {
    const { chatId, senderId: userId, chatType, groupName } = asking;
    const place = { ...(chatType && { chatType }), ...(groupName && { groupName }) };
    const binding = { chatId, ...fields, userId, source, ...place, createdAt: Date.now() };
    bindings.put(binding);
    return binding;
  }

  // Makes a session even if the chat has one already; ensure is the way to reuse it. The channel
  // and the runtime are settled first, so a refusal for either leaves no session behind.
  async function create(asking: Asking, title: string | undefined) {
    const wanted = preferredChannel();
    if (!wanted) throw new ChatRefusal(NO_CHANNEL);
    const agentRuntime = runtimeNow();
    const choice = models.pick(wanted, agentRuntime);
    if (!choice) {
      const label = agentRuntimeLabel(agentRuntime);
      throw new ChatRefusal(`暂无同时启用 ${label} 内核的可用渠道，请先在 Riziro 渠道设置中启用。`);
    }
    // The session and the binding are given this same object, so they begin with the same channel,
    // model and runtime.
    const place = { channelId: choice.channel.id, modelId: models.modelOn(choice, preferredModel()), agentRuntime };
    const workspaceId = chosenFor(asking.chatId) ?? defaultWorkspaceId();
    // The session is made with undefined where no workspace was found, while the binding keeps "".
    const session = await createIn({ ...place, title, workspaceId: workspaceId || undefined });
    // Who was taken off the list meanwhile does not own the chat.
    const before = bindings.get(asking.chatId);
    // Asked after the session was made, because the list may have changed during that wait. The
    // owner "" stands for nobody, as after Bindings.disown.
    const senderId = mayCommand(bot(), before ? [before] : [], asking.senderId) ? asking.senderId : "";
    const binding = bind({ ...asking, senderId }, { sessionId: session.id, workspaceId, ...place });
    log(`为 ${asking.chatId.slice(0, 8)}... 创建会话: ${session.id.slice(0, 8)}`);
    return { binding, session, fellBack: choice.fellBack };
  }

  async function createIn(input: Parameters<typeof sessions.createSession>[0]) {
    try {
      // The await is needed: without it a rejected promise would leave the try, and the catch
      // would not turn it into a refusal for the chat.
      return await sessions.createSession(input);
    } catch (error) {
      const detail = messageOf(error);
      log(`创建会话失败: ${detail}`);
      throw new ChatRefusal(
        `⚠️ 无法创建 Agent 会话：${detail}\n\n请检查当前工作区目录是否存在（项目工作区被移动/删除后需要重新定位），或用 /workspace 切换到其它工作区。`,
      );
    }
  }

  /** A session can be deleted while its chat sleeps. */
  function bindingOf(chatId: string): ImChatBinding | undefined {
    // A binding with a coreId holds without a look at the session. Any other counts as absent once
    // its session is gone, so that ensure makes a new one.
    const binding = bindings.get(chatId);
    return binding && (binding.coreId || sessions.getSession(binding.sessionId)) ? binding : undefined;
  }

  /** Messages that come together are for one session. */
  const creating = createSingleFlight<ImChatBinding>();
  // The chat id is the key, so chats do not wait for each other. A binding that still holds is
  // returned without creating anything.
  const ensure = async (asking: Asking): Promise<ImChatBinding> =>
    bindingOf(asking.chatId) ??
    creating.run(asking.chatId, async () => (await create(asking, parts.usualTitle())).binding);

  return {
    preferredChannel,
    preferredModel,
    defaultWorkspaceId,
    bindingOf,
    bind,
    create,
    ensure,
    /** The chat may have gone on to another session since. */
    async ensureAsThen(asking: Asking, then: ImChatBinding | undefined): Promise<ImChatBinding> {
      // If the chat was at session A then and is at B now, A's binding is returned as long as A
      // exists. If A was deleted, or nothing was bound then, ensure decides, and here gives B.
      const hasGoneOn = then && bindingOf(asking.chatId)?.sessionId !== then.sessionId;
      return hasGoneOn && sessions.getSession(then.sessionId) ? then : ensure(asking);
    },
    runtimeOf(binding: ImChatBinding | undefined): AgentRuntime {
      // The session's own runtime goes before the one noted in the binding, and the setting counts
      // only when neither has one.
      const session = binding && sessions.getSession(binding.sessionId);
      return normalizeAgentRuntime(session?.agentRuntime ?? binding?.agentRuntime ?? settings().agentRuntime);
    },
  };
}
