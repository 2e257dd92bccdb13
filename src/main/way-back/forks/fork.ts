/** A new session that goes on from one message of another, with working files of its own. The source is only read. */
import { setImmediate as breathe } from "node:timers/promises";
import {
  answeredCallIdsOf,
  callIdsOf,
  isMainReply,
  runOf,
  timeOfCut,
  type SDKMessage,
} from "@riziro/shared/agent-messages";
import type { AgentForkRequest } from "@riziro/shared/messages";
import { stricterChoice } from "@riziro/shared/permissions";
import { usableModels } from "@riziro/shared/providers";
import {
  AGENT_RUNTIME_IDS,
  AGENT_RUNTIMES,
  agentRuntimeLabel,
  normalizeAgentRuntime,
  traitsOf,
} from "@riziro/shared/sessions";
import type { StoredAgentSession } from "../../workplace/sessions";
import type { ForksPorts } from "./ports";
import { movingPaths, passWorkingFiles } from "./working-files";
import { workOf } from "./work";

/**
 * Whoever finds a session locked gets one of these texts: one for a running agent, one for a fork
 * in progress. The same pair serves the source's lock and the new fork's.
 */
const LOCK = { running: "Agent 正在运行，完成后再分叉", meanwhile: "该会话正在创建分叉，请稍候再试" };
/**
 * Copying rewrites the paths in each message on the main process, so the loop in fill lets other
 * events run after every 200 copies. A log of 450 messages pauses twice, after 200 and after 400.
 */
const MESSAGES_PER_BREATH = 200;

export function createForking({ sessions, memories, findChannel, historyRewritten }: ForksPorts) {
  // Accepts a requested model only if the source's channel offers it to the source's runtime. It
  // throws before any session is created, so a refusal leaves nothing to undo.
  function checkedModel({ channelId, agentRuntime }: StoredAgentSession, modelId: string): string {
    const runtime = normalizeAgentRuntime(agentRuntime);
    const purpose = `分叉 ${agentRuntimeLabel(runtime)} Agent 会话`;
    const usable = usableModels(channelId ? findChannel(channelId) : undefined, runtime);
    if (!usable) throw new Error(`${purpose}：渠道不可用`);
    if (usable.some(({ id }) => id === modelId)) return modelId;
    throw new Error(`${purpose}：所选模型不属于当前渠道或已停用: ${modelId}`);
  }

  /** The log comes first: after a crash the model must not know a past that the person cannot see. */
  async function fill(fork: StoredAgentSession, source: StoredAgentSession, kept: SDKMessage[]) {
    const from = sessions.foldersOf(source.id);
    const memory = await memories.recall(source, from, kept);
    const to = sessions.prepareFolders(fork.id);
    const moved = await movingPaths(from.workDir, to.workDir);
    const copies: SDKMessage[] = [];
    // push returns the new length, which serves as the count of messages copied so far.
    for (const message of kept) if (copies.push(moved(message)) % MESSAGES_PER_BREATH === 0) await breathe();
    await sessions.replaceMessages(fork.id, copies);
    // A window may have opened it while it was empty.
    historyRewritten(fork.id);

    // Without a memory the fork's first turn is told the history, as after a rewind.
    sessions.updateSession(fork.id, {
      ...(memory && (await memories.plant(memory, fork, to, moved))),
      forkSourceDir: from.cwd,
      ...(memory &&
        !traitsOf(source.agentRuntime).keepsMemoryWithSession && { forkSourceSdkSessionId: memory.runtimeSessionId }),
    });

    await passWorkingFiles(sessions, source.id, fork.id);
  }

  // Runs while the source is locked. What can be refused from the request or the log is refused
  // before createSession; from then on a failure deletes the fork again.
  async function forkHeld(source: StoredAgentSession, request: AgentForkRequest): Promise<StoredAgentSession> {
    const { upToMessageUuid, explorationSourceLabel } = request;
    const { name, canBranch } = traitsOf(source.agentRuntime);
    // Only a runtime that can branch insists on a message. For the others a missing uuid means
    // that the whole log is kept.
    if (canBranch && !upToMessageUuid) throw new Error(`${name} 分叉需要指定一条已完成的 assistant 消息`);
    if (!canBranch && explorationSourceLabel) {
      const able = AGENT_RUNTIME_IDS.filter((id) => AGENT_RUNTIMES[id].canBranch);
      throw new Error(`探索分支目前仅支持 ${able.map(agentRuntimeLabel).join("、")} Agent 会话`);
    }
    // A requested model counts only where the runtime can branch. Otherwise it is ignored without
    // an error, and the fork keeps the source's model.
    const modelId = canBranch && request.modelId ? checkedModel(source, request.modelId) : source.modelId;
    const log = await sessions.readMessages(source.id);
    const kept = messagesThrough(log, upToMessageUuid);

    const fork = sessions.createSession({
      title: `${source.title} (fork)`,
      workspaceId: source.workspaceId ?? undefined,
      channelId: source.channelId ?? undefined,
      modelId: modelId ?? undefined,
      agentRuntime: normalizeAgentRuntime(source.agentRuntime),
    });
    try {
      // The lists show it already, and nobody may write to it before it has its past.
      return await sessions.withSessionLock(fork.id, LOCK, async () => {
        const link = { explorationParentSessionId: source.id, explorationSourceMessageId: upToMessageUuid };
        const exploration = explorationSourceLabel ? { ...link, explorationSourceLabel } : {};
        // workOf leaves the permission fields out, so a mode of the source's reaches the fork
        // through this choice alone.
        const mode = stricterChoice(source.permissionMode, fork.permissionMode);
        sessions.updateSession(fork.id, { ...workOf(source), ...mode, ...exploration });
        await fill(fork, source, kept);
        // kept is a prefix of the log, so its length is also the index of the first message left
        // behind, if there is one.
        const cutAt = timeOfCut(log, kept.length);
        // The ids come from the kept messages alone, so that data of later turns can be told
        // apart. A message without a uuid or a run adds nothing to its set.
        await sessions.forkSessionData({
          sourceSessionId: source.id,
          newSessionId: fork.id,
          upToMessageUuid,
          cutAt,
          callIds: new Set(kept.flatMap(callIdsOf)),
          messageIds: new Set(kept.flatMap(({ uuid }) => uuid ?? [])),
          runIds: new Set(kept.flatMap((message) => runOf(message) ?? [])),
        });
        console.info(`[Agent 会话] 分叉会话已创建: ${source.title} → ${fork.title} (${kept.length} 条消息)`);
        // Read again, because the record has been patched since createSession returned it.
        return sessions.getSession(fork.id) ?? fork;
      });
    } catch (error) {
      console.error(`[Agent 会话] fork 关键步骤失败，回滚会话记录 (${fork.id}):`, error);
      // A failed deletion is only logged, so that the caller still gets the error that stopped the
      // fork.
      await sessions
        .deleteSession(fork.id)
        .catch((cause: unknown) => console.error("[Agent 会话] fork 回滚失败:", cause));
      throw error;
    }
  }

  return {
    async forkAgentSession(request: AgentForkRequest): Promise<StoredAgentSession> {
      const source = sessions.getSession(request.sessionId);
      if (!source) throw new Error(`源 Agent 会话不存在: ${request.sessionId}`);
      // The lock spans the reading of the log as well as the copying of memory and files, so that
      // all of them belong to the same state of the source.
      return sessions.withSessionLock(source.id, LOCK, () => forkHeld(source, request));
    },
  };
}

