/*
 * Reports what a chat is bound to, as data for a card or, on a Core, as finished lines of text.
 * Off a Core the answer grows with what can be found: without a binding it is empty, without a
 * workspace it holds only the session, and otherwise capabilities and files are added. Unreadable
 * folders leave their part empty instead of failing the whole status.
 */
import { agentRuntimeLabel, type AgentSessionRecord, type AgentRuntime } from "@riziro/shared/sessions";
import type { Desk } from "../../desk";
import { prefixOf, type ChatStatus } from "../answers";
import { listFileTree } from "../file-tree";
import { createModelChoice } from "../model-choice";
import type { Command } from "./command";

export const NO_SESSION_ON_CORE = "当前没有绑定的 Core 会话；使用 /new 或 /switch。";
const MOST_FILES = 15;

export const showStatus: Command = async ({ ports, chatSessions, desk, place }, { chatId }) => {
  const { sessions, settings, capabilitiesOf, runs } = ports;
  const nothing: ChatStatus = { kind: "status", mcpServers: [], skills: [], workspaceFiles: [], sessionFiles: [] };
  const binding = chatSessions.bindingOf(chatId);
  const { session: found, runtime, ...chosen } = await chatSessions.look(binding);
  if (desk.isOnCore) {
    if (!found) return NO_SESSION_ON_CORE;
    // Running means an owner that is not stopping; no owner and one that is stopping both show as
    // idle.
    return statusOnCore(desk, found, { runtime, isRunning: runs.ownerOf(found.id)?.isStopping === false });
  }
  if (!binding) return nothing;

  const { sessionId, workspaceId } = binding;
  // `||` is needed because a binding can hold an empty channel id, which must fall through to the
  // next source as a missing one does.
  const channelId = chosen.channelId || chatSessions.preferredChannel() || settings().agentChannelId || "";
  const models = createModelChoice(await desk.listChannels());
  // The binding can outlast its session, so the title has a substitute and the prefix comes from
  // the bound id.
  const session = {
    title: found?.title ?? "未知",
    idPrefix: prefixOf(sessionId),
    ...models.describe(channelId, chosen.modelId ?? chatSessions.preferredModel()),
    runtime: agentRuntimeLabel(runtime),
  };
  const workspace = workspaceId ? sessions.getWorkspace(workspaceId) : undefined;
  if (!workspace) return { ...nothing, session };

  const { mcpServers, skills } = await capabilitiesOf(workspace.slug);
  // A missing `enabled` counts as switched on; only an explicit false switches off.
  const switched = ({ name, enabled }: { name: string; enabled?: boolean }) => ({ name, enabled: enabled !== false });
  // `listFileTree` asks this only for entries directly in the session's folder, not for deeper
  // ones.
  const isHidden = (name: string) => sessions.isOwnState(sessionId, name);
  // The session's project may be away.
  const icons = place.draw && { dirIcon: "", fileIcon: "" };
  const folders = attempt(() => sessions.foldersOf(sessionId));
  return {
    ...nothing,
    session,
    workspace: { name: workspace.name, slug: workspace.slug },
    mcpServers: mcpServers.map(switched),
    skills: skills.map(switched),
    workspaceFiles: folders ? listFileTree(folders.workspaceFilesDir, icons) : [],
    sessionFiles: folders ? listFileTree(folders.workDir, { ...icons, isHidden }) : [],
  };
};

async function statusOnCore(
  desk: Desk,
  session: AgentSessionRecord,
  { runtime, isRunning }: { runtime: AgentRuntime; isRunning: boolean },
): Promise<string> {
  const { title, workspaceId, channelId, modelId } = session;
  // The async wrapper also turns a synchronous throw of `filesOf` into a rejection, so that the
  // catch gets it. If workspaces or channels fail, the whole status fails.
  const [workspaces, channels, files] = await Promise.all([
    desk.listWorkspaces(),
    desk.listChannels(),
    // The session's project may be away.
    (async () => desk.filesOf(session))().catch(() => []),
  ]);
  const nameById = (all: readonly { id: string; name: string }[], id: string | null | undefined) =>
    all.find((one) => one.id === id)?.name ?? "无";
  // Of 20 files the first 15 are named, in the order in which they came.
  const entries = files.slice(0, MOST_FILES).map(({ name, isDirectory }) => `${isDirectory ? "[目录] " : ""}${name}`);
  return [
    `会话：${title}`,
    `状态：${isRunning ? "运行中" : "空闲"}`,
    `内核：${agentRuntimeLabel(runtime)}`,
    `工作区：${nameById(workspaces, workspaceId)}`,
    `模型：${nameById(channels, channelId)} / ${modelId ?? "无"}`,
    ...(entries.length > 0 ? ["会话文件：", ...entries] : []),
  ].join("\n");
}

/**
 * For synchronous reads only: a promise would be returned as it is, and its rejection not caught
 * here.
 */
function attempt<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
