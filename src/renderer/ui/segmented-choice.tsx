/*
 * Draws the options as a row of buttons of which the chosen one is pressed. The value stays with
 * the caller, and a click only reports the one that was hit. The row is a single stop for the Tab
 * key, and keys pressed within it go to `moveFocus`.
 */
import type { ReactNode } from "react";
import { BusyLine } from "./busy-line";
import { Field } from "./field";
import { moveFocus } from "./move-focus";

interface SegmentedChoiceProps<Value extends string> {
  label?: string;
  description?: ReactNode;
  /** For a choice that nothing visible names. */
  "aria-label"?: string;
  /**
   * The values serve as React keys, so no two may be the same.
   */
  options: readonly { value: Value; label: string }[];
  value: Value | null;
  /**
   * Also called when the option that is already chosen is clicked.
   */
  onChange(value: Value): void;
  disabled?: boolean;
  /**
   * Clicks do nothing then, but unlike `disabled` it leaves the buttons able to hold the focus.
   */
  isBusy?: boolean;
}

/** A few options side by side, one of them chosen. */
export function SegmentedChoice<Value extends string>({ options, value, ...props }: SegmentedChoiceProps<Value>) {
  // False for null and for a value that is not among the options. The first button is then the Tab
  // stop, as -1 on all of them would shut the keyboard out.
  const hasValue = options.some((option) => option.value === value);
  return (
    <Field label={props.label} description={props.description} name={props["aria-label"]}>
      {(marks) => (
        <div
          role="toolbar"
          {...marks}
          aria-label={props["aria-label"]}
          aria-busy={props.isBusy || undefined}
          onKeyDown={moveFocus}
          className="flex w-fit max-w-full gap-px rounded-md bg-muted p-0.5"
        >
          {options.map((option, place) => (
            <button
              key={option.value}
              type="button"
              aria-pressed={option.value === value}
              tabIndex={option.value === value || (!hasValue && place === 0) ? 0 : -1}
              disabled={props.disabled}
              onClick={() => !props.isBusy && props.onChange(option.value)}
              className="relative flex h-7 min-w-0 items-center rounded-sm px-3 text-control text-muted-foreground transition-colors live:hover:text-foreground disabled:opacity-50 aria-pressed:bg-thumb aria-pressed:text-foreground aria-pressed:shadow-raised"
            >
              <span className="one-line">{option.label}</span>
              {props.isBusy && option.value === value && <BusyLine />}
            </button>
          ))}
        </div>
      )}
    </Field>
  );
}
