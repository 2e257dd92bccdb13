/** The session behind a chat: found, or made for it. */
import { createSingleFlight } from "@riziro/storage/work";
import { messageOf } from "@riziro/shared";
import type { ImChatBinding } from "@riziro/shared/messages";
import { agentRuntimeLabel, normalizeAgentRuntime } from "@riziro/shared/sessions";
import { mayCommand } from "../bots/access";
import type { Bindings } from "../bots/bindings";
import type { Bot } from "../bots/bot-store";
import { deskOf, type Desk } from "../desk";
import type { HeardMessage, Platform } from "../platform";
import type { MessengersPorts } from "../ports";
import { ChatRefusal, NO_CHANNEL } from "./chat-refusal";
import { createModelChoice } from "./model-choice";

export type Asking = Pick<HeardMessage, "chatId" | "senderId" | "chatType" | "groupName">;
export type ChatSessions = ReturnType<typeof createChatSessions>;

interface ChatSessionsParts {
  ports: MessengersPorts;
  source: Platform["source"];
  bot(): Bot;
  bindings: Bindings;
  /** Of a session that begins with a message. */
  usualTitle(): string | undefined;
  log(text: string): void;
}

export function createChatSessions({ ports, source, bot, bindings, usualTitle, log }: ChatSessionsParts) {
  const { settings, sessions } = ports;
  const preferredChannel = () => bot().defaultChannelId ?? settings().agentChannelId;
  const preferredModel = () => bot().defaultModelId ?? settings().agentModelId;
  const deskFor = (chatId: string): Desk => deskOf(ports, bindings.get(chatId)?.coreId);
  /** Where another machine does not answer, what is new begins on this one. */
  async function deskForNew(chatId: string): Promise<Desk> {
    const desk = deskFor(chatId);
    if (!desk.coreId) return desk;
    return Promise.resolve(desk.listWorkspaces()).then(
      () => desk,
      () => deskOf(ports, undefined),
    );
  }

  /** Another machine knows nothing of this one's preferences: there a session is like the one before. */
  function preferencesFor(chatId: string, desk: Desk) {
    const before = bindings.get(chatId);
    if (before && desk.coreId) return before;
    const agentRuntime = normalizeAgentRuntime(settings().agentRuntime);
    return { channelId: preferredChannel(), modelId: preferredModel(), agentRuntime };
  }

  async function workspaceFor(chatId: string, desk: Desk): Promise<string> {
    const workspaces = await desk.listWorkspaces();
    const isThere = (id: string) => workspaces.some((workspace) => workspace.id === id);
    const { sessionId, coreId, workspaceId = "" } = bindings.get(chatId) ?? {};
    // The person has moved the chat there, and nothing was said in it since.
    const chosen = coreId === desk.coreId && (sessionId === "" || desk.coreId) ? workspaceId : "";
    const usual = desk.coreId ? [] : [bot().defaultWorkspaceId, settings().botWorkspaceId, settings().agentWorkspaceId];
    const wanted = [chosen, ...usual].flatMap((id) => id || []);
    const open = workspaces.filter(({ archived }) => !archived);
    const usable = open.find(({ slug }) => slug === "default") ?? open[0];
    // A chat does not need its workspace to be there for ever. But what it may do in another one of a Core nobody has said.
    const isLost = desk.isOnCore && wanted[0] !== undefined && !isThere(wanted[0]);
    const found = isLost ? "" : (wanted.find(isThere) ?? usable?.id ?? "");
    if (!found && desk.isOnCore) throw noSession("当前 Core 缺少 IM 桥接的目标工作区");
    return found;
  }

  function bind(asking: Asking, fields: Omit<ImChatBinding, "chatId" | "userId">): ImChatBinding {
    const { chatId, senderId: userId, chatType, groupName } = asking;
    const place = { ...(chatType && { chatType }), ...(groupName && { groupName }) };
    const binding = { chatId, ...fields, userId, source, ...place, createdAt: Date.now() };
    bindings.put(binding);
    return binding;
  }

  async function create(asking: Asking, title: string | undefined, place?: Desk) {
    const { chatId } = asking;
    const desk = place ?? deskFor(chatId);
    const preferred = preferencesFor(chatId, desk);
    if (!preferred.channelId && !desk.coreId) throw new ChatRefusal(NO_CHANNEL);
    const { agentRuntime } = preferred;
    const models = createModelChoice(await desk.listChannels());
    const choice = models.pick(preferred.channelId ?? "", agentRuntime);
    if (!choice) {
      const label = agentRuntimeLabel(agentRuntime);
      throw new ChatRefusal(`暂无同时启用 ${label} 内核的可用渠道，请先在 Riziro 渠道设置中启用。`);
    }
    const choices = { channelId: choice.channel.id, modelId: models.modelOn(choice, preferred.modelId), agentRuntime };
    const workspaceId = await workspaceFor(chatId, desk);
    const session = await createIn(desk, { ...choices, title, workspaceId: workspaceId || undefined });
    // Who was taken off the list meanwhile does not own the chat.
    const before = bindings.get(chatId);
    const senderId = mayCommand(bot(), before ? [before] : [], asking.senderId) ? asking.senderId : "";
    const { coreId } = desk;
    const binding = bind(
      { ...asking, senderId },
      { ...(coreId && { coreId }), sessionId: session.id, workspaceId, ...choices },
    );
    log(`为 ${chatId.slice(0, 8)}... 创建会话: ${session.id.slice(0, 8)}`);
    return { binding, session, desk, fellBack: choice.fellBack };
  }

  async function createIn(desk: Desk, input: Parameters<Desk["createSession"]>[0]) {
    try {
      return await desk.createSession(input);
    } catch (error) {
      throw noSession(messageOf(error));
    }
  }

  function noSession(detail: string): ChatRefusal {
    log(`创建会话失败: ${detail}`);
    return new ChatRefusal(
      `⚠️ 无法创建 Agent 会话：${detail}\n\n请检查当前工作区目录是否存在（项目工作区被移动/删除后需要重新定位），或用 /workspace 切换到其它工作区。`,
    );
  }

  /** A session can be deleted while its chat sleeps. */
  function bindingOf(chatId: string): ImChatBinding | undefined {
    const binding = bindings.get(chatId);
    return binding?.sessionId && (binding.coreId || sessions.getSession(binding.sessionId)) ? binding : undefined;
  }

  /** Messages that come together are for one session. */
  const creating = createSingleFlight<ImChatBinding>();
  function ensure(asking: Asking): Promise<ImChatBinding> {
    return creating.run(asking.chatId, async () => {
      const known = bindingOf(asking.chatId);
      const isThere = known && (await deskFor(asking.chatId).getSession(known.sessionId));
      return isThere ? known : (await create(asking, usualTitle())).binding;
    });
  }

  return {
    deskFor,
    deskForNew,
    preferredChannel,
    preferredModel,
    bindingOf,
    bind,
    create,
    ensure,
    /** The chat may have gone on to another session since. */
    async ensureAsThen(asking: Asking, then: ImChatBinding | undefined): Promise<ImChatBinding> {
      const hasGoneOn = then && bindingOf(asking.chatId)?.sessionId !== then.sessionId;
      return hasGoneOn && (await deskOf(ports, then.coreId).getSession(then.sessionId)) ? then : ensure(asking);
    },
    /** The session as it stands now. */
    async look(binding: ImChatBinding | undefined) {
      const desk = deskOf(ports, binding?.coreId);
      const session = binding && (await desk.getSession(binding.sessionId));
      const runtime = normalizeAgentRuntime(session?.agentRuntime ?? binding?.agentRuntime ?? settings().agentRuntime);
      // What was chosen for the session holds wherever it goes on. One without a choice is like its chat.
      const { channelId, modelId } = session?.channelId ? session : (binding ?? {});
      return { desk, session, runtime, channelId, modelId };
    },
  };
}
