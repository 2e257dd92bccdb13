/*
 * Joins a single-line input to Field and to the saving keys. What is typed passes through
 * useSavingKeys on its way to the caller, while Field gets the label, description and error and
 * returns marks for the input.
 */
import type { ComponentProps, ReactNode } from "react";
import { Field, type FieldText } from "./field";
import { fieldBox } from "./field-box";
import { useSavingKeys, type SavingKeys } from "./saving-keys";

/**
 * The names in SavingKeys are left out so that its own types for them hold and not those of the
 * input.
 */
type InputProps = Omit<ComponentProps<"input">, "value" | "onChange" | "className" | "size" | keyof SavingKeys>;

export interface TextFieldProps extends FieldText, InputProps, SavingKeys {
  value: string;
  onChange(value: string): void;
  /** Stands before the text. */
  icon?: ReactNode;
  /** Stands after the text: a unit, or a small button. */
  trailing?: ReactNode;
}

/** One line of text. */
export function TextField({
  id,
  label,
  labelMark,
  description,
  error,
  onChange,
  onSave,
  onBlur,
  onKeyDown,
  icon,
  trailing,
  ...input
}: TextFieldProps) {
  // The caller's `onBlur` and `onKeyDown` are taken out of `input`, so they reach the element only
  // through what this hook returns. `value` is read here but stays in `input`, which keeps the
  // field controlled.
  const { onChange: type, ...keys } = useSavingKeys({ value: input.value, onChange, onSave, onBlur, onKeyDown });
  return (
    <Field
      id={id}
      label={label}
      labelMark={labelMark}
      description={description}
      error={error}
      name={input["aria-label"]}
    >
      {(marks) => (
        // A label, so that a click beside the text leads into it.
        <label className={fieldBox({ lines: "one" })}>
          {icon && <span className="flex shrink-0 text-muted-foreground *:size-4">{icon}</span>}
          <input
            type="text"
            autoComplete="off"
            spellCheck={false}
            {...input}
            {...keys}
            {...marks}
            data-first-focus={input.autoFocus || undefined}
            onChange={(event) => type(event.target.value)}
            className="h-full min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
          />
          {trailing && <span className="flex shrink-0 items-center text-muted-foreground">{trailing}</span>}
        </label>
      )}
    </Field>
  );
}
