import { atom } from "jotai";

export const startOfDay = (time: number) => new Date(time).setHours(0, 0, 0, 0);
/** Some days have 23 or 25 hours. */
export function addDays(day: number, count: number): number {
  const date = new Date(day);
  return date.setDate(date.getDate() + count);
}

const MINUTE_MS = 60_000;
const thisMinute = () => Math.floor(Date.now() / MINUTE_MS) * MINUTE_MS;

/** The current minute, for what has a place in the day. */
export const minuteAtom = atom(thisMinute());
minuteAtom.onMount = (set) => {
  const follow = () => set(thisMinute());
  follow();
  const timer = setInterval(follow, MINUTE_MS);
  window.addEventListener("focus", follow);
  return () => {
    clearInterval(timer);
    window.removeEventListener("focus", follow);
  };
};

/** The midnight with which today has begun. It changes while the page stays open. */
export const todayAtom = atom(startOfDay(Date.now()));
todayAtom.onMount = (set) => {
  let timer: number;
  const follow = () => {
    const today = startOfDay(Date.now());
    set(today);
    timer = window.setTimeout(follow, Math.max(addDays(today, 1) + 50 - Date.now(), 1000));
  };
  follow();
  // Timers stand still while the machine sleeps.
  window.addEventListener("focus", follow);
  return () => {
    clearTimeout(timer);
    window.removeEventListener("focus", follow);
  };
};
