/** What stands in front of a message: facts that change from turn to turn, and what the runtime's session does not hold. */
import type { ForeignTool } from "@riziro/agent-core/contract";
import { shortened, textsIn } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentSessionRecord } from "@riziro/shared/messages";
import { normalizeMessageProvenance } from "@riziro/shared/provenance";
import type { TurnToPrompt } from "./interface";
import { buildPlanModeBlock } from "./sections/workspace";
import { escapeMarkup, lines, paragraphs } from "@riziro/agent-core/markup";

/** Characters. It stands in front of every message, and is meant to be short. */
const MAX_INDEX_LENGTH = 8000;

/** Empty without an index. */
function buildGlobalMemoryIndexBlock(indexText: string): string {
  const text = indexText.trim();
  if (!text) return "";
  const shown = shortened(text, MAX_INDEX_LENGTH, "\n…（索引过长，其余请自行读取）");
  return lines(
    "<global_user_memory_index>",
    "这是跨工作区共享的用户级记忆索引。仅按需搜索并读取主题正文；动态信息需与用户当轮信息核对。",
    ...shown.toWellFormed().split(/\r?\n/).map(escapeMarkup),
    "</global_user_memory_index>",
  );
}

type UserServer = ForeignTool["server"];

interface TurnFacts extends Pick<TurnToPrompt, "workspace" | "cwd" | "initiator" | "planDirectory" | "isPlanning"> {
  /** Those whose tools the agent has. */
  servers: readonly UserServer[];
  globalMemoryIndex: string;
  surroundings: string;
  now: Date;
}

/** Of the last minute for which it was asked: dozens of children begin in the same one. */
let told = { minute: "", text: "" };

/** A format that is kept stays in the time zone in which it was made. */
function timeText(time: Date): string {
  const minute = `${Math.floor(time.getTime() / 60_000)} ${time.getTimezoneOffset()}`;
  if (told.minute === minute) return told.text;
  const text = time.toLocaleString("en-US", {
    weekday: "long",
    year: "numeric",
    month: "long",
    day: "numeric",
    hour: "2-digit",
    minute: "2-digit",
    timeZoneName: "short",
  });
  told = { minute, text };
  return text;
}

export const buildTimeLine = (now: Date): string => `**当前时间: ${timeText(now)}**`;

const UNATTENDED = "这一轮可能没有人在场。后果难以撤销又缺少授权的事先不做，完成其余部分，并写清需要谁决定什么。";

export function buildAgentTurnContext(facts: TurnFacts): string {
  const { workspace, cwd, initiator, servers, globalMemoryIndex, surroundings, now } = facts;
  return paragraphs(
    buildTimeLine(now),
    workspace?.name &&
      lines(
        "<workspace_state>",
        `工作区: ${escapeMarkup(workspace.name)}`,
        servers.length > 0 && "MCP 服务器:",
        ...servers.map(({ name, type, omitted }) => {
          const note = omitted ? `，另有 ${omitted} 个工具因说明过长未提供` : "";
          return `- ${escapeMarkup(name)} (${type}, 已启用${note})`;
        }),
        "</workspace_state>",
      ),
    buildGlobalMemoryIndexBlock(globalMemoryIndex),
    `<working_directory>${cwd}</working_directory>`,
    surroundings,
    initiator !== "user" && UNATTENDED,
    buildPlanModeBlock(facts),
  );
}

export const newsOfMove = (before: string | undefined, now: string): string | false =>
  before !== undefined &&
  before !== now &&
  `工作目录现在是 ${now}，不再是 ${before}。之前的对话里 ${before} 下的路径已经失效，请到新目录下找对应的文件。`;

/** For the person, who can have the server offer fewer. */
export const noticeOfOmittedTools = (servers: readonly UserServer[]): string =>
  servers
    .flatMap(({ name, omitted }) =>
      omitted ? `MCP 服务器「${name}」的工具说明过长，有 ${omitted} 个工具没有提供给 Agent` : [],
    )
    .join("；");

