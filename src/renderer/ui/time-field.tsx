import { readClockTime } from "./clock-time";
import { TextField } from "./text-field";
import { useTypedValue, type ReadText } from "./typed-value";

interface TimeFieldProps {
  "aria-label": string;
  /** "HH:MM", or empty. */
  value: string;
  disabled?: boolean;
  /** Hears of the empty text only when `isOptional`. */
  onChange(time: string): void;
  isOptional?: boolean;
}

/** A time of the day, written as people write it: 9:30, 0930, 9 or 下午6点. */
export function TimeField({ value, onChange, isOptional = false, ...props }: TimeFieldProps) {
  function read(text: string): ReadText<string> {
    const time = text.trim() === "" ? (isOptional ? "" : value) : readClockTime(text);
    if (time === undefined) return { problem: "请写成 18:30" };
    return { value: time === value ? undefined : time };
  }
  const typed = useTypedValue({ shown: value, read, take: onChange });
  return <TextField {...props} placeholder={isOptional ? "全天" : "09:00"} maxLength={10} {...typed} />;
}
