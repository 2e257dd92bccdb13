/*
 * Lists the workspaces or moves a chat to one of them. A move empties the session in the chat's
 * binding and, without a Core, also changes the default for chats that have no session. The recent
 * sessions returned with it are recorded, so a number can follow at once.
 */
import { isCalled, pick, type Command } from "./command";
import { recentSessionsOf, workspacesByUse } from "./sessions";

export const switchWorkspace: Command = async (parts, { chatId }, wanted) => {
  const { bindings, chatSessions, desk, lists, setDefaultWorkspace } = parts;
  const binding = bindings.get(chatId);
  const workspaces = await workspacesByUse(desk);
  if (!wanted) {
    if (workspaces.length === 0) return desk.isOnCore ? "当前 Core 没有工作区。" : "暂无工作区。";
    lists.show(chatId, "workspaces", workspaces);
    const currentId = chatSessions.bindingOf(chatId)?.workspaceId;
    const items = workspaces.map(({ id, name }, place) => ({ index: place + 1, name, isCurrent: id === currentId }));
    return { kind: "workspaces", items };
  }
  const isMeant = ({ name, slug }: { name: string; slug: string }) => isCalled(name, wanted) || isCalled(slug, wanted);
  // The order by use may have changed since the list was shown, so a number counts in the shown
  // one.
  const workspace = pick(desk, workspaces, wanted, isMeant, lists.shownIn(chatId, "workspaces"));
  if (!workspace) {
    if (desk.isOnCore) return "未找到唯一工作区。使用 /workspace 查看列表。";
    // The answer below numbers the workspaces afresh, and the next number typed must count in that
    // order.
    lists.show(chatId, "workspaces", workspaces);
    const all = workspaces.map((one, place) => `${place + 1}. ${one.name}`).join(", ");
    return `未找到工作区 "${wanted}"。可用: ${all}`;
  }
  // The next message begins a session there. The chat stays its owner's.
  if (binding) bindings.put({ ...binding, sessionId: "", workspaceId: workspace.id });
  // Other chats work on this machine.
  if (!desk.coreId) setDefaultWorkspace(workspace.id);
  if (desk.isOnCore) return `已切换工作区：${workspace.name}。下一条消息将在该工作区建立会话。`;
  const recentSessions = await recentSessionsOf(parts, chatId, workspace.id);
  return { kind: "workspace-switched", name: workspace.name, recentSessions };
};
