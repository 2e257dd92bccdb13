import { readFile } from "node:fs/promises";
import type { HookCallback, Options } from "@anthropic-ai/claude-agent-sdk/core";
import { fullToolName, type AgentQueryRequest, type AgentTool, type ToolInput } from "@riziro/agent-core/contract";
import { PLAN_TOOLS } from "@riziro/agent-core/plan-tools";
import { withBreaksOf } from "@riziro/agent-core/texts";
import { writtenPath } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { WITHOUT_SERVER_KEYS } from "@riziro/shared/permissions";
import { describeProvider } from "@riziro/shared/providers";
import type { ClaudeLibrary } from "./library";
import { createToolServer } from "./tool-server";

/** By name: left to itself the library lacks Grep and Glob, and offers schedules and work trees. */
const LIBRARY_TOOLS = [
  "Read",
  "Write",
  "Edit",
  "Glob",
  "Grep",
  "WebFetch",
  "WebSearch",
  "AskUserQuestion",
  "Agent",
  "TaskCreate",
  "TaskUpdate",
  "TaskGet",
  "TaskList",
];

/**
 * The library's own plan tools switch a mode of the library's, which could then contradict the host's. Ours stand in
 * for them, and go by the same names everywhere outside the library.
 */
const planTools: AgentTool[] = PLAN_TOOLS.map(({ answer, ...tool }) => ({
  ...tool,
  server: "plan",
  knownAs: tool.name,
  run: async () => ({ content: [{ type: "text", text: answer }] }),
}));

export const hostToolName = (name: string, { tools }: Pick<AgentQueryRequest, "tools">): string =>
  [...planTools, ...tools].find((tool) => fullToolName(tool) === name || (tool.knownAs && tool.name === name))
    ?.knownAs ?? name;

/** By the host's names. What another server's "file_path" means is for that server to say. */
const PATH_FIELDS: Record<string, string> = { Read: "file_path", Edit: "file_path", Grep: "path", Glob: "path" };

/**
 * The library resolves the path of its own Read and Edit before it asks, but a search's only afterwards, and ours never.
 * What runs must be what was judged.
 */
export function withPlainPath(hostName: string, input: ToolInput, cwd: string): ToolInput {
  const field = PATH_FIELDS[hostName];
  const path = field && input[field];
  return typeof path === "string" ? { ...input, [field!]: writtenPath(cwd, path.trim()) } : input;
}

/** A search passes over the keys of a project's servers, and so nobody has to be asked about it. */
export const withoutServerKeys = (name: string, input: ToolInput): ToolInput =>
  name === "Grep" ? { ...input, glob: [input.glob, WITHOUT_SERVER_KEYS].filter(Boolean).join(" ") } : input;

/** The library writes a whole file as the model has said it. */
export async function withFileBreaks(name: string, input: ToolInput): Promise<ToolInput> {
  const { file_path: path, content } = input;
  if (name !== "Write" || typeof path !== "string" || typeof content !== "string") return input;
  const before = await readFile(path).catch(() => Buffer.of());
  return { ...input, content: withBreaksOf(before, content) };
}

/** The library leaves the search to the provider. Of the others none knows how, but a gateway may lead to one that does. */
const searchesItself = ({ credentials: { provider } }: AgentQueryRequest) =>
  describeProvider(provider)?.isClaude !== undefined;

const NOT_SEARCHED =
  "没有搜索：当前模型服务不支持网页搜索，也没有返回任何搜索结果。不要把凭记忆写出的内容当作搜索结果，也不要编造来源；需要时改用其他工具，或如实告诉用户。";

/**
 * A service that does not know the search has its model answer from memory, and the library passes that on as what was
 * found. Whoever has searched gives a list, which may be empty, or says what went wrong.
 */
export const refuseInventedSearch: HookCallback = async (event) => {
  if (event.hook_event_name !== "PostToolUse" || !isRecord(event.tool_response)) return {};
  const { results } = event.tool_response;
  const isFromSearch = (part: unknown) => typeof part !== "string" || part.startsWith("Web search error");
  if (!Array.isArray(results) || results.some(isFromSearch)) return {};
  const updatedToolOutput = { ...event.tool_response, results: [NOT_SEARCHED] };
  return { hookSpecificOutput: { hookEventName: "PostToolUse", updatedToolOutput } };
};

export function toolOptions(library: ClaudeLibrary, request: AgentQueryRequest, stopped: AbortSignal) {
  const isOffered = (name: string) => !request.disallowedTools.includes(hostToolName(name, request));
  const own = [...planTools, ...request.tools].filter((tool) => isOffered(fullToolName(tool)));
  const servers = [...new Set(own.map((tool) => tool.server))].map((name) => {
    const tools = own.filter((tool) => tool.server === name);
    return [name, createToolServer(library, name, tools, stopped)] as const;
  });
  const isFromLibrary = (name: string) =>
    !own.some((tool) => tool.knownAs === name && tool.name === name) &&
    (name !== "WebSearch" || searchesItself(request));
  const options = {
    tools: [...LIBRARY_TOOLS.filter(isFromLibrary), ...(request.skills?.slugs.length ? ["Skill"] : [])].filter(
      isOffered,
    ),
    mcpServers: Object.fromEntries(servers),
    strictMcpConfig: true,
    toolAliases: Object.fromEntries(own.filter((tool) => tool.knownAs).map((tool) => [tool.name, fullToolName(tool)])),
  } satisfies Options;
  return { options, names: [...options.tools, ...own.map((tool) => hostToolName(fullToolName(tool), request))] };
}
