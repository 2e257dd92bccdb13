import { scrollsInside, type ScrollbarReveal } from "../../lib/scrollbar-reveal";
import type { ConversationScrollController } from "./scroll-controller";

const scrollKeys: ReadonlySet<string> = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "]);
const upwardKeys: ReadonlySet<string> = new Set(["ArrowUp", "PageUp", "Home"]);

/** Tells the controller what the reader does that may scroll, and what shows that they want to stay where they are. */
export function listenToReader(
  region: HTMLElement,
  controller: ConversationScrollController,
  scrollbar: ScrollbarReveal,
): () => void {
  const end = new AbortController();
  const passively = { passive: true, signal: end.signal };
  let touchedAt = 0;
  const turned = () => {
    scrollbar.reveal();
    controller.userInput();
  };

  region.addEventListener(
    "scroll",
    () => {
      if (scrollbar.isVisible()) scrollbar.reveal();
      controller.scrolled();
    },
    passively,
  );
  region.addEventListener(
    "wheel",
    ({ target, deltaY }) => {
      if (scrollsInside(target, region)) return;
      turned();
      if (deltaY < 0 && region.scrollHeight > region.clientHeight) controller.pause();
      // At the end there is nothing to scroll, so nothing else would tell that the reader wants to go on.
      const isAtEnd = region.scrollHeight - region.clientHeight - region.scrollTop < 1;
      if (deltaY > 0 && isAtEnd) controller.follow();
    },
    passively,
  );
  region.addEventListener(
    "pointerdown",
    ({ target }) => {
      if (target === region) scrollbar.reveal();
      controller.userInput();
    },
    passively,
  );
  region.addEventListener("click", ({ target }) => controller.pressed(target as Element), passively);
  region.addEventListener(
    "keydown",
    (event) => {
      const { target, key } = event;
      if (!scrollKeys.has(key) || isEditable(target) || scrollsInside(target, region)) return;
      turned();
      if (upwardKeys.has(key) && region.scrollHeight > region.clientHeight) controller.pause();
      if (key === "End" && !event.shiftKey) {
        // The browser would go to where the end is now, and a growing reply has moved it by then.
        event.preventDefault();
        controller.follow();
      }
    },
    { signal: end.signal },
  );
  region.addEventListener("touchstart", ({ touches }) => (touchedAt = touches[0]!.clientY), passively);
  region.addEventListener(
    "touchmove",
    ({ target, touches }) => {
      if (scrollsInside(target, region)) return;
      turned();
      const { clientY } = touches[0]!;
      if (clientY > touchedAt) controller.pause();
      touchedAt = clientY;
    },
    passively,
  );
  document.addEventListener(
    "selectionchange",
    () => {
      const selection = document.getSelection();
      if (!selection || selection.isCollapsed || selection.rangeCount === 0) return;
      if (region.contains(selection.getRangeAt(0).commonAncestorContainer)) controller.pause();
    },
    { signal: end.signal },
  );
  return () => end.abort();
}

function isEditable(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches("input, textarea, select"));
}
