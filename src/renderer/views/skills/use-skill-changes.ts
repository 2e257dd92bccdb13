import type { WorkspaceSkill } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { capabilityRevisionAtom } from "../../state";
import { isOwn, keyOf, rivalOf } from "./skill-list";

/** What can be done with the Skills of one workspace. */
export function useSkillChanges(workspaceSlug: string, skills: readonly WorkspaceSkill[]) {
  const tellOthers = useSetAtom(capabilityRevisionAtom);
  const changed = () => tellOthers((count) => count + 1);
  const [busyKey, setBusyKey] = useState<string | null>(null);
  /** Waits for an answer: another Skill of its name is on. */
  const [doubtful, setDoubtful] = useState<{ skill?: WorkspaceSkill; isOpen: boolean }>({ isOpen: false });
  const closeQuestion = () => setDoubtful({ ...doubtful, isOpen: false });

  const switching = useAction("切换 Skill 状态失败", async (skill: WorkspaceSkill, enabled: boolean) => {
    setBusyKey(keyOf(skill));
    try {
      const sourceId = isOwn(skill) ? undefined : skill.sourceSkillId;
      await desktopAPI.toggleWorkspaceSkill(workspaceSlug, skill.slug, enabled, sourceId);
      changed();
    } finally {
      setBusyKey(null);
    }
  });
  const updating = useAction("更新 Skill 失败", async (skill: WorkspaceSkill) => {
    setBusyKey(keyOf(skill));
    try {
      const { name } = await desktopAPI.updateSkillFromSource(workspaceSlug, skill.slug);
      changed();
      toast.success(`已同步更新 Skill：${name}`);
    } finally {
      setBusyKey(null);
    }
  });

  return {
    changed,
    toggle(skill: WorkspaceSkill, enabled: boolean): void {
      if (enabled && rivalOf(skills, skill)) setDoubtful({ skill, isOpen: true });
      else switching.run(skill, enabled);
    },
    update: updating.run,
    isToggling: (skill: WorkspaceSkill) => switching.isBusy && busyKey === keyOf(skill),
    isUpdating: (skill: WorkspaceSkill) => updating.isBusy && busyKey === keyOf(skill),
    question: {
      isOpen: doubtful.isOpen,
      onCancel: closeQuestion,
      onConfirm() {
        closeQuestion();
        if (doubtful.skill) switching.run(doubtful.skill, true);
      },
    },
  };
}
