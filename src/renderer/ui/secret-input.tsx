import { Eye, EyeOff } from "lucide-react";
import { useState, type ReactNode } from "react";
import { Field } from "./field";
import { fieldBox } from "./field-box";
import { IconButton } from "./icon-button";
import { useSavingKeys, type SavingKeys } from "./saving-keys";

interface SecretInputProps extends SavingKeys {
  id?: string;
  label: string;
  /** Names the secret on the button that shows it, where the label alone does not. */
  secretName?: string;
  description?: ReactNode;
  error?: string;
  value: string;
  onChange(value: string): void;
  placeholder?: string;
  autoFocus?: boolean;
  required?: boolean;
  disabled?: boolean;
  readOnly?: boolean;
  /** A button after the field. */
  beside?: ReactNode;
}

/** A key or password. It holds only what the user types; a stored secret never comes back into it. */
export function SecretInput(props: SecretInputProps) {
  const {
    id,
    label,
    secretName = label,
    description,
    error,
    onChange,
    onSave,
    onBlur,
    onKeyDown,
    beside,
    ...input
  } = props;
  const { onChange: type, ...keys } = useSavingKeys({ value: input.value, onChange, onSave, onBlur, onKeyDown });
  const [isVisible, setIsVisible] = useState(false);
  return (
    <Field id={id} label={label} description={description} error={error}>
      {(marks) => (
        <div className="flex gap-2">
          <label className={fieldBox({ lines: "one", className: "pr-1" })}>
            <input
              {...input}
              {...keys}
              {...marks}
              type={isVisible ? "text" : "password"}
              autoComplete="off"
              spellCheck={false}
              onChange={(event) => type(event.target.value)}
              className="h-full min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted-foreground"
            />
            <IconButton
              label={`${isVisible ? "隐藏" : "显示"}${secretName}`}
              icon={isVisible ? <EyeOff /> : <Eye />}
              size="small"
              aria-pressed={isVisible}
              disabled={input.disabled}
              // Looking at what one has typed is not leaving the field.
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => setIsVisible(!isVisible)}
            />
          </label>
          {beside}
        </div>
      )}
    </Field>
  );
}
