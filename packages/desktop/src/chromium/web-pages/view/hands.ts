import type { ViewAction } from "@riziro/shared/web-view";

/** Whoever rests so long has looked up from the keys. */
const restMs = 2_000;
/** In the middle of a sentence people rest less. */
const pauseMs = 1_000;
/** So long after their last word people take what is there for the document in which they wrote. */
const memoryMs = 10_000;
/** What is there for a shorter time has not been noticed. */
const noticingMs = 400;

/**
 * What the person does in the page is meant for the document that they see. Another one, for which they have not asked,
 * gets no key before the window has heard of it, which then holds back the rest of the sentence.
 */
export function createHands(tellWindow: (isByAgent: boolean) => void) {
  let usedAt = -Infinity;
  let lastDeed: Deed = "moves";
  let isHere = false;
  let isComposing = false;
  /** Until then a new document is one that the person has asked for. */
  let askedUntil = -Infinity;
  let isOperated = false;
  let surprisedAt = -Infinity;
  /** New documents of which the window has not heard yet. */
  let unheard = 0;

  function follow(action: ViewAction): void {
    if (action.kind === "focus") isHere = action.isFocused;
    if (action.kind === "compose") isComposing = action.text !== "";
    else if (action.kind === "write" || !isHere) isComposing = false;
    if (action.kind === "replaced") unheard = Math.max(0, unheard - 1);
    const deed = deedOf(action);
    if (!deed) return;
    const now = performance.now();
    const isInSentence = lastDeed === "writes" && now - usedAt < pauseMs;
    lastDeed = deed === "presses" ? (isInSentence ? "writes" : "asks") : deed;
    askedUntil = lastDeed === "asks" ? now + restMs : -Infinity;
    usedAt = now;
    isHere = true;
  }

  function surprise(now: number): void {
    surprisedAt = now;
    if (!isHere || now - usedAt > memoryMs) return;
    unheard += 1;
    tellWindow(isOperated);
  }

  return {
    /** Whether the page may get it. */
    take(action: ViewAction): boolean {
      follow(action);
      if (["key", "write", "compose"].includes(action.kind)) return unheard === 0;
      const isPress = action.kind === "pointer" && action.event === "pressed";
      return !isPress || performance.now() - surprisedAt >= noticingMs;
    },
    /** The person leads the page elsewhere from outside of it. */
    expectMove: () => void (askedUntil = Infinity),
    /** An agent begins to do something with the page, or has done it. */
    operate: (now: boolean) => void (isOperated = now),
    /** The page has another document. */
    arrive(): void {
      const now = performance.now();
      if (now >= askedUntil || isOperated) surprise(now);
    },
    /** Another field of the same document has the focus. Whoever has just used the page has led it there themselves. */
    enter(): void {
      const now = performance.now();
      if (isOperated && now - usedAt >= restMs) surprise(now);
    },
    /** Another window shows the page, or the same one anew. */
    change: () => void (unheard = 0),
    get usedAt() {
      return usedAt;
    },
    get isBusy() {
      return isHere && (isComposing || performance.now() - usedAt < restMs);
    },
    get isWriting() {
      return isHere && (isComposing || (lastDeed === "writes" && performance.now() - usedAt < pauseMs));
    },
  };
}

/** What "asks" can lead to another document. A space bar does so on a button, and within a sentence it writes. */
type Deed = "writes" | "moves" | "presses" | "asks";

function deedOf(action: ViewAction): Deed | undefined {
  switch (action.kind) {
    case "write":
    case "compose":
    case "clipboard":
      return "writes";
    case "choose":
    case "command":
    case "reload":
      return "asks";
    case "pointer":
      return action.event === "pressed" ? "asks" : undefined;
    case "drag":
      return action.event === "dropped" ? "asks" : undefined;
    case "key":
      if (action.event === "released") return undefined;
      if (action.text === " ") return "presses";
      if (action.text === "\r") return "asks";
      return action.text || action.key === "Backspace" ? "writes" : "moves";
    default:
      // A hand that merely rests on the page does nothing there.
      return undefined;
  }
}
