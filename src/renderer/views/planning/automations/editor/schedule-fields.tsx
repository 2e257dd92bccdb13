/*
 * Renders the schedule part of the automation form: the frequency, the fields that belong to it, a
 * hint about a differing time zone and the limit on runs. The draft comes in as a prop and each
 * change leaves through onChange as a partial draft, so nothing is remembered here. Times edits
 * the list of times for daily, weekly and monthly schedules, and DayChoice serves both weekdays
 * and days of the month. Both keep their list from being emptied.
 */
import { Plus, X } from "lucide-react";
import { nameOfWeekday } from "@riziro/shared/automations";
import { Button } from "../../../../ui/button";
import { Field } from "../../../../ui/field";
import { IconButton } from "../../../../ui/icon-button";
import { NumberField } from "../../../../ui/number-field";
import { SegmentedChoice } from "../../../../ui/segmented-choice";
import { TimeField } from "../../../../ui/time-field";
import { DateFields } from "../../date-fields";
import { foreignZone, ownZone } from "../schedule-text";
import type { AutomationDraft } from "./draft";

interface ScheduleFieldsProps {
  draft: AutomationDraft;
  /** The time of a single run is over, and not stored. */
  isPast: boolean;
  onChange(part: Partial<AutomationDraft>): void;
}

type ScheduleType = AutomationDraft["scheduleType"];
/**
 * A single run is left out here and put in front by ScheduleFields only when the draft has a
 * scheduledAt.
 */
const repeating: readonly { value: ScheduleType; label: string }[] = [
  { value: "daily", label: "每天" },
  { value: "weekly", label: "每周" },
  { value: "monthly", label: "每月" },
  { value: "interval", label: "固定间隔" },
];
/**
 * Once the list is this long, the button for adding a time disappears.
 */
const MOST_TIMES = 10;
/**
 * Proposed when the person switches from endless to limited. Endless is stored as 0, so an earlier
 * limit is not remembered: 5, then endless, then limited gives 3.
 */
const USUAL_LIMIT = 3;

export function ScheduleFields({ draft, isPast, onChange }: ScheduleFieldsProps) {
  // A change of frequency writes scheduleType alone. Days, times and interval stay in the draft,
  // so going from weekly to daily and back finds the same weekdays again.
  const { scheduleType, intervalMinutes, dayOfWeek, dayOfMonth, scheduledAt, maxRuns } = draft;
  // Set only for schedules with times of day whose zone differs from the computer's. The button
  // below replaces just the zone: 09:00 stays 09:00 but then means local time.
  const zone = foreignZone(draft);
  // Only agents make tasks that run once. Such a one can repeat from now on, and run once again.
  const types = scheduledAt === undefined ? repeating : [{ value: "once" as const, label: "单次" }, ...repeating];
  return (
    <div className="flex flex-col gap-4">
      <SegmentedChoice<ScheduleType>
        label="频率"
        options={types}
        value={scheduleType}
        onChange={(next) => onChange({ scheduleType: next })}
      />
      {scheduleType === "once" && (
        <Field label="时间" {...(isPast && { error: "这个时间已经过去，还不能保存。请选择将来的时间" })}>
          {() => <DateFields label="运行" value={scheduledAt} onChange={(time) => onChange({ scheduledAt: time })} />}
        </Field>
      )}
      {scheduleType === "interval" && (
        <Field label="间隔">
          {() => (
            <NumberField
              aria-label="间隔"
              unit="分钟"
              value={intervalMinutes}
              least={1}
              most={525_600}
              onChange={(minutes) => onChange({ intervalMinutes: minutes })}
            />
          )}
        </Field>
      )}
      {scheduleType === "weekly" && (
        <DayChoice
          label="星期"
          days={[1, 2, 3, 4, 5, 6, 0]}
          name={nameOfWeekday}
          value={dayOfWeek}
          onChange={(days) => onChange({ dayOfWeek: days })}
        />
      )}
      {scheduleType === "monthly" && (
        <DayChoice
          label="日期（短月落在最后一天）"
          days={Array.from({ length: 31 }, (_, place) => place + 1)}
          name={String}
          value={dayOfMonth}
          onChange={(days) => onChange({ dayOfMonth: days })}
        />
      )}
      {["daily", "weekly", "monthly"].includes(scheduleType) && <Times draft={draft} onChange={onChange} />}
      {zone && (
        <p className="flex flex-wrap items-center gap-2 text-caption text-muted-foreground">
          时刻按{zone}计算，与这台电脑的时区不同。
          <Button size="small" onClick={() => onChange({ timeZone: ownZone() })}>
            改用本机时区
          </Button>
        </p>
      )}
      {scheduleType !== "once" && (
        <div className="grid grid-cols-[auto_1fr] items-end gap-2">
          <SegmentedChoice<"endless" | "limited">
            label="运行次数"
            options={[
              { value: "endless", label: "不限" },
              { value: "limited", label: "限定" },
            ]}
            value={maxRuns > 0 ? "limited" : "endless"}
            onChange={(next) => onChange({ maxRuns: next === "endless" ? 0 : maxRuns || USUAL_LIMIT })}
          />
          {maxRuns > 0 && (
            <NumberField
              aria-label="最多运行"
              unit="次"
              value={maxRuns}
              least={1}
              most={10_000}
              onChange={(count) => onChange({ maxRuns: count })}
            />
          )}
        </div>
      )}
    </div>
  );
}

