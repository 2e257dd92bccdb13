/*
 * Asks in which workspaces a workspace's Skill should take effect and then makes it a global one.
 * The choices are made in the shared dialog, which hands them to promote; the parent hears of
 * success first and is then asked to close.
 */
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useState } from "react";
import { aloud } from "../../lib/aloud";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { usedWorkspacesAtom } from "../../state/agents";
import { PromoteToGlobalDialog } from "../sharing";

interface PromoteSkillDialogProps {
  /** Null closes the dialog. */
  skill: WorkspaceSkill | null;
  workspaceSlug: string;
  onClose(): void;
  onPromoted(): void;
}

export function PromoteSkillDialog({ skill, workspaceSlug, onClose, onPromoted }: PromoteSkillDialogProps) {
  const workspaces = useAtomValue(usedWorkspacesAtom);
  const [shown, setShown] = useState(skill);
  // The Skill's name stays while the dialog leaves.
  if (skill && skill !== shown) setShown(skill);

  async function promote(targets: string[], keepsCopy: boolean): Promise<void> {
    // The dialog can still be on screen after the Skill has become null.
    if (!skill) return;
    const work = desktopAPI.promoteWorkspaceSkillToGlobal(workspaceSlug, skill.slug, targets, keepsCopy);
    // A falsy result ends here, without the success message or closing, so the choices stay open.
    if (!(await aloud("提升为全局 Skill 失败", work))) return;
    toast.success(`已提升为全局 Skill：${skill.name}`);
    onPromoted();
    onClose();
  }
  return (
    <PromoteToGlobalDialog
      isOpen={skill !== null}
      onClose={onClose}
      title={`把「${shown?.name ?? ""}」提升为全局 Skill`}
      description="全局 Skill 只有一份，可以在多个工作区里使用。先选择它在哪些工作区生效。"
      workspaces={workspaces}
      initialWorkspaceSlug={workspaceSlug}
      onConfirm={promote}
    />
  );
}
