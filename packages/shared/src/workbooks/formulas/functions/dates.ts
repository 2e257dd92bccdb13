/*
 * Works out dates and times from serial numbers, in which the whole part counts days and the rest
 * is the time of day. `ofDay` and `ofTime` turn plain calculations into functions that also answer
 * lists: the first passes on a whole day, the second the seconds since midnight. Where years and
 * months matter, a serial is taken apart with `dayOf` and put together again with `serialOf`. The
 * functions for working days take their arguments unwrapped, since their holidays are one list for
 * the whole answer and not items to answer one by one.
 */
import { addMonths, dayOf, lastDayOf, serialOf, weekdayOf } from "../calendar";
import type { Argument } from "../lists";
import { exact, fault, numberIn, numberOf, textOf, Unsure, type Value } from "../values";
import { allOf, asRange, numbersIn, ofValues, type Works } from "./given";

function dayGiven(value: Value): number {
  const serial = Math.floor(numberOf(value));
  if (serial < 0) throw fault("#NUM!");
  return serial;
}

/**
 * Only the first value is checked and cut to a whole day; the others are merely made numbers, so
 * each calculation cuts them itself where it has to.
 */
const ofDay = (work: (serial: number, ...others: number[]) => number) =>
  ofValues((value = null, ...others) => work(dayGiven(value), ...others.map(numberOf)));

const secondsOf = (value: Value) => {
  const time = numberOf(value);
  if (time < 0) throw fault("#NUM!");
  // The last remainder is for times just before midnight: 0.999999 rounds to 86400 seconds, which
  // would otherwise give hour 24.
  return Math.round((time % 1) * 86_400) % 86_400;
};

const ofTime = (work: (seconds: number) => number) => ofValues((value = null) => work(secondsOf(value)));

/** Whole years, months or days between two days. */
function between(first: number, last: number, unit: string): number {
  if (first > last) throw fault("#NUM!");
  const [from, to] = [dayOf(first), dayOf(last)];
  // A month that is not full yet is taken off: from 31 January to 1 March it is 2 - 1 = 1.
  const months = (to.year - from.year) * 12 + to.month - from.month - Number(to.day < from.day);
  switch (unit.toUpperCase()) {
    case "Y":
      return Math.trunc(months / 12);
    case "M":
      return months;
    case "D":
      return last - first;
    case "YM":
      return months % 12;
    case "YD":
      // The first day is moved on by the full years. From 15 March 2020 to 10 March 2022 that is
      // one, so the days count from 15 March 2021, which gives 360.
      return last - serialOf(from.year + Math.trunc(months / 12), from.month, from.day);
    case "MD":
      if (to.day < from.day && from.day > lastDayOf(to.year, to.month - 1)) throw new Unsure("Nobody agrees on this.");
      // Missing days are borrowed from the month before the last day: from 20 January to 5 March
      // 2023 it is 5 + 28 - 20 = 13. If that month is too short to have the first day at all, the
      // line above has already given up.
      return to.day >= from.day ? to.day - from.day : to.day + lastDayOf(to.year, to.month - 1) - from.day;
    default:
      throw fault("#NUM!");
  }
}

/** By the numbers that choose them: which days are free, from Monday on. */
function freeDays(weekend: Value): boolean[] {
  if (typeof weekend === "string") return [...weekend].map((sign) => sign === "1");
  const kind = weekend === null ? 1 : numberOf(weekend);
  // Places count from Monday as 0. Kind 1 gives 5 and 6, Saturday and Sunday; kinds above 10 free
  // a single day, so 11 gives 6, the Sunday.
  const free = kind > 10 ? [(kind - 5) % 7] : [(kind + 4) % 7, (kind + 5) % 7];
  return Array.from({ length: 7 }, (_, day) => free.includes(day));
}

function worksOn(weekend: Argument | undefined, holidays: Argument | undefined): (serial: number) => boolean {
  const free = freeDays(weekend?.value() ?? null);
  // A week without any working day has to be refused, or `workdayAfter` would never come to an
  // end. The length catches texts that do not have one sign for each day.
  if (free.length !== 7 || free.every(Boolean)) throw fault("#VALUE!");
  // Taken as a range, so that texts among the holidays are passed over. Times are cut off because
  // whole days are looked up.
  const off = new Set(holidays ? numbersIn([asRange(holidays)]).map(Math.floor) : []);
  return (serial) => !free[(weekdayOf(serial) + 6) % 7] && !off.has(serial);
}

