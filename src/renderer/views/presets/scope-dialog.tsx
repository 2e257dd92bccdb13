/*
 * Lets the person pick the workspaces in which one global preset is enabled. The report on the
 * preset's references gives the stored scopes, and the picker works on a local choice beside them.
 * Saving compares the two for each workspace in `usedWorkspacesAtom` and sends only the
 * differences, one after another. `onChanged` follows every attempt, `onClose` only one that went
 * through completely.
 */
import type { AgentPreset } from "@riziro/shared/presets";
import { presetReferenceTo } from "@riziro/shared/presets";
import { useAtomValue } from "jotai";
import { useCallback, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { usedWorkspacesAtom } from "../../state/agents";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { StatusNotice } from "../../ui/status-notice";
import { WorkspaceMultiPicker } from "../sharing";

interface ScopeDialogProps {
  isOpen: boolean;
  preset: AgentPreset | undefined;
  onClose(): void;
  onChanged(): void;
}

/** In which workspaces a global preset can be used. */
export function ScopeDialog({ isOpen, preset, ...on }: ScopeDialogProps) {
  return (
    <Dialog
      isOpen={isOpen}
      onClose={on.onClose}
      title={`「${preset?.name ?? ""}」生效的工作区`}
      description="仍被某个工作区的会话使用时，要先到那个工作区改绑，才能取消。"
    >
      {preset && <Scopes key={preset.id} preset={preset} {...on} />}
    </Dialog>
  );
}

/**
 * Mounted with the preset's id as its key, so another preset never inherits a choice made for the
 * one before.
 */
function Scopes({ preset, onClose, onChanged }: Omit<ScopeDialogProps, "isOpen"> & { preset: AgentPreset }) {
  const workspaces = useAtomValue(usedWorkspacesAtom);
  const load = useCallback(
    async () => (await desktopAPI.getPresetReferenceReport(presetReferenceTo(preset))).workspaceScopes,
    [preset],
  );
  const { value, failure, reload } = useHostData("预设的工作区", load);
  // Null means untouched: the picker shows what is stored and saving stays disabled. An empty
  // array is a real choice, namely no workspace at all.
  const [chosen, setChosen] = useState<readonly string[] | null>(null);
  const stored = value?.map(({ workspaceSlug }) => workspaceSlug) ?? [];
  const slugs = chosen ?? stored;

  const save = useAction("更改生效范围失败", async () => {
    const reference = presetReferenceTo(preset);
    try {
      for (const { slug } of workspaces) {
        // With `a` and `b` stored and `b` and `c` chosen, `a` is disabled, `b` skipped and `c`
        // enabled.
        if (slugs.includes(slug) === stored.includes(slug)) continue;
        const { enableGlobalPresetInWorkspace, disableGlobalPresetInWorkspace } = desktopAPI;
        // Awaited in turn, so the first failure ends the loop and leaves the later workspaces as
        // they were.
        await (slugs.includes(slug) ? enableGlobalPresetInWorkspace : disableGlobalPresetInWorkspace)(slug, reference);
      }
    } finally {
      // Needed after a failure too, since some workspaces may have changed before it.
      onChanged();
    }
    toast.success(`已更改「${preset.name}」的生效范围`);
    onClose();
  });
  if (!value) {
    return failure ? (
      <StatusNotice message={failure} onRetry={reload} />
    ) : (
      <StatusNotice isLoading message="加载中..." />
    );
  }
  return (
    <>
      <WorkspaceMultiPicker
        workspaces={workspaces}
        valueKey="slug"
        values={slugs}
        onChange={setChosen}
        disabled={save.isBusy}
      />
      <footer className="mt-4 flex justify-end gap-2">
        <Button disabled={save.isBusy} onClick={onClose}>
          取消
        </Button>
        <Button kind="primary" isBusy={save.isBusy} disabled={chosen === null} onClick={() => save.run()}>
          保存
        </Button>
      </footer>
    </>
  );
}
