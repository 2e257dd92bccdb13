import { useAtomValue } from "jotai";
import { useState } from "react";
import { calendarGroupsAtom, planningTagsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { Checkbox } from "../../../ui/checkbox";
import { Field } from "../../../ui/field";
import { Select } from "../../../ui/select";
import { TextArea } from "../../../ui/text-area";
import { TextField } from "../../../ui/text-field";
import { ChoiceChips } from "../choice-chips";
import { DateFields } from "../date-fields";
import { groupOptions } from "../groups/group-options";
import { TagChoice } from "../tags/tag-choice";
import { NO_TODO, shownEnd, withAllDay, withEnd, withStart, type CalendarEventDraft } from "./event-draft";
import { reminderChoices } from "./event-reminders";

interface CalendarEventFieldsProps {
  draft: CalendarEventDraft;
  /**
   * Gets the whole next draft, not only the part that has changed.
   */
  onChange(draft: CalendarEventDraft): void;
}

export function CalendarEventFields({ draft, onChange }: CalendarEventFieldsProps) {
  const groups = useAtomValue(calendarGroupsAtom);
  const tags = useAtomValue(planningTagsAtom);
  const todos = useAtomValue(todosAtom);
  // For fields on which no other depends. The whole-day switch, the start and the end go through
  // `withAllDay`, `withStart` and `withEnd` instead, because they convert times or move other
  // fields along.
  const change = (part: Partial<CalendarEventDraft>) => onChange({ ...draft, ...part });
  const { allDay, startAt } = draft;
  // `Date.now` is passed as the initialiser, so it is called at mounting and the value then stays.
  // Choices of reminders therefore do not vanish merely because time passes while the form is
  // open.
  const [openedAt] = useState(Date.now);
  // For a timed event 20 minutes after that moment, 0, 5 and 15 minutes are offered, but 30 only
  // if it is already chosen. Chosen ones stay in the list, so they can still be taken away.
  const reminders = reminderChoices(draft, openedAt);
  return (
    <div className="flex flex-col gap-4">
      <TextField
        id="calendar-event-title"
        label="标题"
        placeholder="例如：产品评审"
        maxLength={500}
        autoFocus
        value={draft.title}
        onChange={(title) => change({ title })}
      />
      <Checkbox
        label="全天"
        description="不占用具体小时段"
        checked={allDay}
        onChange={(checked) => onChange(withAllDay(draft, checked))}
      />
      <Field label="开始">
        {() => (
          <DateFields
            label="开始"
            isDay={allDay}
            value={startAt}
            onChange={(time) => onChange(withStart(draft, time))}
          />
        )}
      </Field>
      <Field label="结束" {...(draft.endAt < startAt && { error: "结束时间不能早于开始时间" })}>
        {() => (
          <DateFields
            label="结束"
            isDay={allDay}
            value={shownEnd(draft)}
            onChange={(time) => onChange(withEnd(draft, time))}
          />
        )}
      </Field>
      <section aria-label="提醒" className="flex flex-col gap-1.5">
        <h3 className="text-control font-medium">提醒</h3>
        {reminders.length === 0 && <p className="text-caption text-muted-foreground">已经开始的日程不再提醒</p>}
        <ChoiceChips choices={reminders} value={draft.reminders} onChange={(chosen) => change({ reminders: chosen })} />
      </section>
      <TextArea
        id="calendar-event-notes"
        label="更多信息"
        placeholder="补充地点、议程、会议链接或其他上下文；Agent 可以读取这里的内容。"
        value={draft.notes}
        onChange={(notes) => change({ notes })}
      />
      <div className="grid grid-cols-2 gap-4">
        <Select
          label="日程分组"
          options={groupOptions(groups)}
          value={draft.groupId}
          onChange={(groupId) => change({ groupId })}
        />
        <Select
          label="关联 Todo"
          options={[
            { value: NO_TODO, label: "不关联 Todo" },
            ...todos.map(({ id, title }) => ({ value: id, label: title })),
          ]}
          value={draft.todoId}
          onChange={(todoId) => change({ todoId })}
        />
      </div>
      <TagChoice tags={tags} value={draft.tagIds} onChange={(tagIds) => change({ tagIds })} />
    </div>
  );
}
