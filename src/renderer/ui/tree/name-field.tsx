import { useRef } from "react";

interface NameFieldProps {
  name: string;
  placeholder?: string;
  /** "" only for what has no name yet. False keeps the field open, for a name that was refused. */
  onEnd(name: string, isByKey: boolean): unknown;
}

/** Enter and leaving it keep the new name; Escape keeps the old one. */
export function NameField({ name, placeholder, onEnd }: NameFieldProps) {
  const hasEnded = useRef(false);
  async function end(typed: string, isByKey: boolean): Promise<void> {
    if (hasEnded.current) return;
    hasEnded.current = true;
    hasEnded.current = (await onEnd(typed.trim() || name, isByKey)) !== false;
  }
  return (
    <input
      autoFocus
      aria-label="名称"
      placeholder={placeholder}
      spellCheck={false}
      defaultValue={name}
      onFocus={({ target }) =>
        target.setSelectionRange(0, name.lastIndexOf(".") > 0 ? name.lastIndexOf(".") : name.length)
      }
      onBlur={({ target }) => void end(target.value, false)}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        event.stopPropagation();
        if (event.nativeEvent.isComposing || !["Enter", "Escape"].includes(event.key)) return;
        event.preventDefault();
        void end(event.key === "Enter" ? event.currentTarget.value : name, true);
      }}
      className="h-6 min-w-0 flex-1 rounded-xs bg-field px-1 outline-2 -outline-offset-1 outline-ring placeholder:text-muted-foreground"
    />
  );
}
