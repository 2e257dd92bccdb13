import { useLayoutEffect, useRef, useSyncExternalStore } from "react";
import { useOptionalConversationScroll } from "../scroller/conversation";

/** What the reader has opened or closed. It outlives a change of tabs, as their place in the conversation does. */
const choices = new Map<string, boolean>();
const listeners = new Set<() => void>();

function subscribe(listener: () => void) {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function openPart(id: string, isOpen = true): void {
  choices.set(id, isOpen);
  for (const listener of listeners) listener();
}

/**
 * A part of a message that opens and closes; it follows `isOpenUnasked` until the reader has chosen. The element given
 * to `toggle` stays where it is on the screen.
 */
export function useOpened(id: string, isOpenUnasked = false): { isOpen: boolean; toggle(still: Element): void } {
  const isOpen = useSyncExternalStore(subscribe, () => choices.get(id)) ?? isOpenUnasked;
  const finishLayout = useRef<() => void>(null);
  const scroll = useOptionalConversationScroll();

  useLayoutEffect(() => {
    finishLayout.current?.();
    finishLayout.current = null;
  }, [isOpen]);

  function toggle(still: Element) {
    finishLayout.current = scroll?.beginLayout(still) ?? null;
    openPart(id, !isOpen);
  }
  return { isOpen, toggle };
}
