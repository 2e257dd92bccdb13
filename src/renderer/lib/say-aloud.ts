type Manner = "polite" | "assertive";
const regions = new Map<Manner, ShadowRoot>();

/**
 * Tells screen readers what the screen already shows. The words lie in a closed tree of their own, where neither a search
 * nor a selection finds them a second time. What somebody waits for is said at once, "assertive", and all else in its turn.
 */
export function sayAloud(text: string, manner: Manner = "polite"): void {
  const words = regions.get(manner) ?? createRegion(manner);
  // Only what changes is read, and a second request can read like the first.
  const isAnother = manner === "assertive" && text !== "" && text === words.textContent;
  words.textContent = isAnother ? `${text}\u00a0` : text;
}

function createRegion(manner: Manner): ShadowRoot {
  const region = document.createElement("div");
  region.role = manner === "polite" ? "status" : "alert";
  region.ariaLive = manner; // dialogs hide all that does not say it
  region.className = "sr-only";
  const words = region.attachShadow({ mode: "closed" });
  document.body.append(region);
  regions.set(manner, words);
  return words;
}
