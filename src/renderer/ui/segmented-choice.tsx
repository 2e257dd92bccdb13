import type { ReactNode } from "react";
import { Field } from "./field";

interface SegmentedChoiceProps<Value extends string> {
  label?: string;
  description?: ReactNode;
  /** For a choice that nothing visible names. */
  "aria-label"?: string;
  options: readonly { value: Value; label: string }[];
  value: Value | null;
  onChange(value: Value): void;
  disabled?: boolean;
  isBusy?: boolean;
}

/** A few options side by side, one of them chosen. */
export function SegmentedChoice<Value extends string>(props: SegmentedChoiceProps<Value>) {
  return (
    <Field label={props.label} description={props.description} name={props["aria-label"]}>
      {(marks) => (
        <div
          role="group"
          aria-label={props["aria-label"]}
          {...marks}
          aria-busy={props.isBusy || undefined}
          className="flex w-fit max-w-full rounded-md bg-muted p-0.5"
        >
          {props.options.map(({ value, label }) => (
            <button
              key={value}
              type="button"
              aria-pressed={value === props.value}
              disabled={props.disabled}
              onClick={() => !props.isBusy && props.onChange(value)}
              className="min-w-0 truncate rounded-sm px-3 py-1 text-control text-muted-foreground transition-colors hover:text-foreground disabled:pointer-events-none disabled:opacity-50 aria-pressed:bg-thumb aria-pressed:text-foreground aria-pressed:shadow-raised"
            >
              {label}
            </button>
          ))}
        </div>
      )}
    </Field>
  );
}
