import { plainSigns } from "../lib/typed-number";

const partsOfHour: Readonly<Record<string, string>> = { 半: "30", 一刻: "15", 三刻: "45", 整: "" };
const digits = "零一二三四五六七八九";

/** "二十五" and what is smaller is as much as a clock needs. */
function inDigits(word: string): string {
  const [ones = "", tens = "零"] = word.split("十").reverse();
  return String(10 * digits.indexOf(tens || "一") + digits.indexOf(ones || "零"));
}

const asWritten =
  /^(?<named>凌晨|清晨|早上|早晨|上午|中午|下午|傍晚|晚上|夜里)?\s*(?<hour>\d{1,2})(?:[:.点时]?(?<minute>\d{2})分?|[点时])?\s*(?<half>am|pm)?$/i;

/** "HH:MM" for what people write as a time of the day; undefined for everything else. */
export function readClockTime(text: string): string | undefined {
  const plain = plainSigns(text)
    .replace(/半|一刻|三刻|整/, (part) => partsOfHour[part]!)
    .replaceAll("两", "二")
    .replace(/[一二三四五六七八九十]+/g, inDigits);
  const { named, hour, minute = "00", half = named } = asWritten.exec(plain)?.groups ?? {};
  const hours = hourOfDay(Number(hour), half?.toLowerCase());
  return hours <= 23 && Number(minute) <= 59 ? `${String(hours).padStart(2, "0")}:${minute}` : undefined;
}

function hourOfDay(hour: number, half: string | undefined): number {
  if (!half || hour > 12) return hour;
  if (/^(下午|傍晚|pm)$/.test(half)) return (hour % 12) + 12;
  // Noon is around twelve; "晚上12点" is midnight, and "晚上1点" comes after it.
  if (half === "中午") return hour < 10 ? hour + 12 : hour;
  if (/^(晚上|夜里)$/.test(half)) return hour === 12 ? 0 : hour < 5 ? hour : hour + 12;
  return /^(凌晨|am)$/.test(half) ? hour % 12 : hour;
}
