/*
 * Draws one server of a workspace as a card with its address, transport and state, and passes
 * opening, toggling and deleting on to its parent. The state shown is worked out from two sources,
 * the live status of the connection and the stored result of the last test, with the live one
 * first.
 */
import type { McpConnectionStatus, ShownMcpEntry } from "@riziro/shared/messages";
import { Plug, Trash2 } from "lucide-react";
import { Badge } from "../../ui/badge";
import { IconButton } from "../../ui/icon-button";
import { CapabilityCard, CardControl } from "../sharing";
import { isLarkServer } from "./server-list";

interface McpServerCardProps {
  name: string;
  entry: ShownMcpEntry;
  /** Absent as long as no agent has needed it. */
  status: McpConnectionStatus | undefined;
  awaitsApproval: boolean;
  isToggling: boolean;
  onOpen(): void;
  onToggle(enabled: boolean): void;
  onRequestDelete(): void;
}

/**
 * A type without a name here is shown as it is, and an empty one as "未知".
 */
const TRANSPORTS: Partial<Record<string, string>> = { stdio: "本地程序", http: "HTTP", sse: "SSE" };

export function McpServerCard({ name, entry, status, awaitsApproval, onOpen, ...props }: McpServerCardProps) {
  const { type, enabled, isBuiltin, lastTestResult } = entry;
  // Such a card gets no switch. It has no delete button either, because isLarkServer holds only
  // for built-in servers.
  const isLark = isLarkServer(name, entry);
  // A failure counts only while the server is enabled. A disabled one falls back to its last test.
  const hasFailed = enabled && status?.state === "failed";
  // An agent's try is newer than the test: a successful test forgets the failure.
  const isReachable = hasFailed ? false : lastTestResult?.success;
  // For display only: the parts are joined by spaces without quoting, so the text does not show
  // where an argument with a space begins or ends.
  const address = entry.type === "stdio" ? [entry.command, ...(entry.args ?? [])].join(" ") : entry.url;
  return (
    <CapabilityCard
      name={name}
      onOpen={onOpen}
      data-mcp-server={name}
      icon={<Plug />}
      isOn={enabled}
      mark={isLark && <Badge>专用管理</Badge>}
      detail={address || "未配置地址"}
      onToggle={isLark ? undefined : props.onToggle}
      isToggling={props.isToggling}
      footer={
        <>
          <Badge>{(type && (TRANSPORTS[type] ?? type)) || "未知"}</Badge>
          {isBuiltin && <Badge>{isLark ? "官方托管" : "内置"}</Badge>}
          {awaitsApproval && <Badge tone="warning">待你确认</Badge>}
          {enabled && status?.state === "connected" ? (
            <Badge tone="success">运行中 · {status.toolCount} 个工具</Badge>
          ) : (
            isReachable !== undefined && (
              <Badge tone={isReachable ? "success" : "danger"}>{isReachable ? "连接正常" : "连接失败"}</Badge>
            )
          )}
          {!isBuiltin && (
            <CardControl isLast>
              <span className="flex opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100">
                <IconButton
                  label={`删除 ${name}`}
                  tooltip="删除"
                  size="small"
                  tone="danger"
                  icon={<Trash2 />}
                  onClick={props.onRequestDelete}
                />
              </span>
            </CardControl>
          )}
        </>
      }
    >
      {hasFailed && <p className="mt-2.5 line-clamp-2 text-caption wrap-anywhere text-danger">{status.message}</p>}
    </CapabilityCard>
  );
}