function Times({ draft: { timeOfDay }, onChange }: Omit<ScheduleFieldsProps, "isPast">) {
  // Swaps the time at one place for the given ones, or removes it when none are given. With 09:00
  // and 18:00, replace(1, "12:00") gives 09:00 and 12:00, and replace(0) leaves 18:00. toSpliced
  // returns a new array, so the draft's own list is not mutated.
  const replace = (place: number, ...times: string[]) =>
    onChange({ timeOfDay: timeOfDay.toSpliced(place, 1, ...times) });
  // The button for removing a time appears only while there are at least two, so one always
  // remains. Items are keyed by place because times can repeat: adding twice gives 18:00 two
  // times.
  return (
    <Field label="时刻">
      {() => (
        <div className="flex flex-wrap items-center gap-2">
          {timeOfDay.map((time, place) => (
            <span key={place} className="flex w-26 items-center">
              <TimeField aria-label={`第 ${place + 1} 个时刻`} value={time} onChange={(next) => replace(place, next)} />
              {timeOfDay.length > 1 && (
                <IconButton label={`去掉 ${time}`} size="small" icon={<X />} onClick={() => replace(place)} />
              )}
            </span>
          ))}
          {timeOfDay.length < MOST_TIMES && (
            <Button kind="quiet" icon={<Plus />} onClick={() => onChange({ timeOfDay: [...timeOfDay, "18:00"] })}>
              添加时刻
            </Button>
          )}
        </div>
      )}
    </Field>
  );
}

interface DayChoiceProps {
  label: string;
  /**
   * The order on screen, which need not be the stored one: the weekdays are shown with 0 last.
   */
  days: readonly number[];
  name(day: number): string;
  value: readonly number[];
  onChange(days: number[]): void;
}

function DayChoice({ label, days, name, value, onChange }: DayChoiceProps) {
  function toggle(day: number): void {
    // The chosen days are kept in ascending order whatever the order of clicks: 1 and 5 plus 0
    // become 0, 1, 5. The comparison must be numeric, since the default sort compares as text and
    // would put 10 before 2. Spreading first keeps sort from reordering the draft's own array.
    const next = value.includes(day) ? value.filter((each) => each !== day) : [...value, day].sort((a, b) => a - b);
    // A schedule without a day would never come about.
    if (next.length > 0) onChange(next);
  }
  // A click on the last pressed day changes nothing, so its button stays pressed.
  return (
    <Field label={label}>
      {(marks) => (
        <div role="group" {...marks} className="flex flex-wrap gap-1">
          {days.map((day) => (
            <button
              key={day}
              type="button"
              aria-pressed={value.includes(day)}
              onClick={() => toggle(day)}
              className="h-8 min-w-8 rounded-md border border-line bg-field px-2 text-control tabular-nums transition-colors hover:bg-field-hover aria-pressed:border-primary aria-pressed:bg-primary-soft aria-pressed:text-primary"
            >
              {name(day)}
            </button>
          ))}
        </div>
      )}
    </Field>
  );
}
