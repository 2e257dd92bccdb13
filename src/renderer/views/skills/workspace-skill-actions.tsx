/*
 * Offers the switch and the update for the open Skill, then either promoting and deleting for an
 * own one, or copying for a global one. Switching and updating go through `changes`, which may ask
 * first. Deleting and copying run here and report a change only after the host has succeeded,
 * while promoting is left to the parent.
 */
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { Copy, Globe, RefreshCw, Trash2 } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { leaveEditsAtom } from "../../state";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { Switch } from "../../ui/switch";
import { isOwn } from "./skill-list";
import type { useSkillChanges } from "./use-skill-changes";

interface WorkspaceSkillActionsProps {
  skill: WorkspaceSkill;
  workspaceSlug: string;
  /**
   * Has to be the object that the parent uses. A second `useSkillChanges` would park its questions
   * in a state of its own, and this component does not draw them.
   */
  changes: ReturnType<typeof useSkillChanges>;
  /**
   * Offered only for an own Skill that is on.
   */
  onPromote(): void;
  /** The copy is there, and it can be edited. */
  onCopied(workspaceSkillId: string): void;
}

/** What can be done with an open Skill in its workspace. */
export function WorkspaceSkillActions({
  skill,
  workspaceSlug,
  changes,
  onPromote,
  onCopied,
}: WorkspaceSkillActionsProps) {
  const { name, slug, enabled, hasUpdate } = skill;
  // The copy button hands `copy.run` to this setter rather than calling it: a finished copy takes
  // the place of the Skill that is open.
  const leave = useSetAtom(leaveEditsAtom);
  const [isAsked, setIsAsked] = useState(false);

  const remove = useAction("删除 Skill 失败", async () => {
    try {
      // Goes by the slug alone, without a source id; the button for it is drawn for own Skills
      // only.
      await desktopAPI.deleteWorkspaceSkill(workspaceSlug, slug);
      toast.success(`已删除 Skill：${name}`);
      changes.changed();
    } finally {
      // Closes the question after a failure too, while the error passes on to `useAction`. Until
      // the host answers, the question stays open and looks busy.
      setIsAsked(false);
    }
  });
  const copy = useAction("复制到工作区失败", async () => {
    // The `!` rests on the button being drawn only when `isOwn` is false. Such an entry is known
    // by its `sourceSkillId`, as in `keyOf`.
    const { workspaceSkillId } = await desktopAPI.globalSkill.copyToWorkspace(skill.sourceSkillId!, workspaceSlug);
    toast.success(`已在当前工作区创建「${name}」的副本`);
    changes.changed();
    // The list may not hold the copy yet. The parent therefore puts the new key before the old
    // ones instead of replacing them.
    onCopied(workspaceSkillId);
  });
  return (
    <>
      <label className="mr-1 flex items-center gap-2 text-control">
        {enabled ? "已启用" : "已禁用"}
        <Switch
          aria-label={`启用 ${name}`}
          checked={enabled}
          isBusy={changes.isToggling(skill)}
          onChange={(next) => changes.toggle(skill, next)}
        />
      </label>
      {hasUpdate && (
        <Button
          icon={<RefreshCw />}
          title="点击同步来源最新版本"
          isBusy={changes.isUpdating(skill)}
          onClick={() => changes.update(skill)}
        >
          {changes.isUpdating(skill) ? "更新中" : "有更新"}
        </Button>
      )}
      {isOwn(skill) ? (
        <>
          {enabled && (
            <Button icon={<Globe />} onClick={onPromote}>
              提升为全局
            </Button>
          )}
          <Button icon={<Trash2 />} tone="danger" onClick={() => setIsAsked(true)}>
            删除
          </Button>
        </>
      ) : (
        <Button
          icon={<Copy />}
          title="副本只属于这个工作区，可以自由修改，并代替全局的那一份"
          isBusy={copy.isBusy}
          onClick={() => leave(copy.run)}
        >
          复制到工作区修改
        </Button>
      )}
      <Confirmation
        isOpen={isAsked}
        title={`删除 Skill「${name}」？`}
        description="它的说明、脚本和其他文件会一起删除，无法恢复。"
        confirmLabel="删除"
        tone="danger"
        isBusy={remove.isBusy}
        onConfirm={() => remove.run()}
        onCancel={() => setIsAsked(false)}
      />
    </>
  );
}