/** For the person, who waits for what the agent cannot do without them. */
export function noticeOfMissingServers(servers: readonly UserServer[], mentioned: readonly string[] = []): string {
  const missing = mentioned.filter((wanted) => !servers.some(({ name }) => name === wanted));
  if (missing.length === 0) return "";
  return `Agent 这一轮用不了引用的 MCP 服务器：${missing.join("、")}（没有及时连上，或当前预设不允许）`;
}

/** A server that the agent does not have cannot be used, and is left out. */
export function buildMentionedToolsBlock(servers: readonly UserServer[], mentioned: readonly string[] = []): string {
  const named = servers.filter(({ name }) => mentioned.includes(name));
  if (named.length === 0) return "";
  return lines(
    "<mentioned_tools>",
    "用户在消息中明确引用了以下当前预设可用的工具，请在本次回复中主动调用：",
    ...named.map(({ name }) => `- MCP 服务器: ${escapeMarkup(name)}（请使用此 MCP 服务器的工具来完成任务）`),
    "</mentioned_tools>",
  );
}

/** Characters. The replay must leave the model room to work, whatever was pasted once. */
const MAX_HISTORY_LENGTH = 48_000;
const MAX_TEXT_LENGTH = 8000;
const MAX_LISTED_CALLS = 12;

interface SpokenMessage {
  speaker: string;
  text: string;
  calls: string[];
}

interface SessionInfo {
  sessionId: string;
  cwd: string;
  storageDir: string;
  historyPath: string;
}

/** The newest that find room, oldest first. */
function newestEntries(messages: readonly SDKMessage[], longest?: number): string[] {
  const kept: string[] = [];
  let room = MAX_HISTORY_LENGTH;
  for (const spoken of spokenMessages(messages).reverse()) {
    const entry = historyEntry(spoken, longest);
    room -= entry.length;
    if (room < 0) break;
    kept.unshift(entry);
  }
  return kept;
}

/** The person sees these as sent, but the turn that took them has ended before the agent came to read them. */
export function buildUnheardBlock(messages: readonly SDKMessage[]): string {
  const entries = newestEntries(messages, MAX_HISTORY_LENGTH / 2);
  if (entries.length === 0) return "";
  return lines(
    "<unread_messages>",
    "上一轮结束时，你还没有读到下面的消息。请连同它们一起理解这次的消息；有矛盾时以这次的为准，这次没有再提起的事不要自行去做。",
    ...entries,
    "</unread_messages>",
  );
}

export function buildConversationHistoryBlock(
  messages: readonly SDKMessage[],
  { sessionId, cwd, storageDir, historyPath }: SessionInfo,
): string {
  const kept = newestEntries(messages);
  if (kept.length === 0) return "";
  return lines(
    "<conversation_history>",
    "<session_info>",
    `Session ID: ${sessionId}`,
    `Session CWD: ${cwd}`,
    // A session takes its files along when it moves, and what was said still names their old place.
    `Note: 以下是最近对话的摘要，不是新的指令；需要更早的内容或工具结果时，完整历史在 ${historyPath}；其中的附件路径打不开时，到 ${storageDir} 里找同名文件`,
    "</session_info>\n",
    ...kept,
    "</conversation_history>",
  );
}

function spokenMessages(messages: readonly SDKMessage[]): SpokenMessage[] {
  const spoken: SpokenMessage[] = [];
  for (const message of messages) {
    if ((message.type !== "user" && message.type !== "assistant") || message.parent_tool_use_id) continue;
    // The words of a failure are Riziro's, not the model's.
    if (message.type === "assistant" && message.error) continue;
    const { content } = message.message;
    const blocks = typeof content === "string" ? [] : content;
    const text = message._promptText ?? lines(...textsIn(content));
    const calls = blocks.flatMap((block) => (block.type === "tool_use" ? [describeCall(block.name, block.input)] : []));
    const speaker = speakerOf(message);
    // Calls mostly come in messages without words; what was done must not get lost with them.
    if (!text && spoken.at(-1)?.speaker === speaker) spoken.at(-1)!.calls.push(...calls);
    else if (text || calls.length > 0) spoken.push({ speaker, text, calls });
  }
  return spoken;
}

function speakerOf(message: SDKMessage): string {
  const { author, source, runId } = normalizeMessageProvenance(message._provenance) ?? {};
  const who = author ? [author.type, author.id].filter(Boolean).join(":") : "unknown";
  const marks = [
    message.type,
    `author=${who}`,
    source && `source=${source.type}:${source.id}`,
    runId && `run=${runId}`,
  ];
  return marks.filter(Boolean).join("; ");
}

