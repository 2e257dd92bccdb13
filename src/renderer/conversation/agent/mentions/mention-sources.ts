/*
 * Finds the suggestions for each kind of mention. Opening a source reads or starts loading what
 * its queries share, and returns the function that answers each query; where loading takes time,
 * the promise is kept and awaited by each query. Files and sessions are searched through the
 * desktop API for each query, while goal subcommands, skills and MCP servers are filtered from
 * what was loaded at opening. The results share one shape, so the list can draw them alike and
 * group them by heading.
 */
import { shownSkillDescription } from "@riziro/shared/skills";
import {
  getGoalControls,
  GOAL_SUBCOMMANDS,
  type AgentGoal,
  type GoalControls,
  type GoalSubcommand,
} from "@riziro/shared/goals";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { COMPACT_COMMAND } from "@riziro/shared/waiting-messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { agentWorkspacesAtom, loadSkills } from "../../../state/agents";
import { goalAtomOf } from "../../../state/goals/goals";
import { hasAllWords } from "../../../ui/option";
import type { AskedKind } from "../../composer/chip-rules";
import { buildFileMentionTree, listFileHits, splitMentionEntryBudget, type Suggestion } from "./suggestions";

interface MentionSource {
  /** The name of the list. */
  label: string;
  /**
   * Stands in the list in place of rows when a search finds none.
   */
  emptyText: string;
  /** Called when the list opens. What it returns gets each query, in lower case. */
  open(store: Store, session: AgentSessionRecord): (query: string) => Promise<Suggestion[]>;
}

/**
 * The limit for a file search and for the skills and MCP servers that fit a query.
 */
const mostHits = 50;
const mostBrowsed = 300;

/**
 * The second part decides whether the subcommand is offered for the goal as it stands.
 */
type GoalDeed = [description: string, isPossible: (controls: GoalControls, goal: AgentGoal) => boolean];
/**
 * Typed over the subcommands, so that a new one does not compile until it has a description and a
 * condition here.
 */
const goalDeeds: Readonly<Record<GoalSubcommand, GoalDeed>> = {
  status: ["查看目标、进展和预算", () => true],
  edit: ["编辑目标、契约与预算", ({ canEdit }, { status }) => canEdit && status !== "completed"],
  pause: ["暂停，之后可以恢复", ({ canPause }) => canPause],
  resume: ["从停下的地方继续", ({ canResume }) => canResume],
  stop: ["停止", ({ canStop }) => canStop],
  clear: ["清除并归档", ({ canClear }) => canClear],
};
/**
 * Both a heading and a mark: the list recognises commands by this group and leaves them out where
 * the sign is only a guess.
 */
export const COMMANDS = "命令";
/**
 * The ids include the slash, unlike the slugs of skills that they are listed with. Only a command
 * marked `isWhole` lets Enter through once it is written out.
 */
const commands: readonly Suggestion[] = [
  {
    id: "/goal",
    label: "/goal",
    icon: "goal",
    group: COMMANDS,
    description: "让 Agent 持续推进一个目标，直到完成",
  },
  {
    id: COMPACT_COMMAND,
    label: COMPACT_COMMAND,
    icon: "compact",
    group: COMMANDS,
    description: "把之前的内容压缩成摘要，腾出上下文",
    isWhole: true,
  },
];

