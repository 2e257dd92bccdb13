import { triggerOf, type Start } from "@riziro/shared/reminder-times";

const [HOUR, DAY] = [60, 24 * 60];

/** Minutes before the start. Who plans a whole day is reminded at an hour at which people are awake. */
const usual = {
  timed: [0, 5, 15, 30, HOUR, DAY],
  wholeDay: [-9 * HOUR, 6 * HOUR, 15 * HOUR],
};
const wholeDayTexts: Readonly<Record<number, string>> = {
  [-9 * HOUR]: "当天 9:00",
  [6 * HOUR]: "前一天 18:00",
  [15 * HOUR]: "前一天 9:00",
};

interface Remindable extends Start {
  reminders: readonly number[];
}

/** What can be chosen, and what somebody has chosen in another way. One whose time is over would ring at once. */
export function reminderChoices(event: Remindable, now: number) {
  const { allDay, reminders: chosen } = event;
  const offered = (allDay ? usual.wholeDay : usual.timed).filter(
    (minutes) => chosen.includes(minutes) || triggerOf(event, minutes) > now,
  );
  return [...offered, ...chosen.filter((minutes) => !offered.includes(minutes))].map((minutes) => ({
    id: minutes,
    label: (allDay && wholeDayTexts[minutes]) || reminderText(minutes),
  }));
}

function reminderText(minutes: number): string {
  if (minutes === 0) return "开始时";
  const length = Math.abs(minutes);
  const [count, unit] =
    length % DAY === 0 ? [length / DAY, "天"] : length % HOUR === 0 ? [length / HOUR, "小时"] : [length, "分钟"];
  return `${count} ${unit}${minutes < 0 ? "后" : "前"}`;
}

/** Reminders go with the start: at another time of day those of the other kind would ring at midnight. */
export const remindersFor = (allDay: boolean, chosen: readonly number[]): number[] =>
  chosen.length === 0 ? [] : [allDay ? usual.wholeDay[0]! : usual.timed[2]!];
