/*
 * Joins a textarea to Field, which gets the texts around it and hands back marks for the element.
 * The caller receives the new text itself and not the event.
 */
import type { ComponentProps } from "react";
import { Field, type FieldText } from "./field";
import { fieldBox } from "./field-box";

type AreaProps = Omit<ComponentProps<"textarea">, "value" | "onChange" | "className" | "style">;

interface TextAreaProps extends FieldText, AreaProps {
  value: string;
  onChange(value: string): void;
  minHeight?: number;
}

/** Text of several lines. The user may pull it taller, never wider. */
export function TextArea({
  id,
  label,
  labelMark,
  description,
  error,
  onChange,
  minHeight = 96,
  ...area
}: TextAreaProps) {
  // `value` reaches the textarea inside `area`. The marks follow so that a caller's prop can't
  // replace them, while `spellCheck` comes first and can be overridden.
  return (
    <Field
      id={id}
      label={label}
      labelMark={labelMark}
      description={description}
      error={error}
      name={area["aria-label"]}
    >
      {(marks) => (
        <textarea
          spellCheck={false}
          {...area}
          {...marks}
          onChange={(event) => onChange(event.target.value)}
          style={{ minHeight }}
          className={fieldBox({ lines: "many", className: "resize-y outline-none placeholder:text-muted-foreground" })}
        />
      )}
    </Field>
  );
}
