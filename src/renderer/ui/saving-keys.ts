import { createContext, use, useState, type FocusEvent, type KeyboardEvent } from "react";
import { takesEscape } from "./escape-key";

/** Around lines of text that are saved while they are typed. */
export const SavedAsTyped = createContext(false);

export interface SavingKeys {
  /** For a line that saves itself. */
  onSave?(): void;
  onBlur?(event: FocusEvent<HTMLInputElement>): void;
  onKeyDown?(event: KeyboardEvent<HTMLInputElement>): void;
}

interface SavingLine extends SavingKeys {
  value: string;
  onChange(value: string): void;
}

/**
 * The rule for every line of text that saves itself: Enter and leaving it save, and Escape takes back what has been typed
 * since it got the focus.
 */
export function useSavingKeys({ value, onChange, onSave, onBlur, onKeyDown }: SavingLine) {
  const savesItself = use(SavedAsTyped) || onSave !== undefined;
  /** Null until something is typed. */
  const [former, setFormer] = useState<string | null>(null);
  const [shown, setShown] = useState(value);
  const [isTyped, setIsTyped] = useState(false);
  if (value !== shown) {
    setShown(value);
    setIsTyped(false);
    // Somebody else has changed it meanwhile, and that is not for this person to take back.
    if (!isTyped) setFormer(null);
  }
  const canTakeBack = savesItself && former !== null && former !== value;
  return {
    ...(canTakeBack && takesEscape),
    onChange(text: string): void {
      setFormer((earlier) => earlier ?? value);
      setIsTyped(true);
      onChange(text);
    },
    onBlur(event: FocusEvent<HTMLInputElement>): void {
      onBlur?.(event);
      setFormer(null);
      onSave?.();
    },
    onKeyDown(event: KeyboardEvent<HTMLInputElement>): void {
      onKeyDown?.(event);
      if (event.nativeEvent.isComposing || event.isPropagationStopped()) return;
      if (event.key === "Enter") {
        // A form around it gets the next one, and the value with it.
        if (onSave && former !== null) event.preventDefault();
        setFormer(null);
        onSave?.();
      }
      if (event.key === "Escape" && canTakeBack) {
        event.stopPropagation();
        setFormer(null);
        onChange(former);
      }
    },
  };
}
