/*
 * Offers a plan date through shortcuts, a button that clears it, and fields for any other day or a
 * time. It keeps no date of its own: each choice goes to `onChange`, and undefined stands for no
 * date.
 */
import { addDays } from "@riziro/shared/calendar-day";
import { CalendarDays } from "lucide-react";
import { Button } from "../../../ui/button";
import { Popover } from "../../../ui/popover";
import { DateFields } from "../date-fields";
import { formatPlanDateLabel } from "../plan-date";

interface PlanDatePickerProps {
  today: number;
  value: number | undefined;
  onChange(dueAt: number | undefined): void;
}

export function PlanDatePicker({ today, value, onChange }: PlanDatePickerProps) {
  // On a Wednesday (3) this adds (8 - 3) % 7 = 5 days, and on a Sunday (0) 8 % 7 = 1. On a Monday
  // the remainder is 0, so `|| 7` moves on a week instead of choosing today.
  const nextMonday = addDays(today, (8 - new Date(today).getDay()) % 7 || 7);
  // A shortcut shows as pressed only when the value is exactly its day's number, so a date with
  // another time of day marks none.
  const choices = [
    { label: "今天", day: today },
    { label: "明天", day: addDays(today, 1) },
    { label: "下周一", day: nextMonday },
  ];
  return (
    <Popover label="计划日期" trigger={<Button icon={<CalendarDays />}>{formatPlanDateLabel(value, today)}</Button>}>
      <div className="flex flex-col gap-3">
        <div className="flex flex-wrap gap-1.5">
          {choices.map(({ label, day }) => (
            <Button key={label} size="small" aria-pressed={value === day} onClick={() => onChange(day)}>
              {label}
            </Button>
          ))}
          <Button size="small" kind="quiet" disabled={value === undefined} onClick={() => onChange(undefined)}>
            清除
          </Button>
        </div>
        <DateFields label="计划" value={value} isTimeOptional onChange={onChange} />
      </div>
    </Popover>
  );
}
