/*
 * Renders a group of radio buttons inside a `Field`, each with a label and, if given, a
 * description. The chosen value is held by the caller: a click only reports through `onChange`,
 * and the mark moves once the new `value` comes back. The texts for the whole group go to the
 * field, while ids made here tie each button to its own words.
 */
import { RadioGroup as Radix } from "radix-ui";
import { useId, type ReactNode } from "react";
import { Field } from "./field";

interface RadioChoiceProps<Value extends string> {
  label?: string;
  /**
   * About the group as a whole; each option can have a description of its own.
   */
  description?: ReactNode;
  "aria-label"?: string;
  options: readonly {
    /**
     * Must be unique within the group, as it is also the key of the row and part of its element
     * ids.
     */
    value: Value;
    label: string;
    description?: string;
    /**
     * Dims this row alone and keeps the pointer off it; `disabled` on the group does so for all
     * rows.
     */
    disabled?: boolean;
    /**
     * "danger" colours only the label, not the description.
     */
    tone?: "neutral" | "danger";
  }[];
  /**
   * Null leaves every button unchecked.
   */
  value: Value | null;
  onChange(value: Value): void;
  disabled?: boolean;
}

/** One of a few options that need a word of explanation; without one a `SegmentedChoice` is smaller. */
export function RadioChoice<Value extends string>({
  options,
  value,
  onChange,
  disabled,
  ...text
}: RadioChoiceProps<Value>) {
  // Keeps the ids of two groups apart even if they offer the same values. The button is named by
  // the label's id alone, because the surrounding label element also holds the description, which
  // would otherwise become part of the name.
  const id = useId();
  return (
    <Field label={text.label} description={text.description} name={text["aria-label"]}>
      {(marks) => (
        <Radix.Root
          {...marks}
          aria-label={text["aria-label"]}
          value={value}
          onValueChange={(next) => onChange(next as Value)}
          disabled={disabled}
          className="flex w-full flex-col gap-1"
        >
          {options.map((option) => (
            <label
              key={option.value}
              className="flex items-start gap-2 rounded-md px-2 py-1.5 text-control transition-colors hover:bg-hover has-disabled:pointer-events-none has-disabled:opacity-50"
            >
              <Radix.Item
                value={option.value}
                disabled={option.disabled}
                aria-labelledby={`${id}-${option.value}`}
                aria-describedby={option.description && `${id}-${option.value}-description`}
                className="mt-0.5 flex size-4 shrink-0 items-center justify-center rounded-full border border-outline bg-field transition-colors data-[state=checked]:border-primary data-[state=checked]:bg-primary"
              >
                <Radix.Indicator className="size-1.5 rounded-full bg-primary-foreground" />
              </Radix.Item>
              <span className="min-w-0 wrap-anywhere">
                <span id={`${id}-${option.value}`} className={option.tone === "danger" ? "block text-danger" : "block"}>
                  {option.label}
                </span>
                {option.description && (
                  <span id={`${id}-${option.value}-description`} className="block text-caption text-muted-foreground">
                    {option.description}
                  </span>
                )}
              </span>
            </label>
          ))}
        </Radix.Root>
      )}
    </Field>
  );
}
