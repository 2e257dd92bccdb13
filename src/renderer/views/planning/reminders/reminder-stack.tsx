/*
 * Shows reminders that are due as a stack of cards in the corner of the window.
 * `PlanningReminderStack` follows the reminders and mounts `Stack` while there are some; `Stack`
 * limits how many cards are seen and listens for Alt+T. Each card asks the host to acknowledge,
 * snooze or complete, and changes no list itself: it goes once its reminder has left
 * `planningRemindersAtom`. A refused request is logged and shown as a toast.
 */
import { startOfDay } from "@riziro/shared/calendar-day";
import type { DuePlanningReminder } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { Bell, X } from "lucide-react";
import { useEffect, useEffectEvent, useRef } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { sayAloud } from "../../../lib/say-aloud";
import { toast } from "../../../lib/toast";
import { useMedia } from "../../../lib/use-media";
import { followPlanningReminders, planningRemindersAtom } from "../../../state/planning/reminders";
import { showTodoAtom } from "../../../state/planning/selected-todo";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { useClearBottom } from "../../../ui/kept-clear";
import { standAboveDialogs } from "../../../ui/notice-keys";
import { Tooltip } from "../../../ui/tooltip";
import { clockTime, monthDayTime } from "../plan-date";

const MOST_CARDS = 3;
/** With more of them nothing of the conversation could be seen, with large type for example. */
const LOW_WINDOW = "(max-height: 600px)";
/**
 * Each number becomes a button and is sent to the host unchanged, in minutes.
 */
const snoozeMinutes = [5, 10, 30, 60];

/** What is due, until somebody has dealt with it. */
export function PlanningReminderStack() {
  const store = useStore();
  useEffect(() => followPlanningReminders(store), [store]);
  const reminders = useAtomValue(planningRemindersAtom);
  // With an empty list `Stack` is unmounted, which also takes its key listener away.
  return reminders.length > 0 && <Stack reminders={reminders} />;
}

function Stack({ reminders }: { reminders: readonly DuePlanningReminder[] }) {
  const box = useRef<HTMLDivElement>(null);
  const bottom = useClearBottom(box);
  const mostCards = useMedia(LOW_WINDOW) ? 1 : MOST_CARDS;
  // With five reminders in a tall window this is 5 - 3 = 2, and in a low one 5 - 1 = 4. It is zero
  // or negative when all of them fit, and then the line with the count is left out.
  const hidden = reminders.length - mostCards;
  useEffect(() => {
    // One signal ends both the key listener and what `standAboveDialogs` has set up, so the
    // cleanup needs a single call.
    const end = new AbortController();
    // Capturing on the window lets this listener run before handlers deeper in the page, so that
    // `leadHere` can still keep the key from them.
    const options = { capture: true, signal: end.signal };
    window.addEventListener("keydown", (event) => leadHere(box.current!, event), options);
    standAboveDialogs(box.current!, end.signal);
    return () => end.abort();
  }, []);
  return (
    <div
      ref={box}
      style={{ bottom }}
      // Each card is told in words of its own. Yet dialogs hide all that does not say this.
      aria-live="off"
      aria-label="到期的提醒"
      role="region"
      className="fixed right-4 z-40 flex w-95 max-w-[calc(100%-32px)] flex-col-reverse gap-2"
    >
      {hidden > 0 && (
        <p className="self-end rounded-md border border-border bg-popover px-2 text-caption text-muted-foreground shadow-floating">
          另有 {hidden} 条待处理提醒
        </p>
      )}
      {reminders.slice(0, mostCards).map((reminder) => (
        <ReminderCard key={reminder.id} reminder={reminder} />
      ))}
    </div>
  );
}

/** The key of the notices comes here when there are none, or from them. */
function leadHere(box: HTMLElement, event: KeyboardEvent): void {
  // `code` names the physical key. With Alt held, `key` may be another character on some
  // keyboards, so it would not do here.
  if (!event.altKey || event.code !== "KeyT") return;
  const isInNotices = document.activeElement?.closest("[data-sonner-toaster]") != null;
  // Notices that are on screen get the key first, and the event goes on untouched. Pressed again
  // with the focus already among the notices, or pressed when there are none, it leads to the
  // cards.
  if (!isInNotices && document.querySelector("[data-sonner-toast]")) return;
  event.preventDefault();
  event.stopPropagation();
  // Takes the first button in document order, which belongs to the first reminder. The reversed
  // column puts that card below the others.
  box.querySelector("button")?.focus();
}

