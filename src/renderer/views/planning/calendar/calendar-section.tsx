/*
 * Draws the calendar page: a bar to turn pages and switch views, the month or week below it, and
 * the drawers and dialogs for what somebody picks. The lists and today's date come from shared
 * atoms, while the shown day, the open item and a pending deletion are local state. The views
 * report back through callbacks that set an id or a time range, and the matching editor or dialog
 * is mounted from that.
 */
import { addDays, timeOfDay } from "@riziro/shared/calendar-day";
import type { Automation, PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { ChevronLeft, ChevronRight, Plus } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { remembered } from "../../../lib/remembered";
import { useAction } from "../../../lib/use-action";
import { automationsAtom } from "../../../state/automations";
import { calendarEventsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { todayAtom } from "../../../state/planning/today";
import { Button } from "../../../ui/button";
import { Confirmation } from "../../../ui/confirmation";
import { IconButton } from "../../../ui/icon-button";
import { addMonths } from "../../../ui/month-days";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { monthTitle, weekTitle } from "../plan-date";
import { DeleteTodo } from "../todos/delete-todo";
import { useTodoDeeds } from "../todos/todo-deeds";
import { TodoDetailDrawer } from "../todos/todo-drawer";
import { startOfWeek } from "./calendar-days";
import { CalendarGroupsMenu } from "./calendar-groups-menu";
import { EventCreation } from "./event-creation";
import { CalendarEventEditor } from "./event-editor";
import { CalendarMonthGrid } from "./month-grid";
import { CalendarWeekView } from "./week-view";

/**
 * One constant array, so the fallback keeps its identity from render to render while the atom has
 * no value.
 */
const noAutomations: readonly Automation[] = [];
type CalendarView = "month" | "week";
/**
 * The check names the values that count as a view, so a third view has to be added there as well
 * as to the type.
 */
const viewAtom = remembered<CalendarView>(
  "riziro-calendar-view",
  "month",
  (view) => view === "week" || view === "month",
);

export function CalendarSection() {
  const events = useAtomValue(calendarEventsAtom);
  const setEvents = useSetAtom(calendarEventsAtom);
  const todos = useAtomValue(todosAtom);
  const automations = useAtomValue(automationsAtom) ?? noAutomations;
  const today = useAtomValue(todayAtom);
  const [view, setView] = useAtom(viewAtom);
  /** A day of the month or week that is shown. */
  const [shownDay, setShownDay] = useState(today);
  // Null means no dialog. An empty object opens it with the draft's own default times, and a range
  // from one of the views fills in both ends.
  const [creation, setCreation] = useState<{ start?: number; end?: number } | null>(null);
  const [eventId, setEventId] = useState<string | null>(null);
  const [todoId, setTodoId] = useState<string | null>(null);
  // The event itself, since the confirmation shows its title and passes it on to `remove`.
  const [deleted, setDeleted] = useState<PlanningCalendarEvent | null>(null);
  const [deletedTodo, setDeletedTodo] = useState<PlanningTodo | null>(null);
  const todoDeeds = useTodoDeeds();
  const event = events.find(({ id }) => id === eventId);
  const todo = todos.find(({ id }) => id === todoId);
  // The shared list changes only after the call has succeeded. If the call throws, the steps after
  // it are skipped, and both the confirmation and the editor stay open.
  const remove = useAction("操作失败", async ({ id }: PlanningCalendarEvent) => {
    await desktopAPI.deleteCalendarEvent(id);
    setEvents((all) => all.filter((each) => each.id !== id));
    setDeleted(null);
    setEventId(null);
  });

  const weekStart = startOfWeek(shownDay);
  // A month is turned from the shown day, a week from its Sunday: with a count of -1 the shown day
  // becomes the Sunday seven days earlier.
  const move = (count: number) =>
    setShownDay(view === "month" ? addMonths(shownDay, count) : addDays(weekStart, count * 7));
  // Counted in minutes of the day, 540 and 600, so the event is set from 9:00 to 10:00.
  const createOn = (day: number) => setCreation({ start: timeOfDay(day, 9 * 60), end: timeOfDay(day, 10 * 60) });
  // Months are compared by their titles, weeks by their Sundays. With today in view a new event
  // gets the default start; on another page it is put on the shown day, where it would otherwise
  // land out of sight.
  const isTodayShown = view === "month" ? monthTitle(shownDay) === monthTitle(today) : weekStart === startOfWeek(today);
  // What both views take; each gets its own props for the shown page and for creation on top.
  const grid = { today, events, todos, automations, onSelectEvent: setEventId, onSelectTodo: setTodoId };
  return (
    <div className="flex min-h-0 flex-1 flex-col gap-3 pb-4">
      <div className="flex flex-wrap items-center gap-2">
        {/* The buttons beside it stay where they are while somebody turns the pages. */}
        <h2 className="min-w-31 text-body font-semibold tabular-nums @3xl:min-w-45">
          {view === "month" ? monthTitle(shownDay) : weekTitle(weekStart)}
        </h2>
        <IconButton label={view === "month" ? "上个月" : "上一周"} icon={<ChevronLeft />} onClick={() => move(-1)} />
        <Button onClick={() => setShownDay(today)}>今天</Button>
        <IconButton label={view === "month" ? "下个月" : "下一周"} icon={<ChevronRight />} onClick={() => move(1)} />
        <span className="flex-1" />
        <CalendarGroupsMenu />
        <SegmentedChoice<CalendarView>
          aria-label="日历视图"
          value={view}
          onChange={setView}
          options={[
            { value: "month", label: "月" },
            { value: "week", label: "周" },
          ]}
        />
        <Button
          kind="primary"
          icon={<Plus />}
          data-planning-primary-action="calendar"
          // A new event lies where its person can see it.
          onClick={() => (isTodayShown ? setCreation({}) : createOn(shownDay))}
        >
          新建日程
        </Button>
      </div>
      {view === "month" ? (
        <CalendarMonthGrid {...grid} month={shownDay} onOpenDay={createOn} />
      ) : (
        <CalendarWeekView
          {...grid}
          weekStart={weekStart}
          onWeek={setShownDay}
          isCreating={creation !== null}
          onCreate={(start, end) => setCreation({ start, end })}
        />
      )}
      {creation && <EventCreation {...creation} onClose={() => setCreation(null)} />}
      {event && (
        <CalendarEventEditor
          key={event.id}
          event={event}
          onDelete={() => setDeleted(event)}
          onClose={() => setEventId(null)}
        />
      )}
      {todo && (
        <TodoDetailDrawer
          todo={todo}
          deeds={todoDeeds}
          onDelete={() => setDeletedTodo(todo)}
          onClose={() => setTodoId(null)}
        />
      )}
      {deletedTodo && <DeleteTodo todo={deletedTodo} deeds={todoDeeds} onClose={() => setDeletedTodo(null)} />}
      {deleted && (
        <Confirmation
          isOpen
          title={`删除日程「${deleted.title}」？`}
          description="它的提醒也会删除，不能恢复。"
          confirmLabel="删除"
          tone="danger"
          isBusy={remove.isBusy}
          onConfirm={() => remove.run(deleted)}
          onCancel={() => setDeleted(null)}
        />
      )}
    </div>
  );
}
