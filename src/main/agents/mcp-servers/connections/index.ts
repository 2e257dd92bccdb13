/**
 * The connections to the servers of all workspaces. The runs of a workspace share them, on all runtimes, so a server
 * is one process however many agents use it. None is closed under a run: that waits for the workspace's last one.
 */
import { createHash } from "node:crypto";
import { statSync } from "node:fs";
import { startLimitMs } from "@riziro/shared/mcp-servers";
import type { McpConnectionStatus, McpServerEntry } from "@riziro/shared/messages";
import { describeMcpFailure, isUnanswered, lossOf, McpFailure } from "./failure";
import { openConnection, type CallResult, type Connection, type ConnectionPorts } from "./open-connection";

/** A server as the runs of one workspace use it. */
export interface ServerInUse {
  name: string;
  workspaceSlug: string;
  /** Where its program runs. */
  cwd: string;
  entry: McpServerEntry;
  /** Asked before each start: an agent may have changed what the start obeys since the turn began. */
  mayStart?(): boolean;
}

interface Slot extends ServerInUse {
  key: string;
  stopper: AbortController;
  connecting: Promise<Connection>;
  connection?: Connection;
  toolCount: number;
  connectedAt: number;
  lastUsedAt: number;
  /** Under way. A server that does one thing at a time answers no ping meanwhile. */
  calls: number;
  /** Why it is closed after the last run. */
  retired?: string;
}

const HEALTH_MS = 120_000;
const REAP_MS = 60_000;
const MOST_IDLE_MS = 10 * 60_000;
/** Long enough for most that are installed by their first start; the others have a timeout of their own. */
const CONNECT_MS = 30_000;
const RECONNECTS = 2;

export type McpConnections = ReturnType<typeof createMcpConnections>;

export const connectTimeoutOf = (entry: McpServerEntry): number => {
  const timeout = entry.type === "stdio" ? entry.timeout : undefined;
  return timeout === undefined ? CONNECT_MS : startLimitMs(timeout);
};

const changedSince = (paths: readonly string[] = [], since: number) =>
  paths.some((path) => (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) > since);