export const mentionSources: Record<AskedKind, MentionSource> = {
  goal: {
    label: "Goal 命令",
    emptyText: "无匹配 Goal 命令",
    open: (store, { id }) => {
      // Read once at opening, so the offer does not follow a goal that changes while the list is
      // open. Without a goal there are no names.
      const goal = store.get(goalAtomOf(id));
      const names = goal ? GOAL_SUBCOMMANDS.filter((name) => goalDeeds[name][1](getGoalControls(goal), goal)) : [];
      return async (query) =>
        // Enter sends a word that is written out.
        names
          .filter((name) => name.startsWith(query) && name !== query)
          .map((name) => ({
            id: name,
            label: name,
            description: goalDeeds[name][0],
            icon: "goal",
            group: "Goal 命令",
          }));
    },
  },
  file: {
    label: "引用文件",
    emptyText: "无匹配文件",
    open(store, session) {
      // Started at opening and shared by all queries, so the paths are asked for once and a
      // missing root is reported once.
      const scope = fileScopeOf(store, session);
      return async (query) => {
        const { root, shared, own } = await scope;
        // The person has been told by then, so the answer is just empty.
        if (!root) return [];
        const found = await desktopAPI.searchWorkspaceFiles(root, query, mostHits, shared, own);
        // A typed query keeps the hits in their order in a flat list; an empty one is for browsing
        // and gets a tree.
        const arrange = query ? listFileHits : buildFileMentionTree;
        const groups = [
          arrange(found.sessionEntries, "会话文件"),
          arrange(found.workspaceEntries, "工作区文件"),
        ] as const;
        // Counts top-level rows only, not what lies within folders: 400 and 100 roots share 300
        // rows as 240 and 60. The shares are matched to the groups by position.
        const shares = splitMentionEntryBudget(groups[0].length, groups[1].length, mostBrowsed);
        return groups.flatMap((group, place) => group.slice(0, shares[place]));
      };
    },
  },
  skill: {
    label: "调用 skill",
    emptyText: "无匹配 Skill",
    open(store, { workspaceId }) {
      const skills = loadSkills(store, workspaceId);
      return async (query) => {
        // The blank line between name and slug keeps a word from matching across the end of one
        // and the start of the other.
        const found = (await skills)
          .filter(({ name, slug }) => hasAllWords([name, slug].join("\n\n"), query))
          .slice(0, mostHits)
          .map(({ slug, name, description }) => ({
            id: slug,
            label: name,
            description: shownSkillDescription(description ?? ""),
            icon: "skill" as const,
            group: "调用 skill",
          }));
        // Commands match from their beginning and come first, ahead of the skills.
        return [...commands.filter(({ id }) => id.startsWith(`/${query}`)), ...found];
      };
    },
  },
  mcp: {
    label: "MCP 服务",
    emptyText: "无匹配 MCP 服务",
    open(store, { workspaceId }) {
      const workspace = store.get(agentWorkspacesAtom).find(({ id }) => id === workspaceId);
      // Stays undefined when the workspace is not found, and the queries then find no servers.
      const capabilities = workspace && desktopAPI.getWorkspaceCapabilities(workspace.slug);
      return async (query) =>
        ((await capabilities)?.mcpServers ?? [])
          .filter(({ name, enabled }) => enabled && hasAllWords(name, query))
          .slice(0, mostHits)
          .map(({ name, type }) => ({ id: name, label: name, icon: "mcp", description: type, group: "MCP 服务" }));
    },
  },
  session: {
    label: "引用会话",
    emptyText: "无匹配会话",
    open:
      (_, { id, workspaceId }) =>
      async (query) => {
        // The search runs within one workspace, so a session without one has nothing to refer to.
        if (!workspaceId) return [];
        const hits = await desktopAPI.searchAgentSessionReferences({
          workspaceId,
          excludeSessionId: id,
          query,
          limit: 20,
        });
        return hits.map(({ sessionId, title, snippet }) => ({
          id: sessionId,
          label: title,
          icon: "session",
          description: snippet,
          group: "引用会话",
        }));
      },
  },
};

/** The root is where the agent works, so a path that begins there means the same to it. */
async function fileScopeOf(store: Store, session: AgentSessionRecord) {
  const workspace = store.get(agentWorkspacesAtom).find(({ id }) => id === session.workspaceId);
  // The order counts: the first result becomes the root and the rest are shared. If one call
  // fails, the whole scope rejects, and so does each query that awaits it; the list logs that and
  // shows no hits.
  const [root, ...shared] = workspace
    ? await Promise.all([
        desktopAPI.getAgentSessionPath(workspace.id, session.id),
        desktopAPI.getWorkspaceFilesPath(workspace.slug),
        desktopAPI.getWorkspaceDirectories(workspace.slug),
        desktopAPI.getWorkspaceAttachedFiles(workspace.slug),
      ])
    : [];
  if (!root) {
    toast.warning("暂时无法引用文件", {
      id: "no-files-to-mention",
      description: "当前 Agent 会话没有可用的工作区路径。请在顶部选择工作区，或新建 Agent 会话后重试。",
    });
  }
  // The shared paths are flattened into one list without the root, which is passed separately.
  // What is attached to this session alone goes in `own`.
  return {
    root,
    shared: shared.flat().filter((path) => path !== root),
    own: [...(session.attachedDirectories ?? []), ...(session.attachedFiles ?? [])],
  };
}
