import { CircleCheck, CircleX, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { Button } from "../../ui/button";
import { Spinner } from "../../ui/spinner";
import { InstallerDownloadButton } from "./installer-download-button";

type CheckStatus = "checking" | "success" | "warning" | "error";

/** What a person can do about a program that is missing or too old. */
type CheckAction =
  | { type: "open"; url: string; label?: string }
  /** `fallbackUrl` is where to get it when no installer is offered for this machine. */
  | { type: "download"; installerId: string; labelPrefix?: string; fallbackUrl: string };

interface EnvironmentCheckCardProps {
  name: string;
  status: CheckStatus;
  version?: string | null;
  requirement: string;
  /** Instead of the usual words for the status. */
  statusText?: string;
  action?: CheckAction;
}

const icons: Record<CheckStatus, ReactNode> = {
  checking: <Spinner />,
  success: <CircleCheck className="text-success" />,
  warning: <TriangleAlert className="text-warning" />,
  error: <CircleX className="text-danger" />,
};

function usualText(status: CheckStatus, version?: string | null): string {
  switch (status) {
    case "checking":
      return "检测中...";
    case "success":
      return version ? `v${version} (已安装)` : "已安装";
    case "warning":
      return version ? `v${version} (建议升级)` : "版本过低";
    case "error":
      return version ? `v${version} (版本过低)` : "未安装";
  }
}

/** One program that agents need, and how to get it when it is not there. */
export function EnvironmentCheckCard({
  name,
  status,
  version,
  requirement,
  statusText,
  action,
}: EnvironmentCheckCardProps) {
  const isMissing = status === "warning" || status === "error";
  return (
    <div className="flex flex-wrap items-start gap-x-3 gap-y-2 px-4 py-3 text-control">
      <span className="mt-0.5 flex shrink-0 text-muted-foreground *:size-4">{icons[status]}</span>
      <div className="min-w-0 flex-1 basis-48">
        <p className="font-medium">{name}</p>
        <p className="wrap-anywhere">{statusText || usualText(status, version)}</p>
        <p className="text-caption text-muted-foreground">{requirement}</p>
      </div>
      {isMissing && action?.type === "open" && (
        <Button onClick={() => void desktopAPI.openExternal(action.url)}>{action.label ?? `下载 ${name}`}</Button>
      )}
      {isMissing && action?.type === "download" && <InstallerDownloadButton toolName={name} {...action} />}
    </div>
  );
}
