/**
 * What the person does with their agents at the computer, shown in Feishu: each session gets a group of its own with the
 * person and a bot, and each of its turns a card there. What they write in the group goes on with the session.
 */
import { parseCoreSessionId } from "@riziro/shared/core-target";
import type { AgentStreamPayload, ImChatBinding } from "@riziro/shared/messages";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import { textIn } from "../read-record";
import type { TurnListener, TurnSession } from "../../../agents/runs";
import type { Bots } from "../bots";
import { SESSION_MIRROR } from "../bots/bindings";
import { ownIdOf } from "../chat/answers";
import { replyOnceOpen, replyWhileAllowed } from "../chat/reply-conditions";
import { deskOf } from "../desk";
import type { Platform, Said, TurnReply } from "../platform";
import type { MessengersPorts } from "../ports";
import type { FeishuBotPlace } from ".";
import { dataOf } from "./service";

interface MirrorParts extends MessengersPorts {
  bots: Bots<FeishuBotPlace>;
}

const TAG = "[飞书 Session 镜像]";

export function createSessionMirrors(parts: MirrorParts) {
  const { bots, settings, sessions, runs, onSettingsChanged, presence } = parts;
  /** Groups that are being made, by session. */
  const making = new Map<string, Promise<string | undefined>>();

  function mirroringBot() {
    const { mode, botId } = settings().feishuSessionMirror;
    if (mode !== "stream") return undefined;
    const all = bots.store.list();
    // A bot that was removed leaves its place to the first.
    const chosen = all.find(({ id }) => id === botId) ?? all.find(({ enabled }) => enabled);
    return chosen?.enabled ? chosen : undefined;
  }

  const chatsOf = (sessionId: string) =>
    bots.store.list().flatMap(({ id: botId, enabled }) => {
      const bindings = enabled ? bots.bindingsOf(botId).list() : [];
      return bindings.flatMap((binding) => (binding.sessionId === sessionId ? [{ botId, binding }] : []));
    });

  /** Where the person follows a session: in its group, else in the chat in which they have begun it. */
  function followedIn(sessionId: string) {
    const own = chatsOf(sessionId).filter(
      ({ botId, binding }) => isPrivate(binding) && binding.userId === bots.personOf(botId),
    );
    return own.find(({ binding }) => binding.source === SESSION_MIRROR) ?? own[0];
  }

  /** Groups that were made for somebody else no longer lead to the person's sessions. */
  function leaveOthers(): void {
    for (const { id } of bots.store.list()) {
      const person = bots.personOf(id);
      const bindings = bots.bindingsOf(id).list();
      const others = bindings.filter(({ source, userId }) => source === SESSION_MIRROR && userId !== person);
      if (person) others.forEach(({ chatId }) => bots.removeBinding(chatId, id));
    }
  }

  async function createGroup(session: TurnSession, bot: NonNullable<ReturnType<typeof mirroringBot>>) {
    const { id: sessionId } = session;
    const place = bots.voiceOf(bot.id);
    if (!place) return warn(`Bot "${bot.name}" 未连接，跳过 session=${sessionId.slice(0, 8)}`);
    const userId = bots.personOf(bot.id);
    if (!userId) return warn("缺少用户 open_id，无法创建镜像群。请先让用户在飞书里和该 Bot 互动一次。");
    const coreId = parseCoreSessionId(sessionId)?.coreId;
    // Another machine's Core knows nothing of this one's preferences.
    const { agentChannelId, agentModelId, agentWorkspaceId, botWorkspaceId } = coreId ? {} : settings();
    const { defaultWorkspaceId, defaultChannelId, defaultModelId } = coreId ? {} : bot;
    const known = (await deskOf(parts, coreId).getSession(sessionId)) ?? session;
    const workspaceId = known.workspaceId ?? defaultWorkspaceId ?? botWorkspaceId ?? agentWorkspaceId ?? "";
    const channelId = known.channelId ?? defaultChannelId ?? agentChannelId ?? "";
    if (!channelId && !coreId) return warn(`缺少 channelId，跳过镜像群创建 ${sessionId}`);
    const groupName = nameOfGroup(session);
    const body = { name: groupName, chat_mode: "group", chat_type: "private", user_id_list: [userId] };
    const query = { user_id_type: "open_id" };
    const answer = await place.service.ask("/open-apis/im/v1/chats", { method: "POST", query, body });
    const chatId = textIn(dataOf(answer), "chat_id");
    if (!chatId) return warn(`创建群未返回 chat_id: ${JSON.stringify(answer).slice(0, 300)}`);
    bots.bindingsOf(bot.id).put({
      chatId,
      userId,
      sessionId,
      workspaceId,
      channelId,
      groupName,
      source: SESSION_MIRROR,
      chatType: "group",
      ...(coreId && { coreId }),
      modelId: known.modelId ?? defaultModelId ?? agentModelId,
      createdAt: Date.now(),
      agentRuntime: normalizeAgentRuntime(known.agentRuntime),
    });
    console.info(`${TAG} 已创建群: session=${sessionId.slice(0, 8)}, chat=${chatId}`);
    return chatId;
  }

  async function ensureGroup(session: TurnSession): Promise<void> {
    const bot = mirroringBot();
    if (!bot || followedIn(session.id)) return;
    const made = making.get(session.id) ?? createGroup(session, bot).catch((error) => warn(`创建群失败: ${error}`));
    making.set(session.id, made);
    await made.finally(() => making.delete(session.id));
  }

  async function beginCard(session: TurnSession): Promise<TurnReply | undefined> {
    await ensureGroup(session);
    // The person may have called it something else since its last turn.
    followTitle(session.id, session.title);
    const { botId, binding } = followedIn(session.id) ?? {};
    // Also while its line is away: what cannot be shown now is said when the platform is back.
    const place = botId && bots.voiceOf(botId);
    if (!place || !binding) return undefined;
    const { chatId, userId } = binding;
    const write = (said: readonly Said[]) => bots.outboxOf(botId).write(chatId, said);
    const heading = () => nameOfGroup({ ...session, title: titleOf(session.id) ?? session.title });
    const where = binding.source === SESSION_MIRROR ? "在群里发送" : "发送";
    const reply = await place.openReply({ chatId, heading, write }, `${where} \`/stop\` 可终止当前任务`);
    return replyWhileAllowed(() => bots.personOf(botId) === userId, reply);
  }

  function followTitle(sessionId: string, title: string): void {
    rename(sessionId, title).catch((error: unknown) => console.warn(`${TAG} 更新群名失败:`, error));
  }
  async function rename(sessionId: string, title: string): Promise<void> {
    const { botId, binding } = followedIn(sessionId) ?? {};
    const name = nameOfGroup({ id: sessionId, title });
    const place = botId && bots.connectedPlaceOf(botId);
    if (!place || binding?.source !== SESSION_MIRROR || binding.groupName === name) return;
    const path = `/open-apis/im/v1/chats/${encodeURIComponent(binding.chatId)}`;
    await place.service.ask(path, { method: "PUT", body: { name } });
    bots.bindingsOf(botId).put({ ...binding, groupName: name });
  }

  /** Of sessions on other machines, as they were called last. */
  const titles = new Map<string, string>();
  const titleOf = (sessionId: string) => sessions.getSession(sessionId)?.title ?? titles.get(sessionId);
  function noteTitle(sessionId: string, title: string): void {
    if (parseCoreSessionId(sessionId)) titles.set(sessionId, title);
  }

  const release = runs.follow((sessionId, payload) => {
    if (payload.kind !== "riziro_event" || payload.event.type !== "title_updated") return;
    const { title } = payload.event;
    noteTitle(sessionId, title);
    followTitle(sessionId, title);
  });

  /** The turn never waits for Feishu. What it tells until its card is there, the card tells then. */
  const companion: TurnListener = {
    name: "飞书会话镜像",
    begin({ session: { ...session }, request: { initiator } }) {
      if (!mirroringBot()) return undefined;
      const place = followedIn(session.id);
      // Only what the person has begun gets a group. All that goes on in a session which has one is seen there.
      const isOwn = (initiator === "user" || initiator === "goal") && !session.parentSessionId;
      if (!place && !isOwn) return undefined;
      // A question that was asked in this very chat is answered there already.
      if (place && bots.askedIn(place.botId, session.id) === place.binding.chatId) return undefined;
      noteTitle(session.id, session.title);
      const reply = replyOnceOpen(beginCard(session), (error) => warn(`流式卡片失败: ${String(error)}`));
      return {
        hear: (message) => reply.hear({ kind: "sdk_message", message } as AgentStreamPayload),
        answered: (completion) => void reply.end(completion),
        end: (completion) => void reply.end(completion),
      };
    },
  };
  /** Who follows from the phone is not at the computer, which would fall asleep. */
  let letSleep: (() => void) | undefined;
  function holdAwake(): void {
    if (mirroringBot()) letSleep ??= presence.keepAwake();
    else {
      letSleep?.();
      letSleep = undefined;
    }
  }
  const forgetSettings = onSettingsChanged(holdAwake);
  function botsChanged(): void {
    holdAwake();
    leaveOthers();
  }

  return {
    companion,
    ensureGroup,
    /** Also between its turns: those to whom it has handed work may ask something. */
    shownIn(sessionId: string): ReturnType<NonNullable<Platform["mirrorOf"]>> {
      const place = mirroringBot() && followedIn(sessionId);
      return place && { botId: place.botId, chatId: place.binding.chatId, title: titleOf(sessionId) };
    },
    start: botsChanged,
    botsChanged,
    close(): void {
      release();
      forgetSettings();
      letSleep?.();
    },
  };
}

/** Nobody else reads along there. */
const isPrivate = ({ source, chatType }: ImChatBinding) => source === SESSION_MIRROR || chatType !== "group";

/** Titles repeat, and a group's name has its limits. */
const nameOfGroup = ({ id, title }: TurnSession) => `${title.slice(0, 50)} · ${ownIdOf(id).slice(0, 4)}`;

function warn(text: string): undefined {
  console.warn(`${TAG} ${text}`);
}