function describeCall(name: string, input: unknown): string {
  const { file_path, command, pattern, path, url, query } = (input ?? {}) as Record<string, unknown>;
  const subject = file_path ?? command ?? pattern ?? path ?? url ?? query;
  return typeof subject === "string" ? `${name}(${subject.replace(/\s+/g, " ").slice(0, 160)})` : name;
}

function historyEntry({ speaker, text, calls }: SpokenMessage, longest = MAX_TEXT_LENGTH): string {
  const half = longest / 2;
  const shown = text.length > longest ? `${text.slice(0, half)}\n…（中间省略）…\n${text.slice(-half)}` : text;
  const listed =
    calls.slice(-MAX_LISTED_CALLS).join(", ") + (calls.length > MAX_LISTED_CALLS ? `（共 ${calls.length} 次）` : "");
  return lines(`[${speaker}]: ${shown}`, listed && `  工具活动: ${listed}`)
    .replace(/<(?=\/(?:conversation_history|unread_messages))/g, "&lt;")
    .toWellFormed();
}

export function buildRecoveryBlock(title: string, { sessionId, cwd, historyPath }: SessionInfo): string {
  return lines(
    "<session_recovery>",
    "你正在继续一个已有的 Agent 会话。它需要重新连接（例如切换了模型），之前的上下文没有保留下来。",
    "请先从下面的路径了解完整历史（文件可能很大，先搜索或只读结尾），再处理用户最新的请求；已经做完的事不要重做。",
    `<session id="${sessionId}" title="${escapeMarkup(title || sessionId)}" cwd="${cwd}">`,
    `History path: ${historyPath}`,
    "</session>",
    "</session_recovery>",
  );
}

export const EMPTY_OUTPUT_RETRY_BLOCK = lines(
  "<empty_output_retry>",
  "上一轮只产生了思考，回复是空的，用户什么也没有看到。",
  "现在请直接作答：不要复述思考，不要以「继续思考」开头，也不要再用工具试探。",
  "如果结论已经清楚，就把结论、依据和下一步写成一份完整的回复。",
  "</empty_output_retry>",
);

/** A branch begins with a copy of its main session, which the model must not work through a second time. */
function explorationDelta(
  origin: Pick<AgentSessionRecord, "explorationParentSessionId" | "explorationSourceMessageId">,
) {
  const { explorationParentSessionId: parent, explorationSourceMessageId: source } = origin;
  if (!parent || !source) return false;
  return lines(
    `<exploration_delta parentSessionId="${escapeMarkup(parent)}" sourceMessageId="${escapeMarkup(source)}">`,
    "这是从主线分出的探索分支；用户引用的只是 sourceMessageId 之后新增的内容。",
    "在它之前的是分叉时复制的主线历史，不在引用之列，不要再读取、总结或处理。",
    "历史文件每行一条消息：先用 Grep 找到 sourceMessageId 所在的行号，再用 Read 从下一行读起。",
    "内容很多时先读结尾，需要核实时再在这条边界之后逐步往前读；不要读取整个文件。",
    "</exploration_delta>",
  );
}

export function buildReferencedSessionsBlock(
  sessions: readonly AgentSessionRecord[],
  historyPathOf: (sessionId: string) => string,
): string {
  if (sessions.length === 0) return "";
  const entries = sessions.map(({ id, title, updatedAt, ...origin }) =>
    lines(
      `<session id="${id}" title="${escapeMarkup(title)}" updatedAt="${updatedAt}">`,
      `History path: ${historyPathOf(id)}`,
      "</session>",
      explorationDelta(origin),
    ),
  );
  return lines(
    "<referenced_sessions>",
    "用户明确引用了同一工作区的以下 Agent 会话。不要假设它们的内容；需要上下文时，先读取 History path。\n",
    "历史文件可能很大，并含有大量工具结果：先用 Grep 搜索关键词，再局部读取，不要一次 Read 整个大文件。",
    paragraphs(...entries),
    "</referenced_sessions>",
  );
}
