import { Eye, EyeOff } from "lucide-react";
import { useState, type ReactNode } from "react";
import { Field } from "./field";
import { fieldBox } from "./field-box";
import { IconButton } from "./icon-button";

interface SecretInputProps {
  id?: string;
  label: string;
  description?: ReactNode;
  error?: string;
  value: string;
  onChange(value: string): void;
  onBlur?(): void;
  placeholder?: string;
  required?: boolean;
  disabled?: boolean;
}

/** A key or password. It holds only what the user types; a stored secret never comes back into it. */
export function SecretInput({ id, label, description, error, onChange, ...input }: SecretInputProps) {
  const [isVisible, setIsVisible] = useState(false);
  return (
    <Field {...{ id, label, description, error }}>
      {(marks) => (
        <label className={fieldBox({ lines: "one", className: "pr-1" })}>
          <input
            {...input}
            {...marks}
            type={isVisible ? "text" : "password"}
            autoComplete="off"
            spellCheck={false}
            onChange={(event) => onChange(event.target.value)}
            className="h-full min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
          />
          <IconButton
            label={`${isVisible ? "隐藏" : "显示"}${label}`}
            icon={isVisible ? <EyeOff /> : <Eye />}
            size="small"
            aria-pressed={isVisible}
            disabled={input.disabled}
            onClick={() => setIsVisible(!isVisible)}
          />
        </label>
      )}
    </Field>
  );
}
