/*
 * Writes a request that names the session files an agent may search, and sends it to a newly
 * created agent session. The lists of ids are read from the store before that session is created,
 * so it does not appear among them. Drafts are left out, and agent sessions are grouped by whether
 * their workspace has a root path.
 */
import { nameWithOwner } from "@riziro/shared/core-target";
import { notePlace } from "../../../lib/hands";
import { conversationsAtom, createAgentSession, type Store } from "../../../state";
import { coreNameAtom } from "../../../state/core-target/core-target-atoms";
import { agentSessionsAtom, agentWorkspacesAtom, sendWhenReady } from "../../../state/agents";
import { windowBootstrapAtom } from "../../../state/window/window-atoms";
import { listViewAtom } from "../sidebar-atoms";

/** Hands the search to a new agent session, which finds by meaning and not by the words. False when none was opened. */
export async function startAgentAssistedSearch(store: Store, query: string): Promise<boolean> {
  // Taken before the `await`, while the place is still the one the user asked from.
  const place = notePlace();
  const chatIds = store.get(conversationsAtom).map(({ id }) => nameWithOwner(id));
  const sessions = store.get(agentSessionsAtom).filter(({ draft }) => !draft);
  const projects = store.get(agentWorkspacesAtom).flatMap(({ id, rootPath }) => (rootPath ? [{ id, rootPath }] : []));
  const idsOf = (chosen: typeof sessions) => chosen.map(({ id }) => nameWithOwner(id)).join(", ") || "无";
  // Also holds sessions whose workspace has no `rootPath`, since `projects` leaves such workspaces
  // out.
  const outsideProjects = sessions.filter(({ workspaceId }) => !projects.some(({ id }) => id === workspaceId));
  const sessionId = await createAgentSession(store, place);
  if (!sessionId) return false;
  const isElsewhere = store.get(coreNameAtom) !== undefined;
  // The directory of this window counts only while no core name is set; otherwise the default
  // under the home directory is named.
  const dataDir = (isElsewhere ? undefined : store.get(windowBootstrapAtom)?.dataDir) ?? "~/.riziro";
  const message = [
    "请帮我在 Riziro 当前可见的会话历史中搜索与以下描述相关的内容：",
    "",
    `"${query}"`,
    "",
    "搜索范围：",
    `- Chat 会话消息文件：${dataDir}/conversations/ 目录下，仅限这些会话 ID：${chatIds.join(", ") || "无"}`,
    `- Agent 会话消息文件：${dataDir}/agent-sessions/ 目录下，仅限这些会话 ID：${idsOf(outsideProjects)}`,
    ...projects.map(({ id, rootPath }) => {
      const ids = idsOf(sessions.filter(({ workspaceId }) => workspaceId === id));
      return `- 项目中的 Agent 会话消息文件：${rootPath}/.riziro/sessions/<会话 ID>/messages.jsonl，仅限这些会话 ID：${ids}`;
    }),
    "",
    "访问边界：",
    "- 只读取上面列出的会话文件；不要扫描目录中的其他 JSONL 文件。",
    "- 不要读取、摘要或返回隐藏团队工作区、草稿会话或未列出的任何会话。",
    "",
    "要求：",
    "1. 理解用户描述的语义，不要求关键词完全匹配，根据内容相关性判断",
    "2. 找到相关会话后，给出会话标题、相关内容摘要，以及文件路径",
    "3. 按相关性排序，最相关的结果排在最前面",
  ].join("\n");
  sendWhenReady(store, { sessionId, message, shownText: `搜索会话历史：「${query}」` });
  store.set(listViewAtom, "current");
  return true;
}
