/*
 * Edits one timestamp, held by the parent, through a day field and a time field. A new day takes
 * the shown clock time along, and a new time is set on the day of `value`. Without a value the
 * time field is disabled, so the day comes first.
 */
import { isWholeDay, startOfDay } from "@riziro/shared/calendar-day";
import { DateField } from "../../ui/date-field";
import { TimeField } from "../../ui/time-field";
import { atClockTime, clockTime } from "./plan-date";

interface DateFieldsProps {
  /** "开始" for a start, for example. */
  label: string;
  value: number | undefined;
  /** Only the day is chosen. */
  isDay?: boolean;
  /** The time may be left out. */
  isTimeOptional?: boolean;
  onChange(time: number): void;
}

/** A day, and a time of it. */
export function DateFields({ label, value, isDay = false, isTimeOptional = false, onChange }: DateFieldsProps) {
  // Where the time is optional, midnight stands for "no time": 09:30 shows as such, 00:00 as an
  // empty field. Clearing the field sends 00:00, which reads as empty again.
  const hasTime = value !== undefined && !(isTimeOptional && isWholeDay(value));
  const time = hasTime ? clockTime(value) : "";
  return (
    <div role="group" aria-label={`选择${label}日期时间`} className="flex gap-2">
      <div className="min-w-0 flex-1">
        <DateField
          aria-label={`选择${label}日期`}
          value={value}
          onChange={(day) => onChange(isDay || !time ? day : atClockTime(day, time))}
        />
      </div>
      {!isDay && (
        <div className="w-20 shrink-0">
          <TimeField
            aria-label={`选择${label}时间`}
            value={time}
            isOptional={isTimeOptional}
            disabled={value === undefined}
            onChange={(next) => value !== undefined && onChange(atClockTime(startOfDay(value), next || "00:00"))}
          />
        </div>
      )}
    </div>
  );
}
