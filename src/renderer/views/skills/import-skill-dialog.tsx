/*
 * Offers the Skills of other workspaces for import into the current one, grouped by the workspace
 * they come from. The dialog is only a frame; the inner component loads the groups, drops what
 * cannot be imported and keeps track of the choice and the running import. A successful import
 * hands the new Skill to the parent and closes the dialog.
 */
import { shownSkillDescription } from "@riziro/shared/skills";
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { useCallback, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { useHostData } from "../../lib/use-host-data";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Dialog } from "../../ui/dialog";
import { Select } from "../../ui/select";
import { StatusNotice } from "../../ui/status-notice";
import { importable } from "./skill-list";

interface ImportSkillDialogProps {
  isOpen: boolean;
  onClose(): void;
  workspaceSlug: string;
  /**
   * Handed to importable together with the loaded groups, so that Skills already here are not
   * offered again.
   */
  installed: readonly WorkspaceSkill[];
  onImported(skill: WorkspaceSkill): void;
}

export function ImportSkillDialog(props: ImportSkillDialogProps) {
  return (
    <Dialog
      isOpen={props.isOpen}
      onClose={props.onClose}
      title="从其他工作区导入 Skill"
      description="从其他工作区中选择 Skill 导入到当前工作区。已安装的同名 Skill 会自动过滤。"
    >
      <OtherSkills {...props} />
    </Dialog>
  );
}

function OtherSkills({ workspaceSlug, installed, onImported, onClose }: ImportSkillDialogProps) {
  const load = useCallback(() => desktopAPI.getOtherWorkspaceSkills(workspaceSlug), [workspaceSlug]);
  const { value, failure, reload } = useHostData("其他工作区的 Skill", load);
  // Holds only an explicit choice. While it is null, the first group is shown.
  const [chosenSlug, setChosenSlug] = useState<string | null>(null);
  // The slug of the Skill being imported. Its button shows the progress and the other buttons are
  // disabled, so a second import cannot be started from the list meanwhile.
  const [importing, setImporting] = useState<string | null>(null);

  // The parent learns of the Skill before the dialog closes. A failure skips both, so the dialog
  // stays open for another try.
  const importSkill = useAction("导入 Skill 失败", async (sourceSlug: string, skillSlug: string) => {
    setImporting(skillSlug);
    try {
      const skill = await desktopAPI.importSkillFromWorkspace(workspaceSlug, sourceSlug, skillSlug);
      onImported(skill);
      onClose();
      toast.success(`已导入 Skill：${skill.name}`);
    } finally {
      // Runs after a failure as well; otherwise the buttons would stay blocked.
      setImporting(null);
    }
  });

  // A loaded value wins over a failure: the error with its retry appears only while there is
  // nothing to show.
  if (!value) {
    return failure ? (
      <StatusNotice message={failure} onRetry={reload} />
    ) : (
      <StatusNotice isLoading message="加载中..." />
    );
  }
  const groups = importable(value, installed);
  // The choice may no longer be among the groups, for instance once its last Skill has been
  // filtered out. With b chosen and only a and c left, this falls back to a.
  const chosen = groups.find((group) => group.workspaceSlug === chosenSlug) ?? groups[0];
  // Reached only when there are no groups at all, as the first group would otherwise have been
  // taken.
  if (!chosen) {
    return (
      <p className="py-6 text-center text-balance text-muted-foreground">
        没有可导入的 Skill。其他工作区暂无 Skill，或者它们都已经安装到当前工作区了。
      </p>
    );
  }
  return (
    <div className="flex flex-col gap-4">
      <Select
        label="选择来源工作区"
        placeholder="选择来源工作区"
        options={groups.map((group) => ({ value: group.workspaceSlug, label: group.workspaceName }))}
        value={chosen.workspaceSlug}
        onChange={setChosenSlug}
      />
      <p className="flex justify-between gap-2">
        <span className="min-w-0 truncate font-medium">{chosen.workspaceName}</span>
        <span className="shrink-0 text-muted-foreground tabular-nums">{chosen.skills.length} 个</span>
      </p>
      <ul className="grid gap-3 sm:grid-cols-2">
        {chosen.skills.map(({ slug, name, version, description }) => (
          <li key={slug} className="flex flex-col gap-1.5 rounded-md border border-border p-3">
            <p className="flex min-h-5 items-center gap-1.5">
              <span className="min-w-0 one-line font-medium">{name}</span>
              {version && <Badge>v{version}</Badge>}
            </p>
            <p className="truncate font-mono text-caption text-muted-foreground">{slug}</p>
            <p className="line-clamp-3 wrap-anywhere text-muted-foreground">
              {shownSkillDescription(description ?? "") || "暂无描述"}
            </p>
            <div className="mt-auto grid pt-1.5">
              <Button
                aria-label={`导入 ${name}`}
                disabled={importing !== null && importing !== slug}
                isBusy={importing === slug}
                onClick={() => importSkill.run(chosen.workspaceSlug, slug)}
              >
                {importing === slug ? "导入中..." : "导入"}
              </Button>
            </div>
          </li>
        ))}
      </ul>
    </div>
  );
}
