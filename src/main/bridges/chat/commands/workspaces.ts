import type { Command } from ".";
import { recentSessionsOf, workspacesByUse } from "./sessions";

export const switchWorkspace: Command = (parts, { chatId }, wanted) => {
  const { bindings, chatSessions, setDefaultWorkspace } = parts;
  const binding = bindings.get(chatId);
  const workspaces = workspacesByUse(parts);
  if (!wanted) {
    if (workspaces.length === 0) return "暂无工作区。";
    const currentId = chatSessions.bindingOf(chatId)?.workspaceId;
    const items = workspaces.map(({ id, name }, place) => ({ index: place + 1, name, isCurrent: id === currentId }));
    return { kind: "workspaces", items };
  }
  const name = wanted.toLowerCase();
  const byPlace = /^\d+$/.test(wanted) ? workspaces[Number(wanted) - 1] : undefined;
  const workspace = byPlace ?? workspaces.find((one) => one.name.toLowerCase() === name || one.slug === name);
  if (!workspace) {
    const all = workspaces.map((one, place) => `${place + 1}. ${one.name}`).join(", ");
    return `未找到工作区 "${wanted}"。可用: ${all}`;
  }
  // The next message begins a session there. The chat stays its owner's.
  if (binding) bindings.put({ ...binding, sessionId: "", workspaceId: workspace.id });
  setDefaultWorkspace(workspace.id);
  return { kind: "workspace-switched", name: workspace.name, recentSessions: recentSessionsOf(parts, workspace.id) };
};
