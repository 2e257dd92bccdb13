import type { FocusEvent, KeyboardEvent, ReactNode } from "react";

interface TypedFieldProps {
  /** The user has left the field and its buttons. */
  onLeave(): void;
  onEnter(): void;
  children: ReactNode;
}

/** Around a field whose text counts only when it is complete. */
export function TypedField({ onLeave, onEnter, children }: TypedFieldProps) {
  function onBlur({ currentTarget, relatedTarget, target }: FocusEvent) {
    // Whoever goes to another window for the rest of the text comes back to the field, which keeps its place.
    const isInOtherWindow = target === document.activeElement;
    const isOnButton = relatedTarget instanceof HTMLButtonElement && currentTarget.contains(relatedTarget);
    if (!isInOtherWindow && !isOnButton) onLeave();
  }
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== "Enter" || event.nativeEvent.isComposing || !(event.target instanceof HTMLInputElement)) return;
    event.preventDefault();
    onEnter();
  }
  return (
    <div onBlur={onBlur} onKeyDown={onKeyDown}>
      {children}
    </div>
  );
}
