import { Switch as Radix } from "radix-ui";
import { Field } from "./field";

interface SwitchProps {
  /** For a switch that no row names. */
  "aria-label"?: string;
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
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
          className="group h-5 w-8.5 shrink-0 rounded-full bg-outline/60 p-0.5 transition-colors hover:bg-outline/80 disabled:pointer-events-none disabled:opacity-50 data-[state=checked]:bg-primary data-[state=checked]:hover:bg-primary-hover"
        >
          <Radix.Thumb className="block size-4 rounded-full bg-knob shadow-raised transition-transform duration-150 group-active:scale-95 data-[state=checked]:translate-x-3.5" />
        </Radix.Root>
      )}
    </Field>
  );
}
