/*
 * Lets the user copy a custom preset from another workspace into the current one. The list of
 * other workspaces is loaded from the host, workspaces without presets are dropped, and one of the
 * rest is the source whose presets are shown. An import tells the parent first and then closes the
 * dialog; a failed one leaves it open, so that another try is possible.
 */
import { useCallback, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { useHostData } from "../../lib/use-host-data";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { Select } from "../../ui/select";
import { StatusNotice } from "../../ui/status-notice";

interface ImportPresetFromWorkspaceDialogProps {
  isOpen: boolean;
  workspaceSlug: string;
  onClose(): void;
  onImported(): void;
}

export function ImportPresetFromWorkspaceDialog(props: ImportPresetFromWorkspaceDialogProps) {
  return (
    <Dialog
      isOpen={props.isOpen}
      onClose={props.onClose}
      title="从其他工作区导入预设"
      description="预设为工作区级配置。选择来源工作区，把它的自定义预设复制到当前工作区（内置预设无需导入）。"
    >
      <OtherPresets {...props} />
    </Dialog>
  );
}

function OtherPresets({ workspaceSlug, onClose, onImported }: ImportPresetFromWorkspaceDialogProps) {
  // Keeps its identity between renders until the workspace changes, so the hook isn't handed a new
  // loader on every render.
  const load = useCallback(() => desktopAPI.getOtherWorkspacePresets(workspaceSlug), [workspaceSlug]);
  const { value: groups, failure, reload } = useHostData("其他工作区的预设", load);
  const [sourceSlug, setSourceSlug] = useState<string | null>(null);
  // Id of the preset being imported, or null. It marks that row as busy and disables the buttons
  // of the others.
  const [importing, setImporting] = useState<string | null>(null);
  const offered = groups?.filter(({ presets }) => presets.length > 0) ?? [];
  // Falls back to the first workspace on offer while nothing has been chosen, and also when the
  // chosen one is no longer in the list. It is undefined only when there is nothing to offer,
  // which disables the select and shows the empty text.
  const source = offered.find((group) => group.workspaceSlug === sourceSlug) ?? offered[0];

  async function take(presetId: string): Promise<void> {
    // Lets one import run at a time.
    if (importing !== null || !source) return;
    setImporting(presetId);
    try {
      // The receiving workspace comes first, the source second.
      const { name } = await desktopAPI.importPresetFromWorkspace(workspaceSlug, source.workspaceSlug, presetId);
      onImported();
      onClose();
      toast.success(`已导入预设：${name}`);
    } catch (error) {
      console.error("[Agent 技能] 导入预设失败:", error);
      toast.error("导入预设失败", { description: failureText(error, "未知错误") });
    } finally {
      // Runs after failure too; otherwise the buttons would stay blocked in the dialog that is
      // still open.
      setImporting(null);
    }
  }
  // Groups that are there win over a failure: the error with its retry replaces the list only when
  // there is nothing to show.
  if (!groups) {
    return failure ? (
      <StatusNotice message={failure} onRetry={reload} />
    ) : (
      <StatusNotice isLoading message="加载中..." />
    );
  }
  return (
    <div className="flex flex-col gap-4">
      <Select
        label="来源工作区"
        placeholder="没有可用的来源工作区"
        disabled={!source}
        options={offered.map((group) => ({
          value: group.workspaceSlug,
          label: `${group.workspaceName}（${group.presets.length} 个预设）`,
        }))}
        value={source?.workspaceSlug ?? null}
        onChange={setSourceSlug}
      />
      {source ? (
        <ul className="divide-y divide-border rounded-md border border-border">
          {source.presets.map(({ id, name, description }) => (
            <li key={id} className="flex items-center gap-3 px-3 py-2.5">
              <div className="min-w-0 flex-1">
                <p className="one-line text-control font-medium">{name}</p>
                <p className="line-clamp-2 text-caption wrap-anywhere text-muted-foreground">{description}</p>
              </div>
              <Button
                aria-label={`导入${name}`}
                disabled={importing !== null && importing !== id}
                isBusy={importing === id}
                onClick={() => void take(id)}
              >
                {importing === id ? "导入中…" : "导入"}
              </Button>
            </li>
          ))}
        </ul>
      ) : (
        <p className="py-4 text-center text-muted-foreground">其他工作区暂时没有可导入的自定义预设</p>
      )}
    </div>
  );
}
