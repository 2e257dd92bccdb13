/** All that a model reads in a turn beside the person's own words. */
import { homedir } from "node:os";
import { relative, sep } from "node:path";
import { isMainReply, promptTextOf, sentTextOf, withoutRefused, type SDKMessage } from "@riziro/shared/agent-messages";
import { knownToolName, type AgentTool } from "@riziro/agent-core/contract";
import { isToolDisabled } from "@riziro/shared/presets";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { toolsOfTurn } from "../tool-servers";
import type { Attempt, PromptPorts, Prompts, TurnPrompts, TurnToPrompt } from "./interface";
import { createInstructionActivator } from "./instruction-activator";
import { paragraphs } from "@riziro/agent-core/markup";
import { scanProjectCandidates } from "./project-candidates";
import { renderRootInstructions, renderWorkspaceProfile, resolveProjectInstructions } from "./project-instructions";
import { isSmallTalk, mayBeLight } from "./prompt-mode";
import { buildLightBasePrompt } from "./sections/identity";
import { assembleAgentSystemPrompt } from "./system-prompt";
import { buildPlanModeBlock } from "./sections/workspace";
import {
  buildAgentTurnContext,
  buildTimeLine,
  buildConversationHistoryBlock,
  buildMentionedToolsBlock,
  buildRecoveryBlock,
  buildReferencedSessionsBlock,
  buildUnheardBlock,
  EMPTY_OUTPUT_RETRY_BLOCK,
  newsOfMove,
  noticeOfMissingServers,
  noticeOfOmittedTools,
} from "./turn-blocks";

export type * from "./interface";

/** Most lines of a log are calls and their results, so this many hold only a few exchanges of words. */
const REPLAYED_LINES = 400;

