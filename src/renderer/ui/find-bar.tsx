import { ChevronDown, ChevronUp, X } from "lucide-react";
import type { ComponentProps, KeyboardEvent, ReactNode } from "react";
import { IconButton } from "./icon-button";
import { TextField } from "./text-field";

interface FindBarProps extends Pick<
  ComponentProps<typeof TextField>,
  "ref" | "placeholder" | "onCompositionStart" | "onCompositionEnd"
> {
  /** What screen readers call the field. */
  label: string;
  names: { previous: string; next: string; close: string };
  query: string;
  onChange(query: string): void;
  /** How many matches there are. */
  status: ReactNode;
  toggles: readonly { label: string; icon: ReactNode; isOn: boolean; onToggle(): void }[];
  canStep: boolean;
  onStep(direction: "next" | "previous"): void;
  onClose(): void;
}

/** Finds words in what is shown below it: Enter leads on, with Shift back, and Escape ends it. */
export function FindBar(props: FindBarProps) {
  const { label, names, query, onChange, status, toggles, canStep, onStep, onClose, ...field } = props;

  function onKeyDown(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Escape") onClose();
    else if (event.key === "Enter" && event.target instanceof HTMLInputElement) {
      onStep(event.shiftKey ? "previous" : "next");
    } else return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <div onKeyDown={onKeyDown} className="flex items-center gap-0.5">
      <div className="min-w-0 flex-1">
        <TextField
          {...field}
          autoFocus
          aria-label={label}
          value={query}
          onChange={onChange}
          trailing={
            <span role="status" className="text-caption tabular-nums">
              {query && status}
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