function workdays(first: Argument, last: Argument, weekend?: Argument, holidays?: Argument): Value {
  const works = worksOn(weekend, holidays);
  const [from, to] = [dayGiven(first.value()), dayGiven(last.value())];
  let count = 0;
  // Both ends count, so Monday to Friday is 5. With the days the other way round the count is
  // negative.
  for (let day = Math.min(from, to); day <= Math.max(from, to); day++) count += Number(works(day));
  return from > to ? -count : count;
}

function workdayAfter(first: Argument, count: Argument, weekend?: Argument, holidays?: Argument): Value {
  const works = worksOn(weekend, holidays);
  const days = Math.trunc(numberOf(count.value()));
  let day = dayGiven(first.value());
  // The day moves before it is counted, so the first one never counts: one day after a Friday
  // passes Saturday and Sunday and ends on Monday. A count of 0 gives back the first day, even a
  // free one.
  for (let left = Math.abs(days); left > 0; left -= Number(works(day))) day += Math.sign(days);
  return day;
}

/** Every month has 30 days, and every year 360. */
function days360(first: number, last: number, isEuropean: boolean): number {
  const [from, to] = [dayOf(first), dayOf(last)];
  const [isLastOfFebruary, endsThere] = [from, to].map(
    ({ year, month, day }) => month === 2 && day === lastDayOf(year, 2),
  );
  if (isLastOfFebruary && endsThere && !isEuropean) throw new Unsure("Nobody agrees on this.");
  // The start never lies beyond the 30th, and outside the European way the end of February counts
  // as the 30th too.
  const start = from.day === 31 || (!isEuropean && isLastOfFebruary) ? 30 : from.day;
  // An end on the 31st stays if the start is before the 30th: 15 January to 31 March is 60 + 31 -
  // 15 = 76, but 75 in the European way.
  const isRolled = to.day === 31 && !isEuropean && start < 30;
  const end = to.day === 31 && !isRolled ? 30 : to.day;
  return (to.year - from.year) * 360 + (to.month - from.month) * 30 + end - start;
}

/** By how a year is counted: 0 and 4 have months of 30 days, 1 has as many days as the years in question. */
function yearsBetween(first: number, last: number, kind: number): number {
  if (kind === 0 || kind === 4) return days360(first, last, kind === 4) / 360;
  if (kind === 2 || kind === 3) return (last - first) / (kind === 2 ? 360 : 365);
  if (kind !== 1) throw fault("#NUM!");
  const [from, to] = [dayOf(first).year, dayOf(last).year];
  if (last > addMonths(first, 12)) {
    // Beyond one year the divisor is the mean length of all calendar years touched. From 1 January
    // 2020 to 1 January 2022 it is 1096 / 3, so 731 days give about 2.0009.
    return (last - first) / ((serialOf(to + 1, 1, 1) - serialOf(from, 1, 1)) / (to - from + 1));
  }
  const leapDays = [from, to].filter((year) => lastDayOf(year, 2) === 29).map((year) => serialOf(year, 2, 29));
  // Within one calendar year its own length decides; across two, whether a 29th of February lies
  // between the days.
  const isLeap = from === to ? leapDays.length > 0 : leapDays.some((day) => first <= day && day <= last);
  return (last - first) / (isLeap ? 366 : 365);
}

/** From the week in which the year begins, or from its first with four days. */
function weekOf(serial: number, kind: number): number {
  const { year } = dayOf(serial);
  if (kind === 21) {
    // A week belongs to the year of its Thursday. For Friday, 1 January 2021, that is 31 December
    // 2020, so the week is number 53.
    const thursday = serial - ((weekdayOf(serial) + 6) % 7) + 3;
    return Math.floor((thursday - serialOf(dayOf(thursday).year, 1, 1)) / 7) + 1;
  }
  const firstDay = kind === 2 ? 1 : kind > 10 ? (kind - 10) % 7 : 0;
  const first = serialOf(year, 1, 1);
  // The days of the first week that lie before 1 January are added, so that the number changes on
  // `firstDay`. In 2021, with weeks from Sunday, these are 5: 2 January is still in week 1, and 3
  // January begins week 2.
  return Math.floor((serial - first + ((weekdayOf(first) - firstDay + 7) % 7)) / 7) + 1;
}

