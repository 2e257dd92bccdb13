/*
 * Switches and updates the Skills of a workspace, and asks first where that could clash or lose
 * edits. `toggle` and `update` either run at once or park the Skill in `doubtful`, and confirming
 * runs what was parked. The caller has to draw `question`, or a parked deed never goes through.
 */
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { capabilityRevisionAtom } from "../../state";
import { useTeamNote } from "../sharing";
import { isOwn, keyOf, rivalOf } from "./skill-list";

/** What can be done with the Skills of one workspace. */
export function useSkillChanges(workspaceSlug: string, skills: readonly WorkspaceSkill[]) {
  const tellOthers = useSetAtom(capabilityRevisionAtom);
  const noteForTeam = useTeamNote(workspaceSlug);
  // Counts from the current value, so two changes that end together both raise it.
  const changed = () => tellOthers((count) => count + 1);
  /** Waits for an answer. */
  const [doubtful, setDoubtful] = useState<{ skill?: WorkspaceSkill; deed: keyof typeof questions; isOpen: boolean }>({
    deed: "enable",
    isOpen: false,
  });
  // Leaves `skill` and `deed` as they are, so the texts do not change to another question's while
  // this one goes away.
  const closeQuestion = () => setDoubtful({ ...doubtful, isOpen: false });

  const switching = useAction(
    "切换 Skill 状态失败",
    async (skill: WorkspaceSkill, enabled: boolean) => {
      // An own Skill may have the same slug as a global one, so the global one is named by its
      // source too.
      const sourceId = isOwn(skill) ? undefined : skill.sourceSkillId;
      await desktopAPI.toggleWorkspaceSkill(workspaceSlug, skill.slug, enabled, sourceId);
      changed();
      // Which global ones are off here stays on this computer.
      if (isOwn(skill)) noteForTeam(skill.name, enabled);
    },
    keyOf,
  );
  const updating = useAction(
    "更新 Skill 失败",
    async (skill: WorkspaceSkill) => {
      // `skill` is still the state before the update, so the name is taken from the answer.
      const { name } = await desktopAPI.updateSkillFromSource(workspaceSlug, skill.slug);
      changed();
      toast.success(`已同步更新 Skill：${name}`);
    },
    keyOf,
  );

  return {
    changed,
    toggle(skill: WorkspaceSkill, enabled: boolean): void {
      // Only switching on can ask. With "report" on as a global Skill, an unrelated own "report"
      // is parked here first.
      if (enabled && rivalOf(skills, skill)) setDoubtful({ skill, deed: "enable", isOpen: true });
      else switching.run(skill, enabled);
    },
    update(skill: WorkspaceSkill): void {
      if (skill.losesChanges) setDoubtful({ skill, deed: "update", isOpen: true });
      else updating.run(skill);
    },
    isToggling: (skill: WorkspaceSkill) => switching.isBusyWith(keyOf(skill)),
    isUpdating: (skill: WorkspaceSkill) => updating.isBusyWith(keyOf(skill)),
    question: {
      ...questions[doubtful.deed],
      isOpen: doubtful.isOpen,
      onCancel: closeQuestion,
      onConfirm() {
        // Changes the state for the next render only; `doubtful` below still holds the parked
        // Skill.
        closeQuestion();
        if (!doubtful.skill) return;
        // Runs the action itself: `update` or `toggle` would find the same doubt and ask again.
        if (doubtful.deed === "update") updating.run(doubtful.skill);
        else switching.run(doubtful.skill, true);
      },
    },
  };
}

/**
 * The type of `deed` comes from these keys. A new entry needs its own branch in `onConfirm`, which
 * takes whatever is not "update" for switching on.
 */
const questions = {
  enable: {
    title: "仍要继续启用？",
    description:
      "当前工作区同时存在该 Skill 的工作区副本与全局/元 Skill，同时启用可能导致能力重复或行为冲突，不推荐这样使用。是否仍要继续启用？",
    confirmLabel: "继续启用",
  },
  update: {
    title: "更新会覆盖这里的修改",
    description: "这个 Skill 导入后在当前工作区改过。更新会用来源的最新版本替换它的文件，无法恢复。",
    confirmLabel: "覆盖并更新",
    tone: "danger",
  },
} as const;
