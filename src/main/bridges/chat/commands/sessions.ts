import { checkedTitle } from "@riziro/shared/conversations";
import { agentRuntimeLabel, normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "../../../sessions";
import { prefixOf, type ListedSession } from "../answers";
import { noticeOfFallback } from "../model-choice";
import type { Command, CommandParts } from ".";

const MOST_LISTED = 5;
const withFallback = (text: string, fellBack: boolean, runtime: unknown) =>
  fellBack ? `${text}\n${noticeOfFallback(normalizeAgentRuntime(runtime))}` : text;

/** Each with its place in the whole list, however few are shown. */
function numberedSessions({ ports }: Pick<CommandParts, "ports">, activeId: string | undefined) {
  return ports.sessions
    .listSessions(true)
    .filter(({ draft }) => !draft)
    .map((session, place) => ({ session, listed: listed(session, place + 1, activeId) }));
}
const listed = ({ id, title }: StoredAgentSession, index: number, activeId: string | undefined): ListedSession => ({
  ...{ id, index, title },
  active: id === activeId,
});

export const recentSessionsOf = (parts: CommandParts, workspaceId: string): ListedSession[] =>
  numberedSessions(parts, undefined)
    .filter(({ session }) => session.workspaceId === workspaceId)
    .slice(0, MOST_LISTED)
    .map(({ listed }) => listed);

/** The workspace that was last worked in comes first. */
export const workspacesByUse = ({ ports }: CommandParts) =>
  ports.sessions.listWorkspaces().toSorted((one, other) => other.updatedAt - one.updatedAt);

export const beginSession: Command = async ({ chatSessions, namesSessions }, asking, title) => {
  // Without a name it is called after what it turns out to be about.
  const usual = namesSessions ? "新会话" : undefined;
  const { session, fellBack } = await chatSessions.create(asking, title ? checkedTitle(title) : usual);
  const text = `✅ 已创建 Agent 会话: ${session.title} (${prefixOf(session.id)})`;
  return withFallback(text, fellBack, session.agentRuntime);
};

export const listSessions: Command = (parts, { chatId }) => {
  const { sessionId, workspaceId: currentWorkspaceId } = parts.chatSessions.bindingOf(chatId) ?? {};
  const all = numberedSessions(parts, sessionId);
  if (all.length === 0) return "暂无会话。发送消息将自动创建，或使用 /new 创建。";
  const workspaces = workspacesByUse(parts);
  const known = new Set(workspaces.map(({ id }) => id));
  const homeOf = ({ workspaceId }: StoredAgentSession) => (workspaceId && known.has(workspaceId) ? workspaceId : "");
  const groups = [...workspaces, { id: "", name: "未分配工作区" }].map(({ id, name }) => {
    const inIt = all.filter(({ session }) => homeOf(session) === id);
    return { id, name, sessions: inIt.slice(0, MOST_LISTED).map(({ listed }) => listed) };
  });
  return { kind: "sessions", groups: groups.filter(({ sessions }) => sessions.length > 0), currentWorkspaceId };
};

export const stopAgent: Command = ({ chatSessions, turns, withdraw }, { chatId }) => {
  const waiting = withdraw(chatId);
  const binding = chatSessions.bindingOf(chatId);
  if (!binding) return "当前没有绑定的会话。";
  turns.stop(binding.sessionId);
  return waiting > 0 ? `✅ 已停止 Agent，还没处理的 ${waiting} 条消息也不再处理` : "✅ 已停止 Agent";
};

export const switchSession: Command = (parts, asking, wanted) => {
  if (!wanted) return "用法: /switch <序号>（先用 /list 查看）";
  const { chatSessions, models, ports } = parts;
  const sessions = numberedSessions(parts, undefined).map(({ session }) => session);
  const byPlace = /^\d+$/.test(wanted) ? sessions[Number(wanted) - 1] : undefined;
  const session = byPlace ?? sessions.find(({ id }) => id.startsWith(wanted));
  if (!session) return "未找到会话。使用 /list 查看可用会话。";

  const agentRuntime = normalizeAgentRuntime(session.agentRuntime ?? ports.settings().agentRuntime);
  const channelId = session.channelId ?? chatSessions.preferredChannel();
  const choice = channelId ? models.pick(channelId, agentRuntime) : undefined;
  if (!choice) {
    const label = agentRuntimeLabel(agentRuntime);
    return `会话「${session.title}」使用 ${label} 内核，但暂无同时启用该内核的可用渠道，请先在 Riziro 渠道设置中启用。`;
  }
  chatSessions.bind(asking, {
    sessionId: session.id,
    workspaceId: session.workspaceId ?? "",
    channelId: choice.channel.id,
    modelId: models.modelOn(choice, session.modelId ?? chatSessions.preferredModel()),
    agentRuntime,
  });
  return withFallback(`✅ 已切换到会话: ${session.title} (${prefixOf(session.id)})`, choice.fellBack, agentRuntime);
};
