/** With these an agent sees what its servers are doing, and starts one anew that hangs. */
import { defineAgentTool, jsonOutcome, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import type { McpConnections } from "../connections";
import type { ListedServer } from "../settings";

interface ConnectionToolsContext {
  workspaceSlug: string;
  /** Those that the preset allows, usable or not. */
  servers: readonly ListedServer[];
  connections: Pick<McpConnections, "snapshots" | "restart">;
}

/**
 * The reason goes back as an outcome marked as an error, not as a throw, so the agent can read why
 * its call was turned down.
 */
const refusal = (text: string) => ({ ...textOutcome(text), isError: true });
const asTime = (time: number | undefined) => (time === undefined ? undefined : new Date(time).toISOString());

export function createConnectionTools({ workspaceSlug, servers, connections }: ConnectionToolsContext): AgentTool[] {
  // Sorts a copy, since the caller's array is readonly. The order is by code units, so `Zed` comes
  // before `api`.
  const sorted = [...servers].sort((one, other) => (one.name < other.name ? -1 : 1));
  // Disabled and unusable servers are among these too, so a restart accepts the same names that
  // the list shows.
  const names = sorted.map(({ name }) => name);

  // Reads the snapshots at each call, so the answer is as fresh as they are. The workspace has to
  // match as well, because a server of the same name may be live in another one.
  function describe({ name, entry: { type, enabled }, isUsable }: ListedServer) {
    const live = connections.snapshots().find((one) => one.serverName === name && one.workspaceSlug === workspaceSlug);
    // Without a snapshot this is false: there is no known connection that could still hold old
    // settings.
    const isStale = live?.externalStateStale === true;
    const isConnected = live?.state === "connected";
    // The first match wins, and the settings come before the connection: a disabled server whose
    // connection has failed is told as disabled, not as failed.
    const note = !enabled
      ? "已在设置中禁用；启用后下一轮消息生效"
      : !isUsable
        ? "来自项目的配置，还没有得到用户允许；请用户在「Agent 技能 → MCP 服务器」里查看并确认"
        : live?.state === "failed"
          ? `连接失败：${live.message}`
          : isConnected
            ? undefined
            : "当前没有常驻连接，首次调用其工具时会自动建立";
    // Spreading `false` adds nothing, so the live fields are absent unless the state is
    // `connected`.
    return {
      name,
      type,
      enabled,
      connected: isConnected,
      ...(isConnected && {
        toolCount: live.toolCount,
        pid: live.pid,
        connectedAt: asTime(live.connectedAt),
        lastUsedAt: asTime(live.lastUsedAt),
      }),
      externalStateStale: isStale,
      needsRestart: isStale,
      note,
    };
  }

  return [
    defineAgentTool({
      server: "mcp",
      name: "list_mcp_servers",
      knownAs: "list_mcp_servers",
      effect: "reads",
      description:
        "列出当前工作区的用户 MCP 服务器及其常驻连接的状态。needsRestart=true 表示服务器的配置已经变化，而常驻进程仍在使用旧配置。某个服务器的工具持续报连接错误，或工具清单过时的时候，先在这里查看，再决定是否重启。",
      input: () => z.object({}),
      async run() {
        const described = sorted.map(describe);
        const hints = [
          ...(described.length === 0 ? ["当前工作区没有配置用户 MCP 服务器。"] : []),
          ...(described.some(({ needsRestart }) => needsRestart)
            ? [
                "存在 needsRestart=true 的服务：用 restart_mcp_server 重启它，重启后本会话的工具清单要到下一轮消息才更新。",
              ]
            : []),
        ];
        return jsonOutcome({ workspaceSlug, servers: described, hints });
      },
    }),
    defineAgentTool({
      server: "mcp",
      name: "restart_mcp_server",
      leaves: "nothing",
      knownAs: "restart_mcp_server",
      description:
        "关闭并重建一个 MCP 服务器的常驻连接，只影响当前工作区。新的连接和工具清单从下一轮消息开始生效，所以不要立刻重试同一个工具。",
      // The default lets a call without `server` reach the check in `run`, which answers with a
      // refusal that names the missing argument.
      input: () =>
        z.object({
          server: z.string().default("").describe("MCP 服务器名，与 list_mcp_servers 返回的 name 一致。"),
        }),
      async run({ server }) {
        const name = server.trim();
        if (!name) return refusal("缺少 server 参数：需要传入 list_mcp_servers 返回的服务器名。");
        if (names.length === 0) return refusal("当前工作区没有配置任何用户 MCP 服务器，无需重启。");
        if (!names.includes(name)) return refusal(`未找到 MCP 服务器「${name}」。可用：${names.join("、")}`);
        // A `server` field in what `restart` returns would replace the one above it, but the
        // fields after the spread stand.
        return jsonOutcome({
          server: name,
          ...connections.restart(name, workspaceSlug),
          scope: workspaceSlug,
          nextTurnRequired: true,
          note: "连接已关闭，下一次使用该服务的工具时会自动重建；本会话已加载的工具清单要到下一轮消息才更新。",
        });
      },
    }),
  ];
}
