/*
 * Shows the host's snapshot of the runtime, one line each for Node.js, Bun and Git. The snapshot
 * is read through useHostData, and the same reload serves the button and the closing of the repair
 * dialog. ToolLine draws a single tool from its entry in the status.
 */
import type { RuntimeToolStatus } from "@riziro/shared/messages";
import { RefreshCw, Wrench } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { EnvironmentCheckDialog } from "../../controls/environment/environment-check-dialog";
import { Button } from "../../ui/button";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

/**
 * The first of each pair is the key under which the status holds the tool. Because of as const it
 * keeps its literal type, so status[name] is checked when compiling.
 */
const tools = [
  ["node", "Node.js"],
  ["bun", "Bun"],
  ["git", "Git"],
] as const;

/** What agents' commands run with, as the host has found it. */
export function RuntimeSummaryCard() {
  const { value: status, failure, isLoading, reload } = useHostData("运行时", desktopAPI.getRuntimeStatus);
  const [isRepairing, setIsRepairing] = useState(false);
  // Runs on each closing of the dialog, whatever was done in it, since a repair may have changed
  // what the snapshot says.
  function endRepair() {
    setIsRepairing(false);
    reload();
  }
  // A failure takes precedence over a status, so the tools are not listed while one is shown. The
  // text for a missing status waits until loading has ended, so it does not flash up during the
  // first read.
  return (
    <SettingGroup
      title="运行环境"
      description="查看本地 Agent 所需的运行时状态；检测失败可重试。"
      actions={
        <Button size="small" icon={<Wrench />} onClick={() => setIsRepairing(true)}>
          检测与修复
        </Button>
      }
    >
      <SettingRow label="运行时摘要" description="主进程已检测的本地快照；可用不代表模型渠道已配置。">
        <Button icon={<RefreshCw />} isBusy={isLoading} onClick={reload}>
          {isLoading ? "读取中…" : "重新读取"}
        </Button>
      </SettingRow>
      <div aria-busy={isLoading} className="px-4 py-3 text-control">
        {failure ? (
          <p role="alert" className="wrap-anywhere text-danger">
            读取运行时失败：{failure}。请重新读取。
          </p>
        ) : status ? (
          <dl className="grid grid-cols-[5rem_1fr] gap-x-3 gap-y-2">
            {tools.map(([name, label]) => (
              <ToolLine key={name} label={label} tool={status[name]} />
            ))}
          </dl>
        ) : (
          !isLoading && <p className="text-muted-foreground">主进程尚未提供运行时状态。</p>
        )}
      </div>
      <EnvironmentCheckDialog isOpen={isRepairing} onClose={endRepair} />
    </SettingGroup>
  );
}

/**
 * The result is a pair of dt and dd without a wrapper, because both must be direct cells of the
 * two-column grid around them.
 */
function ToolLine({ label, tool: { available, version, path, error } }: { label: string; tool: RuntimeToolStatus }) {
  // An available tool with version 1.2.0 reads "可用 · 1.2.0", an unavailable one gives its error
  // instead. Without a detail the separator goes too.
  const detail = available ? version : error;
  return (
    <>
      <dt className="text-muted-foreground">{label}</dt>
      <dd className="min-w-0 select-text">
        <span className={available ? "" : "text-danger"}>
          {available ? "可用" : "不可用"}
          {detail && ` · ${detail}`}
        </span>
        {path && <span className="block font-mono text-caption break-all text-muted-foreground">{path}</span>}
      </dd>
    </>
  );
}
