let words: ShadowRoot | undefined;

/**
 * Tells screen readers what the screen already shows. The words lie in a closed tree of their own, where neither a search
 * nor a selection finds them a second time. Call it with nothing beforehand: only what changes is read.
 */
export function sayAloud(text: string): void {
  if (!words) {
    const region = document.createElement("div");
    region.role = "status";
    region.ariaLive = "polite"; // dialogs hide all that does not say it
    region.className = "sr-only";
    words = region.attachShadow({ mode: "closed" });
    document.body.append(region);
  }
  words.textContent = text;
}
