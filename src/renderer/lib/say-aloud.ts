type Manner = "polite" | "assertive";
const regions = new Map<Manner, ShadowRoot>();

/** By then a message has been read, and nobody who goes through the page finds it a second time. */
const KEPT_MS = 10_000;
/** So long the focus may still move after what somebody has done: a dialog closes, another session opens. */
const UNSETTLED_MS = 1_500;
const AT_REST_MS = 200;

/**
 * Tells screen readers what the screen already shows. The words lie in a closed tree of their own, where neither a search
 * nor a selection finds them a second time. What somebody waits for is said at once, "assertive", and all else in its turn.
 */
export function sayAloud(text: string, manner: Manner = "polite"): void {
  if (!text) return;
  write(text, manner);
  // Readers break off to tell of a new focus. Where that has moved by itself, the words come after it once more.
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  let rest: number | undefined;
  const stop = () => {
    clearTimeout(rest);
    end.abort();
  };
  document.addEventListener("keydown", stop, options);
  document.addEventListener("pointerdown", stop, options);
  document.addEventListener(
    "focusin",
    () => {
      clearTimeout(rest);
      rest = window.setTimeout(() => {
        end.abort();
        write(text, manner);
      }, AT_REST_MS);
    },
    options,
  );
  setTimeout(() => rest === undefined && stop(), UNSETTLED_MS);
}

/** Words of their own each time: only what is new is read. */
function write(text: string, manner: Manner): void {
  const words = document.createElement("p");
  words.textContent = text;
  (regions.get(manner) ?? createRegion(manner)).append(words);
  setTimeout(() => words.remove(), KEPT_MS);
}

function createRegion(manner: Manner): ShadowRoot {
  const region = document.createElement("div");
  region.role = manner === "polite" ? "status" : "alert";
  region.ariaLive = manner; // dialogs hide all that does not say it
  region.ariaAtomic = "false";
  region.className = "sr-only";
  const words = region.attachShadow({ mode: "closed" });
  document.body.append(region);
  regions.set(manner, words);
  return words;
}
