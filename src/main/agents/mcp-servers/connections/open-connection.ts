/** One connection to one server: opened, asked for its tools, called, and closed with everything that it started. */
import { setTimeout as wait } from "node:timers/promises";
import type { ProcessScope } from "@riziro/agent-core/processes";
import type { HttpClient } from "@riziro/desktop/network";
import type { McpServerEntry } from "@riziro/shared/messages";
import type { Client } from "@modelcontextprotocol/sdk/client/index.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import type { CompatibilityCallToolResult, Implementation, Tool } from "@modelcontextprotocol/sdk/types.js";
import { isUnanswered, McpFailure } from "./failure";
import { loadMcpLibrary, type McpLibrary } from "./library";
import { createProgramTransport } from "./program-transport";
import { withoutSecrets } from "./secrets";
import { createWebFetch } from "./web-fetch";

const IDENTITY = { name: "riziro-pi-agent-mcp-bridge", version: "0.1.0" };
/** Errors of the protocol lie below it: whoever sends one is there. */
const CONNECTION_CLOSED = -32_000;
const LIST_MS = 60_000;
/** Some draw a picture or bring a program to its machines. The person can stop the turn at any time. */
const CALL_MS = 30 * 60_000;
const PING_MS = 5_000;
/** How often a server elsewhere is looked at while it has a call. */
const LOOK_MS = 10_000;
const FAREWELL_MS = 1_000;
/** Of a list of tools. A server that always names another one would be asked for ever. */
const MOST_PAGES = 50;

export type CallResult = CompatibilityCallToolResult;

export interface ConnectionPorts {
  processes: Pick<ProcessScope, "openScope">;
  /** Of programs, without what their server's own entry adds. */
  programEnvironment(): Promise<Readonly<Record<string, string | undefined>>>;
  /** For a server that the program looks after: where it runs, and what it gets that stands in no file. */
  managedPlace?(entry: McpServerEntry): { cwd: string; env: Readonly<Record<string, string>> } | undefined;
  http: HttpClient;
}

export interface Connection {
  readonly pid: number | undefined;
  readonly serverInfo: Implementation | undefined;
  /** Asked once, and again when the server says that they have changed. */
  listTools(): Promise<Tool[]>;
  callTool(name: string, input: Record<string, unknown>, signal?: AbortSignal): Promise<CallResult>;
  ping(): Promise<void>;
  /** Resolves when nothing of the server is left on this machine. */
  close(): Promise<void>;
}

interface ConnectionOptions {
  cwd: string;
  timeoutMs: number;
  signal?: AbortSignal;
  onClosed?(): void;
}

interface Line {
  transport: Transport;
  pid?(): number | undefined;
  /** What is known of a failure beyond the library's error. */
  failure(): McpFailure | undefined;
  end(): Promise<void>;
}

export async function openConnection(
  entry: McpServerEntry,
  { cwd, timeoutMs, signal, onClosed }: ConnectionOptions,
  ports: ConnectionPorts,
): Promise<Connection> {
  const library = await loadMcpLibrary();
  const line = await openLine(entry, cwd, ports, library);
  const client = new library.Client(IDENTITY, { capabilities: {} });
  const limit = AbortSignal.timeout(timeoutMs);
  const stop = signal ? AbortSignal.any([signal, limit]) : limit;
  try {
    await untilAborted(client.connect(line.transport, { signal: stop, timeout: timeoutMs }), stop);
  } catch (error) {
    const known = line.failure();
    await line.end();
    if (signal?.aborted) throw new Error("MCP连接启动已取消", { cause: error });
    if (known) throw known;
    throw limit.aborted
      ? new McpFailure("handshake-timeout", `服务器在 ${Math.round(timeoutMs / 1000)} 秒内没有完成连接`)
      : error;
  }
  client.onclose = onClosed;
  return connectionOver(client, line, library);
}