/** The card goes when the host says so. */
async function attempt(deed: Promise<unknown>, failure: string): Promise<void> {
  try {
    await deed;
  } catch (error) {
    console.error(`[任务/日程] ${failure}:`, error);
    toast.error(failure);
  }
}

function ReminderCard({ reminder }: { reminder: DuePlanningReminder }) {
  const { id, targetId, targetType, targetTitle, snoozedUntil, triggerAt, startsAt, group, tags } = reminder;
  const showTodo = useSetAtom(showTodoAtom);
  const isTodo = targetType === "todo";
  // A snoozed reminder counts from the time it was put off to, not from its first trigger.
  const remindedAt = snoozedUntil ?? triggerAt;
  // The day is named only when it differs. Reminded at 16:45 of something at 17:00, the card gives
  // the clock time alone; reminded at 23:50 of something at 00:10, it gives month and day too. The
  // 0 merely keeps the comparison defined, since without `startsAt` the text isn't used.
  const startText = startOfDay(startsAt ?? 0) === startOfDay(remindedAt) ? clockTime : monthDayTime;
  const facts = [
    monthDayTime(remindedAt),
    isTodo ? "Todo" : "日程",
    // Somebody who is reminded at a quarter to five wants to know that it begins at five.
    ...(startsAt !== undefined && startsAt !== remindedAt ? [`${startText(startsAt)} 开始`] : []),
    ...(group ? [group.name] : []),
    ...tags.map(({ name }) => `#${name}`),
  ];
  // An effect event reads the current title and facts without being a dependency, so later changes
  // to the reminder don't have it spoken again. It is told when its card mounts, which for a
  // reminder beyond the limit means when it moves up into view.
  const tell = useEffectEvent(() => sayAloud(`提醒：${targetTitle}，${facts.join("，")}。按 Alt+T 后可以推迟或关闭`));
  useEffect(() => tell(), []);
  return (
    <section className="flex animate-rise flex-col gap-2.5 rounded-lg border border-border bg-popover p-3 shadow-floating low:gap-1.5 low:p-2.5">
      <header className="flex items-start gap-2.5">
        <Bell aria-hidden className="mt-0.5 size-4 shrink-0 text-primary" />
        <div className="min-w-0 flex-1">
          <h3 className="truncate text-body font-medium">{targetTitle}</h3>
          <p className="truncate text-caption text-muted-foreground">{facts.join(" · ")}</p>
        </div>
        <IconButton
          label="关闭提醒"
          size="small"
          icon={<X />}
          onClick={() => void attempt(desktopAPI.acknowledgePlanningReminder(id), "确认提醒失败")}
        />
      </header>
      <div className="flex flex-wrap items-center gap-1.5">
        {isTodo && (
          <>
            <Button size="small" onClick={() => showTodo(targetId)}>
              查看 Todo
            </Button>
            <Button
              size="small"
              onClick={() =>
                void attempt(desktopAPI.updateTodo({ id: targetId, status: "completed" }), "完成 Todo 失败")
              }
            >
              完成
            </Button>
          </>
        )}
        <span className="ml-auto flex items-center gap-px">
          <span className="pr-1 text-caption text-muted-foreground">推迟</span>
          {snoozeMinutes.map((minutes) => (
            <Tooltip key={minutes} text={`${minutes} 分钟后再提醒`}>
              <Button
                size="small"
                kind="quiet"
                aria-label={`${minutes} 分钟后再提醒`}
                onClick={() => void attempt(desktopAPI.snoozePlanningReminder({ id, minutes }), "推迟提醒失败")}
              >
                {minutes} 分钟
              </Button>
            </Tooltip>
          ))}
        </span>
      </div>
    </section>
  );
}