export function createMcpConnections(ports: ConnectionPorts) {
  const slots = new Map<string, Slot>();
  const failures = new Map<string, ServerInUse & { message: string }>();
  const activeRuns = new Map<string, number>();
  let isDisposed = false;

  function keyOf({ name, workspaceSlug, cwd, entry }: ServerInUse): string {
    const { enabled: _, isBuiltin: __, lastTestResult: ___, ...way } = entry;
    return createHash("sha256")
      .update(JSON.stringify([name, workspaceSlug, cwd, way, givenTo(entry)]))
      .digest("hex");
  }
  /** A server that runs with older credentials is another one. */
  function givenTo(entry: McpServerEntry): unknown {
    try {
      return ports.managedPlace?.(entry);
    } catch {
      // The server's start says why there are no credentials.
      return undefined;
    }
  }

  const assertOpen = () => {
    if (isDisposed) throw new Error("PiMcpClientManager 已关闭");
  };
  const slotsOf = (workspaceSlug: string) => [...slots.values()].filter((slot) => slot.workspaceSlug === workspaceSlug);

  async function closeSlot(slot: Slot, reason: string): Promise<void> {
    if (slots.get(slot.key) === slot) slots.delete(slot.key);
    slot.stopper.abort();
    const connection = await slot.connecting.catch(() => undefined);
    if (!connection) return;
    try {
      await connection.close();
    } catch {
      const pid = connection.pid ?? "-";
      console.warn(`[Pi MCP] 关闭 MCP 连接出错（忽略）: ${slot.name} pid=${pid} (${reason})（详情已隐藏）`);
    }
  }

  function retire(slot: Slot, reason: string): void {
    if (activeRuns.has(slot.workspaceSlug)) slot.retired ??= reason;
    else void closeSlot(slot, reason);
  }

  function open(server: ServerInUse): Slot {
    const key = keyOf(server);
    const stopper = new AbortController();
    const connecting = openConnection(
      server.entry,
      {
        cwd: server.cwd,
        timeoutMs: connectTimeoutOf(server.entry),
        signal: stopper.signal,
        onClosed: () => slots.get(key) === slot && slots.delete(key),
      },
      ports,
    );
    const slot: Slot = {
      ...server,
      key,
      stopper,
      connecting,
      toolCount: 0,
      connectedAt: 0,
      lastUsedAt: performance.now(),
      calls: 0,
    };
    slots.set(key, slot);
    connecting.then(
      (connection) => {
        Object.assign(slot, { connection, connectedAt: Date.now(), lastUsedAt: performance.now() });
        failures.delete(key);
      },
      (error: unknown) => {
        if (slots.get(key) === slot) slots.delete(key);
        if (!stopper.signal.aborted)
          failures.set(key, { ...server, message: describeMcpFailure(error, server.entry).message });
      },
    );
    return slot;
  }

  function forgetFailures(serverName: string, workspaceSlug?: string): void {
    for (const [key, { name, workspaceSlug: slug }] of failures)
      if (name === serverName && (!workspaceSlug || slug === workspaceSlug)) failures.delete(key);
  }

  async function connectionTo(server: ServerInUse): Promise<{ slot: Slot; connection: Connection }> {
    assertOpen();
    const running = slots.get(keyOf(server));
    if (!running && server.mayStart?.() === false)
      throw new McpFailure("unknown", "项目里决定这个服务器运行什么的文件变了，要等用户重新查看并允许");
    const slot = running ?? open(server);
    const connection = await slot.connecting;
    slot.lastUsedAt = performance.now();
    return { slot, connection };
  }

  async function listTools(server: ServerInUse) {
    const { slot, connection } = await connectionTo(server);
    const tools = await connection.listTools();
    if (slot.toolCount !== tools.length) console.info(`[Pi MCP] ${server.name} 提供 ${tools.length} 个工具`);
    slot.toolCount = tools.length;
    return tools;
  }

  /** A call that may have arrived is not sent again, unless the tool only reads. */
  async function callTool(
    server: ServerInUse,
    tool: { name: string; isReadOnly: boolean },
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallResult> {
    for (let attempt = 1; ; attempt++) {
      if (signal.aborted) throw new Error("MCP调用已取消");
      const { slot, connection } = await connectionTo(server);
      slot.calls++;
      try {
        return await connection.callTool(tool.name, input, signal);
      } catch (error) {
        if (signal.aborted) throw new Error("MCP调用已取消", { cause: error });
        if (isUnanswered(error)) {
          const advice = "这次调用可能已经执行，再次调用之前请先确认它的结果";
          throw new McpFailure("unknown", `服务器没有及时回答。${advice}`, { cause: error });
        }
        const loss = lossOf(error);
        if (!loss) throw error;
        void closeSlot(slot, "调用失败重连");
        if (loss === "uncertain" && !tool.isReadOnly) {
          throw new McpFailure("network", "MCP调用失败；结果未知，不会自动重放", { cause: error });
        }
        if (attempt > RECONNECTS) throw error;
        console.warn(`[Pi MCP] MCP 调用失败，尝试重连 (${attempt}/${RECONNECTS}): ${server.name}/${tool.name}`);
      } finally {
        slot.calls--;
        slot.lastUsedAt = performance.now();
      }
    }
  }

  async function checkHealth(slot: Slot): Promise<void> {
    if (slot.calls > 0) return;
    try {
      await slot.connection?.ping();
    } catch {
      const pid = slot.connection?.pid ?? "-";
      console.warn(`[Pi MCP] 健康检查 ping 失败，移除连接: ${slot.name} pid=${pid}（详情已隐藏）`);
      await closeSlot(slot, "ping 失败");
    }
  }

  function reapIdle(maxIdleMs: number): void {
    const idle = [...slots.values()].filter(
      ({ connection, lastUsedAt, workspaceSlug }) =>
        connection && performance.now() - lastUsedAt > maxIdleMs && !activeRuns.has(workspaceSlug),
    );
    if (idle.length === 0) return;
    console.info(`[Pi MCP] 回收 ${idle.length} 个空闲超过 ${Math.round(maxIdleMs / 1000)}s 的 MCP 连接`);
    for (const slot of idle) retire(slot, "空闲回收");
  }

  const timers = [
    setInterval(() => reapIdle(MOST_IDLE_MS), REAP_MS),
    setInterval(() => slots.forEach((slot) => slot.connection && void checkHealth(slot)), HEALTH_MS),
  ];
  for (const timer of timers) timer.unref();

  return {
    callTool,
    /** A test has reached the server since. */
    forgetFailures,

    /**
     * The tools of a server, when it answers within the time that a turn has for it. It goes on connecting after that,
     * for the next turn; and one that has just failed is not waited for again.
     */
    async toolsWithin(server: ServerInUse, limitMs: number) {
      // Mostly none has failed, and then no key has to be made.
      const hasFailed = failures.size > 0 && failures.has(keyOf(server));
      const patience = hasFailed ? Math.min(limitMs, 1_000) : limitMs;
      const timeUp = Promise.withResolvers<never>();
      const giveUp = () =>
        timeUp.reject(new McpFailure("handshake-timeout", `服务器在 ${Math.round(patience / 1000)} 秒内没有列出工具`));
      const timer = setTimeout(giveUp, patience);
      try {
        return await Promise.race([listTools(server), timeUp.promise]);
      } finally {
        clearTimeout(timer);
      }
    },

    /** Until what it returns is called, no connection of the workspace is closed for any change of settings. */
    beginRun(workspaceSlug: string): () => void {
      assertOpen();
      activeRuns.set(workspaceSlug, (activeRuns.get(workspaceSlug) ?? 0) + 1);
      let isActive = true;
      return () => {
        if (!isActive) return;
        isActive = false;
        const others = activeRuns.get(workspaceSlug)! - 1;
        if (others > 0) return void activeRuns.set(workspaceSlug, others);
        activeRuns.delete(workspaceSlug);
        for (const slot of slotsOf(workspaceSlug)) if (slot.retired) void closeSlot(slot, slot.retired);
      };
    },

    /** Only these servers are still wanted, as they are described now. */
    reconcile(workspaceSlug: string, servers: readonly ServerInUse[]): void {
      const wanted = new Set(servers.map(keyOf));
      for (const slot of slotsOf(workspaceSlug)) if (!wanted.has(slot.key)) retire(slot, "server 已禁用或删除");
      for (const [key, failed] of failures) {
        if (failed.workspaceSlug === workspaceSlug && !wanted.has(key)) failures.delete(key);
      }
      const stale = slotsOf(workspaceSlug).filter(
        ({ connection, connectedAt, entry }) => connection && changedSince(entry.externalStatePaths, connectedAt),
      );
      if (stale.length === 0) return;
      console.info(`[Pi MCP] 外部配置已变更，重建连接: ${stale.map(({ name }) => name).join("、")}`);
      for (const slot of stale) retire(slot, "外部配置已变更");
    },

    /** Resolves when nothing of it runs in the workspace's folder any more. */
    async closeWorkspace(workspaceSlug: string): Promise<void> {
      await Promise.all(slotsOf(workspaceSlug).map((slot) => closeSlot(slot, "工作区已删除")));
    },

    /** The next use connects anew. */
    restart(serverName: string, workspaceSlug?: string): { ok: true; message: string } {
      const isActive = workspaceSlug ? activeRuns.has(workspaceSlug) : activeRuns.size > 0;
      const affected = [...slots.values()].filter(
        ({ name, workspaceSlug: slug }) => name === serverName && (!workspaceSlug || slug === workspaceSlug),
      );
      for (const slot of affected) retire(slot, "手动重启");
      forgetFailures(serverName, workspaceSlug);
      const status = isActive ? "已请求重启（活跃运行结束后生效）" : "已重启";
      const message = `${status} ${affected.length} 个连接${workspaceSlug ? `（仅工作区 ${workspaceSlug}）` : ""}`;
      console.info(`[Pi MCP] 重启 MCP server ${serverName}：${message}`);
      return { ok: true, message };
    },

    snapshots(): McpConnectionStatus[] {
      const failed = [...failures.entries()].filter(([key]) => !slots.has(key)).map(([, failure]) => failure);
      return [
        ...[...slots.values()].map(
          ({ name, workspaceSlug, connection, connectedAt, lastUsedAt, toolCount, entry }) => ({
            serverName: name,
            workspaceSlug,
            state: connection ? ("connected" as const) : ("connecting" as const),
            toolCount,
            ...(connection && { connectedAt, lastUsedAt: Date.now() - (performance.now() - lastUsedAt) }),
            ...(connection?.pid !== undefined && { pid: connection.pid }),
            ...(connection && changedSince(entry.externalStatePaths, connectedAt) && { externalStateStale: true }),
          }),
        ),
        ...failed.map(({ name, workspaceSlug, message }) => ({
          serverName: name,
          workspaceSlug,
          message,
          state: "failed" as const,
          toolCount: 0,
        })),
      ];
    },

    async dispose(): Promise<void> {
      isDisposed = true;
      for (const timer of timers) clearInterval(timer);
      activeRuns.clear();
      await Promise.all([...slots.values()].map((slot) => closeSlot(slot, "app quit")));
    },
  };
}
