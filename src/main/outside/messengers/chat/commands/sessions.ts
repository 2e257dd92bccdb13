/*
 * Begins, lists, stops and switches the sessions of a chat. Listing and switching depend on each
 * other through `lists`: `numberedSessions` drops drafts and numbers the rest, the same order is
 * recorded for the chat, and a number typed later is resolved against that record. Switching ends
 * in a new binding, which takes a Core session as it is but needs a usable channel for a local
 * one. The workspace command shares the recent sessions and the order of workspaces.
 */
import { checkedTitle } from "@riziro/shared/conversations";
import { agentRuntimeLabel, normalizeAgentRuntime, type AgentSessionRecord } from "@riziro/shared/sessions";
import type { Desk } from "../../desk";
import { ownIdOf, prefixOf, type ListedSession } from "../answers";
import { createModelChoice, noticeOfFallback, noticeOfLostChannel } from "../model-choice";
import { pick, type Command } from "./command";

const MOST_LISTED = 5;
const withFallback = (text: string, fellBack: boolean, runtime: unknown) =>
  fellBack ? `${text}\n${noticeOfFallback(normalizeAgentRuntime(runtime))}` : text;

/** Each with its place in the whole list, however few are shown. */
async function numberedSessions(desk: Desk, activeId?: string) {
  // Drafts go before the numbering, so it has no gaps: a session, a draft and a session get 1 and
  // 2.
  const sessions = await desk.listSessions();
  return sessions
    .filter(({ draft }) => !draft)
    .map((session, place) => ({ session, listed: listed(session, place + 1, activeId) }));
}
const listed = ({ id, title }: AgentSessionRecord, index: number, activeId: string | undefined): ListedSession => ({
  id,
  index,
  title,
  active: id === activeId,
});

export async function recentSessionsOf(
  { desk, lists }: Parameters<Command>[0],
  chatId: string,
  workspaceId: string,
): Promise<ListedSession[]> {
  const all = await numberedSessions(desk);
  // The whole list is recorded, not only the few returned, because they keep their places in it:
  // one shown as 7 must be found by "/switch 7".
  lists.show(
    chatId,
    "sessions",
    all.map(({ session }) => session),
  );
  return all
    .filter(({ session }) => session.workspaceId === workspaceId)
    .slice(0, MOST_LISTED)
    .map(({ listed }) => listed);
}

/** The workspace that was last worked in comes first. */
export const workspacesByUse = async (desk: Desk) =>
  (await desk.listWorkspaces()).toSorted((one, other) => other.updatedAt - one.updatedAt);

export const beginSession: Command = async ({ chatSessions, desk: before, namesSessions }, asking, title) => {
  // Without a name it is called after what it turns out to be about.
  const usual = namesSessions ? "新会话" : undefined;
  const desk = await chatSessions.deskForNew(asking.chatId);
  const { session, fellBack } = await chatSessions.create(asking, title ? checkedTitle(title) : usual, desk);
  const name = `${session.title} (${prefixOf(session.id)})`;
  // `before` is the desk the chat had when the command came. If the new session landed on another
  // one, the answer says so instead of giving the usual confirmation.
  const isAnother = desk.coreId !== before.coreId;
  const created = desk.isOnCore ? "✅ 已在当前桥接所属 Core 创建会话" : `✅ 已创建 Agent 会话: ${name}`;
  const text = isAnother ? `✅ 原来的内核连接不上，已在这台电脑上创建会话: ${name}` : created;
  return withFallback(text, fellBack, session.agentRuntime);
};

export const listSessions: Command = async ({ chatSessions, desk, lists }, { chatId }) => {
  const { sessionId, workspaceId: currentWorkspaceId } = chatSessions.bindingOf(chatId) ?? {};
  const all = await numberedSessions(desk, sessionId);
  lists.show(
    chatId,
    "sessions",
    all.map(({ session }) => session),
  );
  if (all.length === 0) {
    return desk.isOnCore ? "当前 Core 没有会话。使用 /new 创建。" : "暂无会话。发送消息将自动创建，或使用 /new 创建。";
  }
  const workspaces = await workspacesByUse(desk);
  const known = new Set(workspaces.map(({ id }) => id));
  // A session without a workspace, or with one that is no longer listed, goes to the last group,
  // whose id is empty. Otherwise it would match no group and be missing from the answer, though it
  // has a number.
  const homeOf = ({ workspaceId }: AgentSessionRecord) => (workspaceId && known.has(workspaceId) ? workspaceId : "");
  const groups = [...workspaces, { id: "", name: "未分配工作区" }].map(({ id, name }) => {
    const inIt = all.filter(({ session }) => homeOf(session) === id);
    // Sessions of a Core are shown nowhere else.
    const most = desk.isOnCore ? Infinity : MOST_LISTED;
    // Cutting a group does not renumber it: one may show 1, 4 and 6.
    return { id, name, sessions: inIt.slice(0, most).map(({ listed }) => listed) };
  });
  return { kind: "sessions", groups: groups.filter(({ sessions }) => sessions.length > 0), currentWorkspaceId };
};

