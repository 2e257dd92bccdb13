import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { todosAtom } from "../../../state/planning/planning-lists";
import { Badge } from "../../../ui/badge";
import { useSharedHoverPanel, type AnchorHandlers } from "../../../ui/hover-panel";
import { formatAutomationScheduleLabel } from "../automations/schedule-text";
import { monthDayTime } from "../plan-date";
import { priorityLabel } from "../todos/todo-marks";
import { eventTime, todoTime } from "./item-times";

/**
 * Narrow on `kind` before reading the other fields. The timed items of the week extend this union,
 * so a new kind must be handled there too.
 */
export type CalendarItem =
  | { kind: "event"; event: PlanningCalendarEvent }
  | { kind: "todo"; todo: PlanningTodo }
  /** Several when they begin together; `count` is how often each of them runs. */
  | { kind: "automation"; automations: readonly Automation[]; count: number };

export type ItemAnchor = (item: CalendarItem) => AnchorHandlers;

/** One card for all that a calendar shows; it tells of what the pointer or the focus rests on. */
export const useItemCard = () =>
  useSharedHoverPanel<CalendarItem>({ label: "详情", side: "right", openDelayMs: 250, isPassive: true }, (item) => (
    <div className="flex w-64 flex-col gap-1.5 p-3 text-control">
      {item.kind === "event" && <EventCard event={item.event} />}
      {item.kind === "todo" && <TodoCard todo={item.todo} />}
      {item.kind === "automation" &&
        (item.automations.length > 1 ? (
          <Together automations={item.automations} />
        ) : (
          <AutomationCard automation={item.automations[0]!} count={item.count} />
        ))}
    </div>
  ));

function EventCard({ event }: { event: PlanningCalendarEvent }) {
  const { title, notes, group, tags, todoId } = event;
  const todo = useAtomValue(todosAtom).find(({ id }) => id === todoId);
  return (
    <Facts
      title={title}
      notes={notes}
      tags={tags}
      facts={[eventTime(event), group?.name, todo && `Todo：${todo.title}`]}
    />
  );
}

function TodoCard({ todo }: { todo: PlanningTodo }) {
  const { title, notes, priority, group, tags } = todo;
  return (
    <Facts title={title} notes={notes} tags={tags} facts={[priorityLabel(priority), todoTime(todo), group?.name]} />
  );
}

function AutomationCard({ automation, count }: { automation: Automation; count: number }) {
  const { name, prompt, nextRunAt, runCount = 0, maxRuns } = automation;
  // Conditions that fail leave false in the list, which Facts filters out. With count 3, maxRuns
  // 10 and no runCount, the line ends in "当天计划 3 次 · 已运行 0/10 次".
  const facts = [
    formatAutomationScheduleLabel(automation),
    nextRunAt !== undefined && `下次 ${monthDayTime(nextRunAt)}`,
    count > 1 && `当天计划 ${count} 次`,
    maxRuns !== undefined && `已运行 ${runCount}/${maxRuns} 次`,
  ];
  // The prompt stands in for the notes and so is cut to three lines like them.
  return <Facts title={name} notes={prompt} facts={facts} />;
}

const MOST_NAMES = 12;

function Together({ automations }: { automations: readonly Automation[] }) {
  // Zero or less for up to 12 automations, and then no closing line is drawn. Fifteen of them show
  // 12 names and "另有 3 个".
  const hidden = automations.length - MOST_NAMES;
  return (
    <>
      <strong className="font-medium">同时运行的定时任务</strong>
      <ul className="flex flex-col text-caption text-muted-foreground">
        {automations.slice(0, MOST_NAMES).map(({ id, name }) => (
          <li key={id} className="truncate">
            {name}
          </li>
        ))}
        {hidden > 0 && <li>另有 {hidden} 个</li>}
      </ul>
    </>
  );
}

interface FactsProps {
  title: string;
  notes: string | undefined;
  /**
   * Empty strings are dropped along with false and undefined, so no separator is left dangling.
   */
  facts: readonly (string | false | undefined)[];
  tags?: readonly { id: string; name: string }[];
}

function Facts({ title, notes, facts, tags = [] }: FactsProps) {
  return (
    <>
      <strong className="font-medium wrap-anywhere">{title}</strong>
      {notes && <p className="line-clamp-3 text-caption whitespace-pre-wrap text-muted-foreground">{notes}</p>}
      <p className="text-caption text-muted-foreground">{facts.filter(Boolean).join(" · ")}</p>
      {tags.length > 0 && (
        <p className="flex flex-wrap gap-1">
          {tags.map(({ id, name }) => (
            <Badge key={id}>#{name}</Badge>
          ))}
        </p>
      )}
    </>
  );
}
