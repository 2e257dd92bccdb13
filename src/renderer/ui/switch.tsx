/*
 * Draws a controlled switch: a press calls `onChange`, and the thumb moves once the caller passes
 * the new `checked`. Field supplies marks for the element, spread after the caller's props so that
 * they win where both set the same one.
 */
import { Switch as Radix } from "radix-ui";
import { Field } from "./field";
import { Spinner } from "./spinner";

interface SwitchProps {
  /** For a switch that no row names. */
  "aria-label"?: string;
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
  /**
   * Unlike `disabled` it leaves the switch focusable; presses are dropped and the thumb shows a
   * spinner meanwhile.
   */
  isBusy?: boolean;
}

/** On or off, in force at once. */
export function Switch({ checked, onChange, isBusy = false, ...props }: SwitchProps) {
  return (
    <Field name={props["aria-label"]}>
      {(marks) => (
        <Radix.Root
          {...props}
          {...marks}
          checked={checked}
          onCheckedChange={(next) => !isBusy && onChange(next)}
          aria-busy={isBusy || undefined}
          className="h-5 w-8.5 shrink-0 rounded-full bg-outline/60 p-0.5 transition-colors live:hover:bg-outline/80 disabled:opacity-50 data-[state=checked]:bg-primary live:data-[state=checked]:hover:bg-primary-hover"
        >
          <Radix.Thumb className="flex size-4 items-center justify-center rounded-full bg-knob text-primary shadow-raised transition-transform duration-150 data-[state=checked]:translate-x-3.5">
            {isBusy && (
              <span className="flex animate-appear-late *:size-3">
                <Spinner />
              </span>
            )}
          </Radix.Thumb>
        </Radix.Root>
      )}
    </Field>
  );
}
