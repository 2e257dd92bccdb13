import { useRef, useState, type FocusEvent, type ReactNode } from "react";
import { Confirmation } from "./confirmation";

const textOf = (field: Element) => (field instanceof HTMLElement && "value" in field ? field.value : field.textContent);

/**
 * Keeps what somebody has written in a small form. Escape, or a click that misses the form, asks before it takes text
 * away, and closes a form that has nothing to lose.
 */
export function useWritingGuard(close: () => void) {
  /** What each field held when it first got the focus. */
  const former = useRef(new Map<Element, unknown>());
  const [isAsking, setIsAsking] = useState(false);
  const hasWriting = () => [...former.current].some(([field, text]) => field.isConnected && textOf(field) !== text);
  return {
    /** For the element around the fields. */
    marks: {
      onFocusCapture({ target }: FocusEvent): void {
        if (!former.current.has(target)) former.current.set(target, textOf(target));
      },
    },
    /** For `onEscapeKeyDown` and `onInteractOutside`. */
    keep(event: Event): void {
      if (event.defaultPrevented || !hasWriting()) return;
      event.preventDefault();
      setIsAsking(true);
    },
    question: (
      <Confirmation
        isOpen={isAsking}
        title="放弃已经填写的内容？"
        description="关闭以后，刚才写的内容不会保留。"
        confirmLabel="放弃"
        cancelLabel="继续填写"
        onConfirm={() => {
          setIsAsking(false);
          close();
        }}
        onCancel={() => setIsAsking(false)}
      />
    ) satisfies ReactNode,
  };
}
