import type { Send } from "./connection";

/** Tells the page whether the person is in it. */
export function followFocus(view: HTMLElement, { signal, send }: { signal: AbortSignal; send: Send }): void {
  let told: boolean | undefined;
  // From one field of the view to another one nothing is lost.
  const look = () =>
    setTimeout(() => {
      const isFocused = document.hasFocus() && view.contains(document.activeElement);
      if (isFocused !== told && !signal.aborted) send({ kind: "focus", isFocused: (told = isFocused) });
    });
  for (const name of ["focusin", "focusout"]) view.addEventListener(name, look, { signal });
}