export const stopAgent: Command = ({ chatSessions, desk, turns, withdraw }, { chatId }) => {
  // Comes before the look at the binding, so that waiting messages are dropped even in a chat that
  // has no session.
  const { isCalledOff, waiting } = withdraw(chatId);
  const binding = chatSessions.bindingOf(chatId);
  if (!binding) return "当前没有绑定的会话。";
  // `turns.stop` has to stand first: behind a true `isCalledOff` it would be skipped, and a turn
  // already running would go on.
  if (turns.stop(binding, desk) || isCalledOff) {
    return waiting > 0 ? `✅ 已停止 Agent，还没处理的 ${waiting} 条消息也不再处理` : "✅ 已停止 Agent";
  }
  return waiting > 0 ? `✅ 还没处理的 ${waiting} 条消息不再处理` : "没有可确认属于此桥接的运行，或运行已结束。";
};

export const switchSession: Command = async ({ chatSessions, desk, lists, ports }, asking, wanted) => {
  if (!wanted && !desk.isOnCore) return "用法: /switch <序号>（先用 /list 查看）";
  const sessions = (await numberedSessions(desk)).map(({ session }) => session);
  const shown = lists.shownIn(asking.chatId, "sessions");
  // A number is tried first, then the beginning of an id. With five sessions shown, "12" has no
  // place and so is looked for as the start of an id. If several match, a Core gets none and this
  // computer the first.
  const session = pick(desk, sessions, wanted, ({ id }) => ownIdOf(id).startsWith(wanted), shown);
  if (!session) {
    return desk.isOnCore
      ? "未找到唯一会话。使用 /list 查看后输入序号或完整 ID。"
      : "未找到会话。使用 /list 查看可用会话。";
  }

  // A session keeps its own runtime; the setting counts only for one that has none.
  const agentRuntime = normalizeAgentRuntime(session.agentRuntime ?? ports.settings().agentRuntime);
  const place = { sessionId: session.id, workspaceId: session.workspaceId ?? "", agentRuntime };
  // On a Core the session's channel and model are bound unchanged, with no fallback: a missing
  // channel becomes an empty string, a missing model is left out.
  if (desk.isOnCore) {
    const { coreId } = desk;
    const { channelId, modelId } = session;
    chatSessions.bind(asking, {
      ...place,
      ...(coreId && { coreId }),
      channelId: channelId ?? "",
      ...(modelId && { modelId }),
    });
    return `已切换到：${session.title}`;
  }
  const models = createModelChoice(await desk.listChannels());
  const channelId = session.channelId ?? chatSessions.preferredChannel();
  const choice = channelId ? models.pick(channelId, agentRuntime) : undefined;
  // Returns before anything is bound, so the chat stays with its former session.
  if (!choice) {
    const label = agentRuntimeLabel(agentRuntime);
    return `会话「${session.title}」使用 ${label} 内核，但暂无同时启用该内核的可用渠道，请先在 Riziro 渠道设置中启用。`;
  }
  const modelId = models.modelOn(choice, session.modelId ?? chatSessions.preferredModel());
  chatSessions.bind(asking, { ...place, channelId: choice.channel.id, modelId });
  const text = `✅ 已切换到会话: ${session.title} (${prefixOf(session.id)})`;
  // Two different notices: a session that had its own channel is told that this was lost, one that
  // had none gets the general word on the fallback.
  if (session.channelId && choice.fellBack) return `${text}\n${noticeOfLostChannel(agentRuntime)}`;
  return withFallback(text, choice.fellBack, agentRuntime);
};
