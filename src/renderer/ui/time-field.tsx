import { useState } from "react";
import { TextField } from "./text-field";
import { readClockTime } from "./clock-time";

interface TimeFieldProps {
  "aria-label": string;
  /** "HH:MM", or empty. */
  value: string;
  disabled?: boolean;
  /** Hears of no time that is none, and of the empty text only when `isOptional`. */
  onChange(time: string): void;
  isOptional?: boolean;
}

/** A time of the day, written as people write it: 9:30, 0930 or 9. */
export function TimeField({ value, onChange, isOptional = false, ...props }: TimeFieldProps) {
  const [written, setWritten] = useState<string | null>(null);
  function take(): void {
    if (written === null) return;
    const time = written.trim() === "" && isOptional ? "" : readClockTime(written);
    setWritten(null);
    if (time !== undefined && time !== value) onChange(time);
  }
  return (
    <TextField
      {...props}
      placeholder={isOptional ? "全天" : "09:00"}
      maxLength={5}
      value={written ?? value}
      onChange={setWritten}
      onSave={take}
    />
  );
}
