/**
 * Times as agents read and write them: with date, weekday and clock. They know what time it is in words, and reckoning in
 * milliseconds they end up in another year.
 */
import { DateTime } from "luxon";
import { isWholeDay } from "../calendar-day";
import { isRecord, isTime } from "../foreign-input";
import { beginningOfDay } from "../other-clocks";

const WEEKDAYS = "一二三四五六日";
export const WRITTEN_TIME = "2026-12-31 周四 09:00";

const weekdayOf = ({ weekday }: DateTime) => `周${WEEKDAYS[weekday - 1]}`;
const dayOf = (moment: DateTime) => `${moment.toFormat("yyyy-MM-dd")} ${weekdayOf(moment)}`;

export function writeTime(time: number, zone = "system"): string {
  const moment = DateTime.fromMillis(time, { zone });
  return `${dayOf(moment)} ${moment.toFormat(moment.second ? "HH:mm:ss" : "HH:mm")}`;
}

const writeDay = (time: number) => dayOf(DateTime.fromMillis(time));

const writeDueTime = (time: number) => (isWholeDay(time) ? writeDay : writeTime)(time);

const FORM =
  /^(\d{4}) *[-/.年] *(\d\d?) *[-/.月] *(\d\d?) *日? *(?:\(?(?:周|星期)([一二三四五六日天])\)?)?(?:(?:^|[ T,]*)(\d\d?):(\d\d)(?::(\d\d)(?:\.\d+)?)?)? *(Z|[+-]\d\d:?\d\d)?$/i;

interface ReadingRules {
  /** In which the clock is meant, unless the text says another. */
  zone?: string | undefined;
  /** What a date without a clock means. */
  dateAlone?: "beginning" | "end" | "refused";
}

/** Throws what the agent has to put right: also a weekday that the date does not have. */
export function readTime(text: string, { zone = "system", dateAlone = "beginning" }: ReadingRules = {}): number {
  const [, year, month, day, weekday, hour, minute, second, offset] = FORM.exec(text.normalize("NFKC").trim()) ?? [];
  if (!year) throw new Error(`看不懂时间“${text}”，请写成“${WRITTEN_TIME}”这样的形式`);
  if (!hour && dateAlone === "refused") throw new Error(`时间“${text}”没有写明几点几分`);
  const parts = { year, month, day, hour, minute, second };
  const numbers = Object.fromEntries(Object.entries(parts).map(([name, part = "0"]) => [name, Number(part)]));
  const moment = DateTime.fromObject(numbers, { zone: offset ? `UTC${offset.replace(/^Z$/i, "")}` : zone });
  // Where clocks are put forward, an hour is missing, and some days begin after midnight.
  const isThere = moment.isValid && (!hour || moment.hour === numbers["hour"]);
  if (!isThere || !isTime(+moment)) throw new Error(`没有“${text}”这个时间`);
  if (weekday && weekdayOf(moment) !== `周${weekday.replace("天", "日")}`) {
    throw new Error(`${moment.toFormat("yyyy-MM-dd")} 是${weekdayOf(moment)}，不是周${weekday}，请核对日期`);
  }
  return +(hour ? moment : beginningOfDay(dateAlone === "end" ? moment.plus({ days: 1 }) : moment));
}

/** Only seconds are written: a record's own time is also meant when an agent repeats it. */
export const isSameWritten = (one: number, other: number) => Math.floor(one / 1000) === Math.floor(other / 1000);

/** For what only makes sense ahead of us. `what` names it. */
export function assertAhead(what: string, time: number, now = Date.now()): void {
  if (time <= now) throw new Error(`${what}（${writeTime(time)}）已经过去，现在是 ${writeTime(now)}`);
}

interface WritingRules {
  zone?: string | undefined;
  /** Fields that stay numbers, since the agent has to give them back as they are. */
  exact?: readonly string[];
}

/** A record as an agent is given it. */
export function withWrittenTimes(value: unknown, rules: WritingRules = {}): unknown {
  if (Array.isArray(value)) return value.map((entry) => withWrittenTimes(entry, rules));
  if (!isRecord(value)) return value;
  const written = (name: string, field: unknown) => {
    if (!/(?:At|Until)$/.test(name) || !isTime(field)) return withWrittenTimes(field, rules);
    if (rules.exact?.includes(name)) return field;
    if (value["allDay"] === true && name === "startAt") return writeDay(field);
    // It ends at the midnight after its last day.
    if (value["allDay"] === true && name === "endAt") return writeDay(Math.max(field - 1, Number(value["startAt"])));
    return name === "dueAt" ? writeDueTime(field) : writeTime(field, rules.zone);
  };
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, written(name, field)]));
}