export function createPrompts(ports: PromptPorts): Prompts {
  const toldOmissions = new Map<string, string>();
  /** Of each session the news that were given out last, and the message with which they went. */
  const lastNews = new Map<string, { news: string; messageUuid: string }>();

  function historyPathOf(sessionId: string): string {
    const path = ports.logPathOf(sessionId);
    return path.startsWith(homedir() + sep) ? `~/${relative(homedir(), path).replaceAll(sep, "/")}` : path;
  }

  /** A log that cannot be read does not keep a turn from starting. */
  async function earlierMessages({ session, messageUuid }: TurnToPrompt) {
    const messages = await ports.recentMessages(session.id, REPLAYED_LINES).catch((error: unknown) => {
      console.warn("[Agent 编排] 读取历史消息失败:", error);
      return [];
    });
    return messages.filter(({ uuid }) => uuid !== messageUuid);
  }

  /** What the runtime lacks of the log: talk of the past, and words that its agent has never read. */
  async function missedMessages(
    turn: TurnToPrompt,
    memory: Attempt["memory"],
  ): Promise<{ past: SDKMessage[]; unheard: SDKMessage[]; news?: string | undefined }> {
    const { session, modelId, messageUuid } = turn;
    const last = lastNews.get(session.id);
    const newsAmong = (missed: ReadonlySet<string | undefined>) =>
      last && missed.has(last.messageUuid) ? last.news : undefined;
    if (memory !== "kept") {
      const all = await earlierMessages(turn);
      const news = newsAmong(new Set(all.map(({ uuid }) => uuid)));
      return { past: withoutRefused(all, modelId), unheard: [], news };
    }
    const untoldSoFar = await ports.missedMessages(session.id).catch((error: unknown): SDKMessage[] => {
      console.warn("[Agent 编排] 无法核对内核的会话记录:", error);
      return [];
    });
    const missed = new Set(untoldSoFar.map(({ uuid }) => uuid));
    missed.delete(messageUuid);
    if (missed.size === 0) return { past: [], unheard: [] };
    const untold = withoutRefused(await earlierMessages(turn), modelId).filter(({ uuid }) => missed.has(uuid));
    const past = untold.slice(0, untold.findLastIndex(isMainReply) + 1);
    const unheard = untold.slice(past.length).filter((message) => promptTextOf(message) !== undefined);
    // Whoever sends the same again has not said it twice.
    const isRepeated = (message: SDKMessage) => `\n${turn.message}\n`.includes(`\n${sentTextOf(message)}\n`);
    return { past, unheard: unheard.filter((message) => !isRepeated(message)), news: newsAmong(missed) };
  }

  /** Of use only to an agent that can look further. */
  async function globalMemoryIndex({ disabledToolGroups }: TurnToPrompt["policy"]): Promise<string> {
    return disabledToolGroups.includes("memory") ? "" : ((await ports.indexOfGlobalMemory?.()) ?? "");
  }

  /** What a message refers to may have been deleted or moved since: then the person is told that the agent lacks it. */
  function referencedSessions({ session }: TurnToPrompt, ids: readonly string[] = []) {
    const sessions: AgentSessionRecord[] = [];
    const missing: string[] = [];
    for (const id of new Set(ids)) {
      if (!id || id === session.id) continue;
      const found = ports.findSession(id);
      const isElsewhere = session.workspaceId && found?.workspaceId !== session.workspaceId;
      if (!found) missing.push("已删除的会话");
      else if (isElsewhere) missing.push(`「${found.title}」（在其他工作区）`);
      else sessions.push(found);
    }
    return {
      block: buildReferencedSessionsBlock(sessions, historyPathOf),
      notice: missing.length > 0 && `Agent 没有读到引用的会话：${missing.join("、")}`,
    };
  }

  async function isLight(turn: TurnToPrompt): Promise<boolean> {
    if (!mayBeLight(turn) || turn.session.pendingRewindNotice) return false;
    return !(await earlierMessages(turn)).some((message) => promptTextOf(message) !== undefined);
  }

  function lightTurn({ policy, message, cwd, runtime }: TurnToPrompt): Omit<TurnPrompts, "tools"> {
    return {
      instructions: createInstructionActivator({ root: cwd, runtime }, []),
      promptsFor: () => ({ systemPrompt: buildLightBasePrompt(policy.preset.name) }),
      promptOf: ({ followsEmptyOutput }) =>
        Promise.resolve(paragraphs(followsEmptyOutput && EMPTY_OUTPUT_RETRY_BLOCK, message)),
      async joiningPromptOf(text, { mentionedSkills, mentionedMcpServers, mentionedSessionIds } = {}) {
        const mentioned = [mentionedSkills, mentionedMcpServers, mentionedSessionIds];
        if (isSmallTalk(text) && !mentioned.some((names) => names?.length)) return { text };
        throw new Error("当前简短对话即将结束；请在回复结束后发送任务，以加载完整的任务上下文。");
      },
    };
  }

  /** A session hears once of the same. */
  function newsOfOmittedTools(sessionId: string, servers: Parameters<typeof noticeOfOmittedTools>[0]): string {
    const notice = noticeOfOmittedTools(servers);
    const isNew = notice !== toldOmissions.get(sessionId);
    if (notice) toldOmissions.set(sessionId, notice);
    return isNew ? notice : "";
  }

  async function standardTurn(turn: TurnToPrompt, tools: readonly AgentTool[]): Promise<Omit<TurnPrompts, "tools">> {
    const { session, policy, cwd, storageDir, message, workspace, runtime } = turn;
    const project = { root: cwd, runtime: turn.runtime };
    const toolsOfServers = tools.map(knownToolName);
    const [projectCandidates, ofRoot, profile, skills] = await Promise.all([
      scanProjectCandidates(turn.additionalDirectories),
      resolveProjectInstructions(project),
      renderWorkspaceProfile(workspace?.storage),
      ports.skills?.forTurn({
        sessionId: session.id,
        workspaceSlug: workspace?.slug,
        runtime,
        policy,
        toolNames: toolsOfServers,
      }),
    ]);
    const routed = message.trim() === "/compact" ? undefined : await skills?.route(message, turn.mentionedSkills);
    const servers = [
      ...new Map(tools.flatMap(({ foreign }) => foreign ?? []).map(({ server }) => [server.name, server])),
    ].map(([, server]) => server);
    const info = { sessionId: session.id, cwd, storageDir, historyPath: historyPathOf(session.id) };
    const references = referencedSessions(turn, turn.mentionedSessionIds);
    const surroundings = () => turn.describeSurroundings?.() ?? "";
    let toolNames: readonly string[] = [];
    let news: string | undefined;
    const assemble = (message: string) =>
      assembleAgentSystemPrompt({
        ...turn,
        message,
        guidance: ports.guidanceOf(runtime),
        toolNames,
        projectCandidates,
        skillCatalog: skills?.catalog ?? "",
        projectInstructions: paragraphs(profile, renderRootInstructions(ofRoot)),
        platform: process.platform,
      });

    return {
      instructions: createInstructionActivator(project, ofRoot.sources),
      skills: skills?.plugin,
      notice:
        paragraphs(
          routed?.notice,
          noticeOfMissingServers(servers, turn.mentionedMcpServers),
          newsOfOmittedTools(session.id, servers),
          references.notice,
        ) || undefined,
      promptsFor(offered) {
        toolNames = offered.filter((name) => !isToolDisabled(policy, name));
        return assemble(message);
      },
      async promptOf({ memory, followsEmptyOutput }) {
        if (message.trim() === "/compact") return "/compact";
        const missed = await missedMessages(turn, memory);
        news ??= paragraphs(missed.news, newsOfMove(session.lastCwd, cwd), turn.takeNews?.());
        lastNews.set(session.id, { news, messageUuid: turn.messageUuid });
        return paragraphs(
          followsEmptyOutput && EMPTY_OUTPUT_RETRY_BLOCK,
          memory === "lost" && buildRecoveryBlock(session.title, info),
          buildConversationHistoryBlock(missed.past, info),
          buildAgentTurnContext({
            ...turn,
            servers,
            globalMemoryIndex: await globalMemoryIndex(policy),
            surroundings: surroundings(),
            now: new Date(),
          }),
          news,
          buildMentionedToolsBlock(servers, turn.mentionedMcpServers),
          references.block,
          await routed?.promptFor(memory === "kept"),
          buildUnheardBlock(missed.unheard),
          message,
        );
      },
      async joiningPromptOf(queued, { mentionedSkills, mentionedMcpServers, mentionedSessionIds } = {}) {
        const asked = await skills?.route(queued, mentionedSkills);
        const references = referencedSessions(turn, mentionedSessionIds);
        const named = paragraphs(buildMentionedToolsBlock(servers, mentionedMcpServers), references.block);
        const prompt = await asked?.promptFor(true);
        const missing = noticeOfMissingServers(servers, mentionedMcpServers);
        return {
          text: paragraphs(
            assemble(queued).taskPrompt,
            buildTimeLine(new Date()),
            surroundings(),
            buildPlanModeBlock(turn),
            named,
            prompt,
            queued,
          ),
          notice: paragraphs(asked?.notice, missing, references.notice) || undefined,
        };
      },
    };
  }

  return {
    async forTurn(turn) {
      if (await isLight(turn)) return { tools: [], ...lightTurn(turn) };
      const tools = await toolsOfTurn(turn.toolServers ?? [], { ...turn, sessionId: turn.session.id });
      return { tools, ...(await standardTurn(turn, tools)) };
    },
  };
}
