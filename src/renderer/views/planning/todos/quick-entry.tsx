import type { PlanningTodo } from "@riziro/shared/messages";
import { atom, useAtom, useAtomValue, useSetAtom } from "jotai";
import { Plus } from "lucide-react";
import { aloud } from "../../../lib/aloud";
import { sayAloud } from "../../../lib/say-aloud";
import { desktopAPI } from "../../../lib/desktop-api";
import { ownerAtom } from "../../../state/core-target/core-target-atoms";
import { todoGroupsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { Button } from "../../../ui/button";
import { Select } from "../../../ui/select";
import { TextField } from "../../../ui/text-field";
import { groupOptions, NO_GROUP } from "../groups/group-options";
import { PlanDatePicker } from "./plan-date-picker";
import { priorityOptions } from "./todo-marks";

interface QuickEntryProps {
  today: number;
  /** What a new todo begins with where the list shows only a part. */
  usual: { groupId: string | undefined; dueAt: number | undefined };
  onCreated(todo: PlanningTodo): void;
}

interface Draft {
  title: string;
  priority: PlanningTodo["priority"];
  /** Undefined until somebody has chosen. */
  groupId?: string;
  /**
   * The wrapper tells two cases apart: no `date` means nothing was chosen, while a `date` with an
   * undefined `dueAt` means that somebody cleared it.
   */
  date?: { dueAt: number | undefined };
}

const emptyDraft: Draft = { title: "", priority: "medium" };
/** What somebody has begun stays while they look something up in the calendar, or what another Core has. */
const draftsAtom = atom<Readonly<Record<string, Draft>>>({});
/**
 * Reads and changes the current owner's draft alone, beginning with the empty one where there is
 * none yet. The drafts of other owners are copied over untouched.
 */
const draftAtom = atom(
  (get) => get(draftsAtom)[get(ownerAtom)] ?? emptyDraft,
  (get, set, change: (before: Draft) => Draft) => {
    const owner = get(ownerAtom);
    set(draftsAtom, (all) => ({ ...all, [owner]: change(all[owner] ?? emptyDraft) }));
  },
);

/** A line for the next todo; what else there is to say of it can wait. */
export function QuickEntry({ today, usual, onCreated }: QuickEntryProps) {
  const groups = useAtomValue(todoGroupsAtom);
  const setTodos = useSetAtom(todosAtom);
  const [draft, setDraft] = useAtom(draftAtom);
  const change = (part: Partial<Draft>) => setDraft((before) => ({ ...before, ...part }));
  const { title, priority } = draft;
  // "No group" is a choice like the others, so picking it wins over the list's usual group.
  const groupId = draft.groupId ?? usual.groupId ?? NO_GROUP;
  // Falls back as a whole, not by `dueAt`. In a list whose usual date is today, clearing the date
  // gives undefined here; a fallback on `dueAt` itself would bring today back.
  const { dueAt } = draft.date ?? usual;

  async function store(): Promise<void> {
    const todo = await desktopAPI.createTodo({
      title: title.trim(),
      priority,
      ...(groupId !== NO_GROUP && { groupId }),
      ...(dueAt !== undefined && { dueAt }),
    });
    setTodos((all) => [todo, ...all.filter(({ id }) => id !== todo.id)]);
    onCreated(todo);
    sayAloud(`已添加：${todo.title}`);
  }

  /** The line is free at once for the next one, which somebody may be typing while this one is stored. */
  async function create(): Promise<void> {
    setDraft(() => emptyDraft);
    // A truthy answer ends the matter; otherwise the draft has to be restored.
    if (await aloud("创建 Todo 失败", store())) return;
    // `draft` is still the one that was submitted, and `now` is what has been typed since. If "Buy
    // milk" fails after "Call" was begun, the line reads "Buy milk Call"; if nothing was typed,
    // `filter` drops the empty part and no space trails. Priority, group and date return to those
    // submitted.
    setDraft((now) => ({ ...draft, title: [title, now.title].filter(Boolean).join(" ") }));
  }

  return (
    <form
      className="flex flex-wrap items-center gap-2"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load a page.
        event.preventDefault();
        // Enter can submit as well as the button, so a blank title is turned away here too.
        if (title.trim()) void create();
      }}
    >
      <div className="min-w-60 flex-1">
        <TextField
          aria-label="新 Todo"
          placeholder="添加 Todo，按回车创建"
          maxLength={500}
          data-planning-primary-action="todos"
          value={title}
          onChange={(next) => change({ title: next })}
        />
      </div>
      <PlanDatePicker today={today} value={dueAt} onChange={(next) => change({ date: { dueAt: next } })} />
      <div className="w-28">
        <Select<PlanningTodo["priority"]>
          aria-label="优先级"
          options={priorityOptions}
          value={priority}
          onChange={(next) => change({ priority: next })}
        />
      </div>
      {groups.length > 0 && (
        <div className="w-32">
          <Select
            aria-label="分组"
            options={groupOptions(groups)}
            value={groupId}
            onChange={(next) => change({ groupId: next })}
          />
        </div>
      )}
      <Button type="submit" kind="primary" icon={<Plus />} disabled={!title.trim()}>
        添加
      </Button>
    </form>
  );
}
