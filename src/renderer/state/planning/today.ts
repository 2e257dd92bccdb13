import { startOfDay } from "@riziro/shared/calendar-day";
import { atom } from "jotai";

const MINUTE_MS = 60_000;
const thisMinute = () => Math.floor(Date.now() / MINUTE_MS) * MINUTE_MS;

/** The current minute, for what has a place in the day. */
export const minuteAtom = atom(thisMinute());
minuteAtom.onMount = (set) => {
  let timer: number;
  function follow(): void {
    clearTimeout(timer);
    set(thisMinute());
    // Timers stand still while the machine sleeps, so none is set for a whole night.
    timer = window.setTimeout(follow, thisMinute() + MINUTE_MS + 20 - Date.now());
  }
  follow();
  window.addEventListener("focus", follow);
  return () => {
    clearTimeout(timer);
    window.removeEventListener("focus", follow);
  };
};

/** The beginning of today. It changes while the page stays open. */
export const todayAtom = atom((get) => startOfDay(get(minuteAtom)));