function connectionOver(
  client: Client,
  line: Line,
  { ToolsChanged, CallResult, ResultSchema, ToolSchema }: McpLibrary,
): Connection {
  let tools: Promise<Tool[]> | undefined;
  client.setNotificationHandler(ToolsChanged, () => void (tools = undefined));

  async function askForTools(): Promise<Tool[]> {
    const found = new Map<string, Tool>();
    let cursor: string | undefined;
    for (let page = 0; page < MOST_PAGES; page++) {
      // Not through `listTools`, which throws all of them away for one that is not as it should be.
      const request = { method: "tools/list" as const, params: cursor ? { cursor } : {} };
      const { tools, nextCursor } = await client.request(request, ResultSchema, { timeout: LIST_MS });
      for (const one of Array.isArray(tools) ? (tools as unknown[]) : []) {
        const tool = ToolSchema.safeParse(one).data;
        if (tool?.name && !found.has(tool.name)) found.set(tool.name, tool);
      }
      cursor = typeof nextCursor === "string" ? nextCursor : undefined;
      if (!cursor) break;
    }
    return [...found.values()];
  }

  const ping = async () => void (await client.ping({ timeout: PING_MS }));

  return {
    get pid() {
      return line.pid?.();
    },
    serverInfo: client.getServerVersion(),
    listTools() {
      if (!client.getServerCapabilities()?.tools) return Promise.resolve([]);
      const asked = (tools ??= askForTools());
      asked.catch(() => tools === asked && (tools = undefined));
      return asked;
    },
    async callTool(name, input, signal) {
      const gone = new AbortController();
      // The library would wait on for what nobody will answer any more. Of a program it hears when that ends.
      const looks = line.pid ? undefined : setInterval(() => void ping().catch(goneUnlessBusy), LOOK_MS);
      const goneUnlessBusy = (cause: unknown) => {
        const { code } = cause as { code?: unknown };
        const hasAnswered = typeof code === "number" && code < CONNECTION_CLOSED;
        if (!hasAnswered && !isUnanswered(cause)) gone.abort(new Error("Connection closed", { cause }));
      };
      try {
        // Not through `callTool`, which throws away an answer that is not exactly as the server has announced it.
        return await client.request({ method: "tools/call", params: { name, arguments: input } }, CallResult, {
          signal: signal ? AbortSignal.any([signal, gone.signal]) : gone.signal,
          timeout: CALL_MS,
          resetTimeoutOnProgress: true,
          // Without a listener the server is not asked to report any.
          onprogress() {},
        });
      } finally {
        clearInterval(looks);
      }
    },
    ping,
    close: line.end,
  };
}

async function openLine(
  entry: McpServerEntry,
  cwd: string,
  { processes, programEnvironment, managedPlace, http }: ConnectionPorts,
  { deserializeMessage, serializeMessage, StreamableHTTPClientTransport, SSEClientTransport }: McpLibrary,
): Promise<Line> {
  if (entry.type === "stdio") {
    const command = entry.command.trim();
    if (!command) throw new McpFailure("command-missing", "未配置启动命令");
    const managed = managedPlace?.(entry);
    const given = { ...entry.env, ...managed?.env };
    const program = {
      command,
      args: entry.args ?? [],
      env: { ...(await programEnvironment()), ...given },
      cwd: managed?.cwd ?? cwd,
      repeatable: (words: string) => withoutSecrets(words, { ...entry, env: given }),
    };
    const transport = createProgramTransport(program, processes.openScope(), { deserializeMessage, serializeMessage });
    return { transport, pid: () => transport.pid, failure: transport.failure, end: transport.close };
  }
  const { type, headers } = entry as { type: string; headers?: Record<string, string> };
  if (type !== "http" && type !== "sse") throw new McpFailure("unknown", `不支持的传输类型：${type}`);
  const address = entry.url.trim();
  if (!address) throw new McpFailure("unknown", "未配置服务地址");
  const url = URL.parse(address);
  if (!url || !/^https?:$/.test(url.protocol)) throw new McpFailure("unknown", "服务地址格式不合法");
  let networkFailure: unknown;
  const options = {
    fetch: createWebFetch(http, (error) => (networkFailure = error)),
    requestInit: { headers: headers ?? {} },
  };
  const transport =
    type === "http" ? new StreamableHTTPClientTransport(url, options) : new SSEClientTransport(url, options);
  return {
    transport: transport as Transport,
    failure: () =>
      networkFailure instanceof Error
        ? new McpFailure("network", networkFailure.message, { cause: networkFailure })
        : undefined,
    async end() {
      // A server keeps a session until it is told, or for ever.
      if ("terminateSession" in transport) {
        await Promise.race([
          transport.terminateSession().catch(() => {}),
          wait(FAREWELL_MS, undefined, { ref: false }),
        ]);
      }
      await transport.close();
    },
  };
}

/** The library's start of a line does not heed the signal. */
function untilAborted<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason as Error);
    if (signal.aborted) giveUp();
    signal.addEventListener("abort", giveUp);
    void work.then(resolve, reject).finally(() => signal.removeEventListener("abort", giveUp));
  });
}
