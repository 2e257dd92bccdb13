import { readNumber, type NumberRange } from "./read-number";
import { TextField } from "./text-field";
import { useTypedValue } from "./typed-value";

interface NumberFieldProps extends NumberRange {
  "aria-label"?: string;
  value: number;
  /** Called when the person has finished typing, and only with another number than `value`. */
  onChange(value: number): void;
}

/** A number that saves itself. */
export function NumberField({ value, onChange, least, most, hasDecimals, unit, ...label }: NumberFieldProps) {
  const typed = useTypedValue({
    shown: String(value),
    read: (text) => readNumber(text, value, { least, most, hasDecimals, unit }),
    take: onChange,
  });
  return (
    <div className="tabular-nums [--field-width:88px] [&_input]:text-center">
      <TextField {...label} inputMode={hasDecimals ? "decimal" : "numeric"} trailing={unit} {...typed} />
    </div>
  );
}
