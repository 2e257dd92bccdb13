/** An input marked so uses Escape itself, to empty a search for example. */
export const takesEscape = { "data-takes-escape": "" };

/** For `onEscapeKeyDown` of what floats: it stays open when Escape was meant for the text or its input method. */
export function leaveEscapeToText(event: KeyboardEvent) {
  const isForText = event.isComposing || (event.target as Element).closest?.("[data-takes-escape]");
  if (isForText) event.preventDefault();
}