const today = () => serialOf(new Date().getFullYear(), new Date().getMonth() + 1, new Date().getDate());

const written = (isDate: boolean) =>
  ofValues((value = null) => {
    const moment = numberIn(textOf(value));
    // Without a sign that parts dates or times, a plain number such as "45" would pass for a day.
    if (moment === undefined || !/[-/:年]/.test(textOf(value))) throw fault("#VALUE!");
    return isDate ? Math.floor(moment) : exact(moment % 1);
  });

export const dates: Works = {
  ...allOf(ofDay, {
    YEAR: (serial) => dayOf(serial).year,
    MONTH: (serial) => dayOf(serial).month,
    DAY: (serial) => dayOf(serial).day,
    WEEKDAY(serial, kind = 1) {
      if (kind === 3) return (weekdayOf(serial) + 6) % 7;
      // NaN marks an unknown kind, as 0 is a real answer here and means Sunday.
      const first = kind === 1 ? 0 : kind === 2 ? 1 : kind > 10 && kind < 18 ? (kind - 10) % 7 : Number.NaN;
      if (Number.isNaN(first)) throw fault("#NUM!");
      return ((weekdayOf(serial) - first + 7) % 7) + 1;
    },
    WEEKNUM: (serial, kind = 1) => weekOf(serial, kind),
    ISOWEEKNUM: (serial) => weekOf(serial, 21),
    EDATE: (serial, months) => addMonths(serial, months!),
    EOMONTH(serial, months) {
      const { year, month } = dayOf(serial);
      // Day 0 of the month after the wanted one is the last day of the wanted one.
      return serialOf(year, month + Math.trunc(months!) + 1, 0);
    },
    // `ofDay` has cut only the later day, which comes first here, so the earlier one is cut on its
    // own.
    DAYS: (last, first) => last - Math.floor(first!),
  }),
  ...allOf(ofTime, {
    HOUR: (seconds) => Math.floor(seconds / 3600),
    MINUTE: (seconds) => Math.floor(seconds / 60) % 60,
    SECOND: (seconds) => seconds % 60,
  }),
  DATE: ofValues((...parts) => {
    const [year = 0, month = 1, day = 1] = parts.map((part) => Math.trunc(numberOf(part)));
    return serialOf(year, month, day);
  }),
  TIME: ofValues((...parts) => {
    const [hours = 0, minutes = 0, seconds = 0] = parts.map((part) => Math.trunc(numberOf(part)));
    // Full days fall away: 25 hours give 1/24, one o'clock.
    return ((hours * 3600 + minutes * 60 + seconds) / 86_400) % 1;
  }),
  TODAY: today,
  // Goes by the local clock in whole minutes; seconds are left out.
  NOW: () => today() + (new Date().getHours() * 60 + new Date().getMinutes()) / 1440,
  DATEDIF: ofValues((first = null, last = null, unit = null) => between(dayGiven(first), dayGiven(last), textOf(unit))),
  DAYS360: ofValues((first = null, last = null, isEuropean = false) =>
    days360(dayGiven(first), dayGiven(last), Boolean(isEuropean)),
  ),
  YEARFRAC: ofValues((first = null, last = null, kind = 0) => {
    // Put in order first, since `yearsBetween` expects the earlier day in front.
    const [from, to] = [dayGiven(first), dayGiven(last)].toSorted((a, b) => a - b);
    return yearsBetween(from!, to!, numberOf(kind));
  }),
  DATEVALUE: written(true),
  TIMEVALUE: written(false),
  NETWORKDAYS: ([first, last, holidays]) => workdays(first!, last!, undefined, holidays),
  "NETWORKDAYS.INTL": ([first, last, weekend, holidays]) => workdays(first!, last!, weekend, holidays),
  WORKDAY: ([first, count, holidays]) => workdayAfter(first!, count!, undefined, holidays),
  "WORKDAY.INTL": ([first, count, weekend, holidays]) => workdayAfter(first!, count!, weekend, holidays),
};
