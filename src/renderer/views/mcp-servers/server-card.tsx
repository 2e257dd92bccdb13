import type { McpConnectionStatus, ShownMcpEntry } from "@riziro/shared/messages";
import { Plug, Trash2 } from "lucide-react";
import type { KeyboardEvent, MouseEvent } from "react";
import { Badge } from "../../ui/badge";
import { IconButton } from "../../ui/icon-button";
import { Switch } from "../../ui/switch";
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

const stay = (event: MouseEvent | KeyboardEvent) => event.stopPropagation();
const TRANSPORTS: Partial<Record<string, string>> = { stdio: "本地程序", http: "HTTP", sse: "SSE" };

/** One server. All of it opens the server, except for its switch and button. */
export function McpServerCard({ name, entry, status, awaitsApproval, onOpen, ...props }: McpServerCardProps) {
  const { type, enabled, isBuiltin, lastTestResult } = entry;
  const isLark = isLarkServer(name, entry);
  const address =
    (entry.type === "stdio" ? [entry.command, ...(entry.args ?? [])].join(" ") : entry.url) || "未配置地址";
  const dimmed = enabled ? "" : "opacity-60";

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    onOpen();
  }
  return (
    <div
      role="button"
      tabIndex={0}
      aria-label={name}
      data-mcp-server={name}
      onClick={onOpen}
      onKeyDown={onKeyDown}
      className="group flex min-h-28 cursor-default flex-col rounded-lg border border-border bg-background p-3.5 text-left text-control transition-colors hover:border-outline/60 hover:bg-field-hover"
    >
      <div className="flex items-start gap-2.5">
        <span
          className={`flex size-8 shrink-0 items-center justify-center rounded-md bg-primary-soft text-primary ${dimmed}`}
        >
          <Plug aria-hidden className="size-4" />
        </span>
        <div className={`min-w-0 flex-1 ${dimmed}`}>
          <p className="min-h-5 one-line font-medium">{name}</p>
          <p className="truncate font-mono text-caption text-muted-foreground" title={address}>
            {address}
          </p>
        </div>
        {isLark ? (
          <Badge>专用管理</Badge>
        ) : (
          <span onClick={stay} onKeyDown={stay} className="flex">
            <Switch
              aria-label={`${enabled ? "停用" : "启用"} ${name}`}
              checked={enabled}
              isBusy={props.isToggling}
              onChange={props.onToggle}
            />
          </span>
        )}
      </div>
      {enabled && status?.state === "failed" && (
        <p className="mt-2.5 line-clamp-2 text-caption wrap-anywhere text-danger">{status.message}</p>
      )}
      <div className="mt-auto flex min-h-7 flex-wrap items-center gap-1.5 pt-2.5">
        <Badge>{(type && (TRANSPORTS[type] ?? type)) || "未知"}</Badge>
        {isBuiltin && <Badge>{isLark ? "官方托管" : "内置"}</Badge>}
        {awaitsApproval && <Badge tone="warning">待你确认</Badge>}
        {enabled && status?.state === "connected" ? (
          <Badge tone="success">运行中 · {status.toolCount} 个工具</Badge>
        ) : (
          lastTestResult && (
            <Badge tone={lastTestResult.success ? "success" : "danger"}>
              {lastTestResult.success ? "连接正常" : "连接失败"}
            </Badge>
          )
        )}
        {!isBuiltin && (
          <span
            onClick={stay}
            onKeyDown={stay}
            className="ml-auto flex opacity-0 transition-opacity group-focus-within:opacity-100 group-hover:opacity-100"
          >
            <IconButton
              label={`删除 ${name}`}
              tooltip="删除"
              size="small"
              tone="danger"
              icon={<Trash2 />}
              onClick={props.onRequestDelete}
            />
          </span>
        )}
      </div>
    </div>
  );
}
