import type { EveryField } from "@riziro/shared";
import type { PlanningTodo, TodoInput } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { useState } from "react";
import { UnsavedEditsGuard } from "../../../controls/unsaved-edits-guard";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { planningTagsAtom, todoGroupsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { todayAtom } from "../../../state/planning/today";
import { FormDialog } from "../../../ui/form-dialog";
import { Field } from "../../../ui/field";
import { Notice } from "../../../ui/notice";
import { Select } from "../../../ui/select";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";
import { groupOptions, NO_GROUP } from "../groups/group-options";
import { presentChoices } from "../present-choices";
import { TagChoice } from "../tags/tag-choice";
import { PlanDatePicker } from "./plan-date-picker";
import { priorityOptions } from "./todo-marks";

const formOf = ({ title, notes = "", priority, groupId = NO_GROUP, dueAt, tags }: PlanningTodo) =>
  ({
    title,
    notes,
    priority,
    groupId,
    dueAt,
    tagIds: tags.map(({ id }) => id),
  }) satisfies EveryField<TodoInput, "reminders" | "workspaceId" | "sessionId">;
type TodoForm = ReturnType<typeof formOf>;

/** What the person has not touched follows the newest. */
function mergedForm(mine: TodoForm, before: TodoForm, newest: TodoForm): TodoForm {
  // Compared as JSON because `tagIds` is an array, and a new array with the same ids must count as
  // equal. Order matters: ["a","b"] against ["b","a"] is a change.
  const isMine = (key: string) =>
    JSON.stringify(mine[key as keyof TodoForm]) !== JSON.stringify(before[key as keyof TodoForm]);
  // If the title went from "A" to "B" here while the notes went from "x" to "y" elsewhere, the
  // result has "B" and "y". Where both sides changed one field, `mine` wins. A date cleared here
  // stays cleared, since the key is still among the entries with the value undefined.
  return { ...newest, ...Object.fromEntries(Object.entries(mine).filter(([key]) => isMine(key))) };
}

/** An agent or another window may change the todo meanwhile: what was written here stays, and can be saved. */
export function TodoEditor({ todo, onClose }: { todo: PlanningTodo; onClose(): void }) {
  const groups = useAtomValue(todoGroupsAtom);
  const tags = useAtomValue(planningTagsAtom);
  const today = useAtomValue(todayAtom);
  const setTodos = useSetAtom(todosAtom);
  const [written, setDraft] = useState(() => formOf(todo));
  // Form and time belong to the same version and must be replaced together. The form tells which
  // fields were touched, the time is sent as `expectedUpdatedAt`.
  const [base, setBase] = useState({ form: written, updatedAt: todo.updatedAt });
  const [hasChanged, setHasChanged] = useState(false);
  // Worked out anew at each render from the current groups and tags. The fields show this and
  // `write` sends it, while merging and the dirty check use `written`.
  const draft = presentChoices(written, groups, tags);
  // Builds on the newest state, not on the one of this render, so two changes in a row do not undo
  // each other.
  const change = (part: Partial<typeof draft>) => setDraft((now) => ({ ...now, ...part }));
  async function write(): Promise<boolean> {
    // The overrides must come after the spread. An empty group or date is sent as an explicit null
    // instead of the form's own value for it.
    const saved = await desktopAPI.updateTodo({
      ...draft,
      id: todo.id,
      expectedUpdatedAt: base.updatedAt,
      groupId: draft.groupId === NO_GROUP ? null : draft.groupId,
      dueAt: draft.dueAt ?? null,
    });
    // Puts the answer into the shared list at once, which the drawer and the rows read. Without an
    // answer the list stays as it is.
    if (saved) setTodos((all) => all.map((each) => (each.id === saved.id ? saved : each)));
    return true;
  }
  const save = useAction("Todo 没能保存", async () => {
    // If the update is rejected, `onClose` is not reached and the text stays in the dialog.
    await write();
    onClose();
  });
  // State is set during rendering, so React renders again before showing the old form. `setBase`
  // makes the condition false on that next pass; without it this would loop. While a save is busy
  // it is skipped, because `write` itself puts a newer version into the list, which would
  // otherwise be announced as a change from elsewhere.
  if (todo.updatedAt !== base.updatedAt && !save.isBusy) {
    const newest = formOf(todo);
    setDraft((mine) => mergedForm(mine, base.form, newest));
    setBase({ form: newest, updatedAt: todo.updatedAt });
    setHasChanged(true);
  }
  return (
    <>
      <FormDialog
        isOpen
        title="编辑 Todo"
        onClose={onClose}
        canSubmit={draft.title.trim() !== ""}
        isBusy={save.isBusy}
        onSubmit={save.run}
      >
        <div className="flex flex-col gap-4">
          {hasChanged && <Notice>这个 Todo 刚在别处改过，已显示最新内容；你在这里改过的部分保持不变。</Notice>}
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
      <UnsavedEditsGuard
        isDirty={JSON.stringify(written) !== JSON.stringify(base.form)}
        isSaving={save.isBusy}
        save={write}
        discard={onClose}
      />
    </>
  );
}
