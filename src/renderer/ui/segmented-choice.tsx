import { useId } from "react";

interface SegmentedChoiceProps<Value extends string> {
  /** What is chosen here, for screen readers. */
  label: string;
  options: readonly { value: Value; label: string }[];
  value: Value;
  onChoose(value: Value): void;
  isBusy?: boolean;
}

/** A few options side by side, one of them chosen. */
export function SegmentedChoice<Value extends string>(props: SegmentedChoiceProps<Value>) {
  const name = useId();
  return (
    <div role="radiogroup" aria-label={props.label} aria-busy={props.isBusy} className="flex rounded-md bg-muted p-0.5">
      {props.options.map(({ value, label }) => (
        <label
          key={value}
          className="cursor-pointer rounded-sm px-3 py-1 text-control text-muted-foreground transition-colors hover:text-foreground has-checked:bg-popover has-checked:text-foreground has-checked:shadow-raised has-focus-visible:outline-2 has-focus-visible:outline-ring"
        >
          <input
            type="radio"
            className="sr-only"
            name={name}
            checked={value === props.value}
            onChange={() => props.onChoose(value)}
          />
          {label}
        </label>
      ))}
    </div>
  );
}
