import type { ReactNode } from "react";
import { TextField } from "../../../ui/text-field";
import { isEnter } from "../../composer/writing-rules";
import { focusOwnBanner } from "./banner-frame";

interface AnswerFieldProps {
  label: string;
  placeholder: string;
  value: string;
  readOnly?: boolean;
  onChange(value: string): void;
  onSubmit(): void;
  /** Escape has given the focus back to the banner. */
  onLeave?(): void;
  children?: ReactNode;
}

/** An answer in the person's own words. It has the focus when it opens. */
export function AnswerField({ label, onSubmit, onLeave, children, ...field }: AnswerFieldProps) {
  return (
    <div className="col-span-full flex gap-2 *:first:min-w-0 *:first:flex-1">
      <TextField
        {...field}
        aria-label={label}
        autoFocus
        onKeyDown={({ nativeEvent: press, currentTarget }) => {
          if (isEnter(press) && !press.shiftKey) {
            press.preventDefault();
            if (!press.repeat) onSubmit();
          } else if (press.key === "Escape" && !press.isComposing) {
            press.preventDefault();
            focusOwnBanner(currentTarget);
            onLeave?.();
          }
        }}
      />
      {children}
    </div>
  );
}
