/*
 * Draws a search bar whose query belongs to its owner: text goes out through `onChange` and comes
 * back as `query`. A running composition is the exception, as its text stays in `spelled` until it
 * ends. Keys pressed in the bar bubble to one handler on the outer element, which calls the same
 * callbacks as the buttons.
 */
import { ChevronDown, ChevronUp, X } from "lucide-react";
import { useState, type ComponentProps, type KeyboardEvent, type ReactNode } from "react";
import { IconButton } from "./icon-button";
import { TextField } from "./text-field";

interface FindBarProps extends Pick<ComponentProps<typeof TextField>, "ref" | "placeholder"> {
  /** What screen readers call the field. */
  label: string;
  names: { previous: string; next: string; close: string };
  query: string;
  onChange(query: string): void;
  /** How many matches there are. */
  status: ReactNode;
  /**
   * The label also serves as the React key, so no two toggles may share one.
   */
  toggles: readonly { label: string; icon: ReactNode; isOn: boolean; onToggle(): void }[];
  canStep: boolean;
  onStep(direction: "next" | "previous"): void;
  onClose(): void;
}

/** Finds words in what is shown below it, and covers nothing of that: Enter leads on, with Shift back, and Escape ends it. */
export function FindBar(props: FindBarProps) {
  const { label, names, query, onChange, status, toggles, canStep, onStep, onClose, ...field } = props;
  /** With an input method: nobody looks for the letters of a word that is only being spelled. */
  const [spelled, setSpelled] = useState<string>();

  function onKeyDown(event: KeyboardEvent): void {
    // During a composition Enter and Escape belong to the input method. Without this, dropping a
    // candidate with Escape would close the bar.
    if (event.nativeEvent.isComposing) return;
    // Enter steps only from the field. On a focused button it has to go on pressing that button,
    // such as the one that closes the bar.
    if (event.key === "Escape") onClose();
    else if (event.key === "Enter" && event.target instanceof HTMLInputElement) {
      onStep(event.shiftKey ? "previous" : "next");
    } else return;
    // Only handled keys get here. Stopping them keeps an Escape that closes the bar from also
    // reaching React handlers further out.
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <div
      role="search"
      onKeyDown={onKeyDown}
      className="flex shrink-0 items-center gap-0.5 border-b border-border p-1.5"
    >
      <div className="min-w-0 flex-1">
        <TextField
          {...field}
          autoFocus
          aria-label={label}
          value={spelled ?? query}
          onChange={(text) => (spelled === undefined ? onChange(text) : setSpelled(text))}
          onCompositionStart={() => setSpelled(query)}
          onCompositionEnd={({ currentTarget }) => {
            // With `spelled` cleared the field shows `query` again, so the final text has to be
            // reported in the same step, or the field would fall back to the old query.
            setSpelled(undefined);
            onChange(currentTarget.value);
          }}
          trailing={
            <span role="status" className="text-caption tabular-nums">
              {spelled === undefined && query && status}
            </span>
          }
        />
      </div>
      {toggles.map(({ label, icon, isOn, onToggle }) => (
        <IconButton key={label} size="small" label={label} icon={icon} aria-pressed={isOn} onClick={onToggle} />
      ))}
      <IconButton
        size="small"
        label={names.previous}
        icon={<ChevronUp />}
        disabled={!canStep}
        onClick={() => onStep("previous")}
      />
      <IconButton
        size="small"
        label={names.next}
        icon={<ChevronDown />}
        disabled={!canStep}
        onClick={() => onStep("next")}
      />
      <IconButton size="small" label={names.close} icon={<X />} onClick={onClose} />
    </div>
  );
}
