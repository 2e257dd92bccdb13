import type { PlanningTodo } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { planningTagsAtom, todoGroupsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { todayAtom } from "../../../state/planning/today";
import { FormDialog } from "../../../ui/form-dialog";
import { Field } from "../../../ui/field";
import { Select } from "../../../ui/select";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";
import { groupOptions, NO_GROUP } from "../groups/group-options";
import { presentChoices } from "../present-choices";
import { TagChoice } from "../tags/tag-choice";
import { PlanDatePicker } from "./plan-date-picker";
import { priorityOptions } from "./todo-marks";

export function TodoEditor({ todo, onClose }: { todo: PlanningTodo; onClose(): void }) {
  const groups = useAtomValue(todoGroupsAtom);
  const tags = useAtomValue(planningTagsAtom);
  const today = useAtomValue(todayAtom);
  const setTodos = useSetAtom(todosAtom);
  const [written, setDraft] = useState(() => ({
    title: todo.title,
    notes: todo.notes ?? "",
    priority: todo.priority,
    groupId: todo.groupId ?? NO_GROUP,
    dueAt: todo.dueAt,
    tagIds: todo.tags.map(({ id }) => id),
  }));
  const draft = presentChoices(written, groups, tags);
  const change = (part: Partial<typeof draft>) => setDraft((now) => ({ ...now, ...part }));
  /** Whoever else has changed it meanwhile is not written over. */
  const [expectedUpdatedAt] = useState(todo.updatedAt);
  const save = useAction("Todo 没能保存", async () => {
    const saved = await desktopAPI.updateTodo({
      ...draft,
      id: todo.id,
      expectedUpdatedAt,
      groupId: draft.groupId === NO_GROUP ? null : draft.groupId,
      dueAt: draft.dueAt ?? null,
    });
    if (saved) setTodos((all) => all.map((each) => (each.id === saved.id ? saved : each)));
    onClose();
  });
  return (
    <FormDialog
      isOpen
      title="编辑 Todo"
      onClose={onClose}
      canSubmit={draft.title.trim() !== ""}
      isBusy={save.isBusy}
      onSubmit={save.run}
    >
      <div className="flex flex-col gap-4">
        <TextField label="标题" maxLength={500} value={draft.title} onChange={(title) => change({ title })} />
        <TextArea label="更多信息" value={draft.notes} onChange={(notes) => change({ notes })} />
        <Field label="计划日期">
          {() => (
            <div>
              <PlanDatePicker today={today} value={draft.dueAt} onChange={(dueAt) => change({ dueAt })} />
            </div>
          )}
        </Field>
        <div className="grid grid-cols-2 gap-4">
          <Select
            label="优先级"
            options={priorityOptions}
            value={draft.priority}
            onChange={(priority) => change({ priority })}
          />
          <Select
            label="分组"
            options={groupOptions(groups)}
            value={draft.groupId}
            onChange={(groupId) => change({ groupId })}
          />
        </div>
        <TagChoice tags={tags} value={draft.tagIds} onChange={(tagIds) => change({ tagIds })} />
      </div>
    </FormDialog>
  );
}