/** The messages that a fork at this one begins with; without one, all. */
function messagesThrough(log: readonly SDKMessage[], uuid: string | undefined): SDKMessage[] {
  if (!uuid) return [...log];
  // An unknown uuid gives -1, and log[-1] is undefined, which the check on chosen turns into an
  // error.
  let last = log.findIndex((message) => message.uuid === uuid);
  const chosen = log[last];
  if (!chosen) throw new Error("未在会话历史中找到指定的消息，可能消息已被清理或截断");
  if (chosen.type === "assistant" && chosen.parent_tool_use_id) {
    // The slice starts at 0, so an index found in it is valid in the whole log too.
    last = log.slice(0, last).findLastIndex(isMainReply);
    if (last < 0) throw new Error("选中的是子代理执行过程中的消息，且向前找不到可分叉的主对话消息");
    console.info(`[Agent 会话] fork 目标消息 ${uuid} 属于 sub-agent，自动回溯到主线消息 ${log[last]!.uuid}`);
  }
  // A call goes with its result, and a turn with the word that it has ended.
  const isEnd = (message: SDKMessage) =>
    message.type === "result" || (message.type === "system" && message.subtype === "interruption_record");
  // Finds the first later message that neither ends a turn nor answers a call. With a call at 1,
  // its answer at 2, the result at 3 and a new prompt at 4, choosing 1 gives 4, and messages 0 to
  // 3 are kept. Without such a message the log is kept to its end.
  const end = log.findIndex(
    (message, place) => place > last && !isEnd(message) && answeredCallIdsOf(message).length === 0,
  );
  return log.slice(0, end < 0 ? undefined : end);
}
