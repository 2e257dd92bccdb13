import { useState } from "react";
import { sayAloud } from "../lib/say-aloud";
import { useOnLeaving } from "../lib/use-on-leaving";
import { TextField } from "./text-field";

interface NumberFieldProps {
  "aria-label"?: string;
  value: number;
  least?: number;
  most: number;
  unit: string;
  /** Called when the person has finished typing, and only with another number than `value`. */
  onChange(value: number): void;
}

/** A whole number that saves itself. One that is too small or too large becomes the nearest. */
export function NumberField({ value, least = 0, most, unit, onChange, ...label }: NumberFieldProps) {
  const [typed, setTyped] = useState<string>();

  function commit(): void {
    if (typed === undefined) return;
    setTyped(undefined);
    // An emptied field means 0, where that is possible.
    if (typed === "" && least > 0) return;
    const next = Math.min(most, Math.max(least, Number(typed)));
    if (next !== value) onChange(next);
    if (next !== Number(typed)) sayAloud(`已改为 ${next}${unit}`);
  }
  useOnLeaving(commit);

  return (
    <div className="tabular-nums [--field-width:88px] [&_input]:text-center">
      <TextField
        {...label}
        inputMode="numeric"
        trailing={unit}
        value={typed ?? String(value)}
        onChange={(text) => setTyped(text.replace(/\D/g, ""))}
        onSave={commit}
      />
    </div>
  );
}
