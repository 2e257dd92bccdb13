/*
 * Draws a checkbox with its label and an optional description under it. The caller holds the
 * state: what is passed as checked is shown, and a press only reports the wanted value through
 * onChange, so nothing changes until the caller passes it back.
 */
import { Check, Minus } from "lucide-react";
import { Checkbox as Radix } from "radix-ui";
import { useId, type ReactNode } from "react";

interface CheckboxProps {
  label: ReactNode;
  description?: string;
  /** `mixed` when only some of what it stands for is chosen. */
  checked: boolean | "mixed";
  /**
   * Gets a plain boolean, not the third state: Radix goes from indeterminate to true, so a press
   * on a mixed box reports true.
   */
  onChange(checked: boolean): void;
  disabled?: boolean;
}

/** Takes part in a form that is sent later; what is in force at once is a `Switch`. */
export function Checkbox({ label, description, checked, onChange, disabled }: CheckboxProps) {
  // Ties the label and the description to the box; useId keeps it distinct when several checkboxes
  // stand on one page.
  const id = useId();
  return (
    <div className={`flex items-start gap-2 text-control ${disabled ? "opacity-50" : ""}`}>
      <Radix.Root
        id={id}
        aria-describedby={description && `${id}-description`}
        checked={checked === "mixed" ? "indeterminate" : checked}
        onCheckedChange={(next) => onChange(next === true)}
        disabled={disabled}
        className="mt-0.5 flex size-4 shrink-0 items-center justify-center rounded-xs border border-outline bg-field text-primary-foreground transition-colors hover:border-foreground data-[state=checked]:border-primary data-[state=checked]:bg-primary data-[state=indeterminate]:border-primary data-[state=indeterminate]:bg-primary"
      >
        <Radix.Indicator className="*:size-3 *:stroke-3">{checked === "mixed" ? <Minus /> : <Check />}</Radix.Indicator>
      </Radix.Root>
      <div className="min-w-0">
        <label htmlFor={id} className="block wrap-anywhere">
          {label}
        </label>
        {description && (
          <p id={`${id}-description`} className="text-caption wrap-anywhere text-muted-foreground">
            {description}
          </p>
        )}
      </div>
    </div>
  );
}
