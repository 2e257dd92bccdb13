import { agentRuntimeLabel } from "@riziro/shared/sessions";
import { prefixOf, type ChatStatus } from "../answers";
import { listFileTree } from "../file-tree";
import type { Command } from ".";

export const showStatus: Command = async ({ ports, chatSessions, models }, { chatId }) => {
  const { sessions, settings, capabilitiesOf } = ports;
  const nothing: ChatStatus = { kind: "status", mcpServers: [], skills: [], workspaceFiles: [], sessionFiles: [] };
  const binding = chatSessions.bindingOf(chatId);
  if (!binding) return nothing;

  const { sessionId, workspaceId } = binding;
  const channelId = binding.channelId || chatSessions.preferredChannel() || settings().agentChannelId || "";
  const session = {
    title: sessions.getSession(sessionId)?.title ?? "未知",
    idPrefix: prefixOf(sessionId),
    ...models.describe(channelId, binding.modelId ?? chatSessions.preferredModel()),
    runtime: agentRuntimeLabel(chatSessions.runtimeOf(binding)),
  };
  const workspace = workspaceId ? sessions.getWorkspace(workspaceId) : undefined;
  if (!workspace) return { ...nothing, session };

  const { mcpServers, skills } = await capabilitiesOf(workspace.slug);
  const switched = ({ name, enabled }: { name: string; enabled?: boolean }) => ({ name, enabled: enabled !== false });
  const isHidden = (name: string) => sessions.isOwnState(sessionId, name);
  // Its project may be away.
  const folders = attempt(() => sessions.foldersOf(sessionId));
  return {
    ...{ ...nothing, session },
    workspace: { name: workspace.name, slug: workspace.slug },
    mcpServers: mcpServers.map(switched),
    skills: skills.map(switched),
    workspaceFiles: folders ? listFileTree(folders.workspaceFilesDir) : [],
    sessionFiles: folders ? listFileTree(folders.workDir, { isHidden }) : [],
  };
};

function attempt<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
