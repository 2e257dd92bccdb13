/*
 * Holds the dialogs that create, edit and delete a planning group. Each wraps one host call in
 * `useAction`, which also tells the dialog when it is busy, and closes only after that call has
 * succeeded. Neither touches a list of groups here; they just call `onClose`.
 */
import type { PlanningGroup, PlanningScope } from "@riziro/shared/messages";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { Confirmation } from "../../../ui/confirmation";
import { FormDialog } from "../../../ui/form-dialog";
import { TextField } from "../../../ui/text-field";
import { GroupColours } from "./group-colours";

interface GroupDialogProps {
  scope: PlanningScope;
  /** Absent for a new one. */
  group?: PlanningGroup | undefined;
  onClose(): void;
}

export function GroupDialog({ scope, group, onClose }: GroupDialogProps) {
  // Read from `group` on mount only. Showing another group needs a fresh mount, or the old name
  // and colour would stay.
  const [name, setName] = useState(group?.name ?? "");
  const [color, setColor] = useState(group?.color ?? null);
  const save = useAction("分组没能保存", async () => {
    const input = { scope, name: name.trim(), color };
    if (group) await desktopAPI.updatePlanningGroup({ ...input, id: group.id });
    else await desktopAPI.createPlanningGroup(input);
    // Not reached when the call fails, so the dialog stays open with what was typed.
    onClose();
  });
  return (
    <FormDialog
      isOpen
      size="small"
      title={group ? "编辑分组" : "新建分组"}
      onClose={onClose}
      canSubmit={name.trim() !== ""}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <TextField label="名称" maxLength={100} autoFocus value={name} onChange={setName} />
        {scope === "calendar" && <GroupColours value={color} onChange={setColor} />}
      </div>
    </FormDialog>
  );
}

export function DeleteGroup({ group, onClose }: { group: PlanningGroup; onClose(): void }) {
  const remove = useAction("分组没能删除", async () => {
    await desktopAPI.deletePlanningGroup(group.scope, group.id);
    onClose();
  });
  return (
    <Confirmation
      isOpen
      title={`删除分组「${group.name}」？`}
      description={`其中的${group.scope === "todo" ? " Todo" : "日程"}会保留，只是不再分组。`}
      confirmLabel="删除分组"
      tone="danger"
      isBusy={remove.isBusy}
      onConfirm={remove.run}
      onCancel={onClose}
    />
  );
}
