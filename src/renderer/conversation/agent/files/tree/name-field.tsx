/*
 * Shows a focused field for a name and hands the result to onEnd once, telling whether a key ended
 * it.
 */
import { useRef } from "react";

/** Enter and leaving it keep the new name; Escape keeps the old one. */
export function NameField({ name, onEnd }: { name: string; onEnd(name: string, isByKey: boolean): void }) {
  const hasEnded = useRef(false);
  function end(typed: string, isByKey: boolean): void {
    if (hasEnded.current) return;
    // Set before onEnd, as removing the field may blur it and end it again.
    hasEnded.current = true;
    onEnd(typed.trim() || name, isByKey);
  }
  // Only the part before the last dot is selected: a.tar in a.tar.gz, but all of .env.
  return (
    <input
      autoFocus
      aria-label="名称"
      spellCheck={false}
      defaultValue={name}
      onFocus={({ target }) =>
        target.setSelectionRange(0, name.lastIndexOf(".") > 0 ? name.lastIndexOf(".") : name.length)
      }
      onBlur={({ target }) => end(target.value, false)}
      onClick={(event) => event.stopPropagation()}
      onKeyDown={(event) => {
        event.stopPropagation();
        // While text is being composed, Enter belongs to the input method.
        if (event.nativeEvent.isComposing || !["Enter", "Escape"].includes(event.key)) return;
        event.preventDefault();
        end(event.key === "Enter" ? event.currentTarget.value : name, true);
      }}
      className="h-6 min-w-0 flex-1 rounded-xs bg-field px-1 outline-2 -outline-offset-1 outline-ring"
    />
  );
}
