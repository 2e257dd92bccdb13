import type { ConversationScrollController } from "./scroll-controller";

const TOP_OFFSET = 12;

/**
 * Page Up leads from the place to write to where the newest message begins, and from there to the one before; Page Down
 * leads back. Who listens to a conversation has no other way to the beginning of a long reply.
 */
export function listenToMessageKeys(
  region: HTMLElement,
  controller: Pick<ConversationScrollController, "pause" | "navigate">,
): () => void {
  function onKeyDown(event: KeyboardEvent): void {
    const { key, target } = event;
    if ((key !== "PageUp" && key !== "PageDown") || !(target instanceof HTMLElement) || event.defaultPrevented) return;
    if (event.ctrlKey || event.metaKey || event.altKey || event.shiftKey || event.isComposing) return;
    const messages = [...region.querySelectorAll<HTMLElement>("[data-message-role]")];
    const writingPlace = region.closest("[data-tab-view]")?.querySelector<HTMLElement>("[data-riziro-navigation-home]");
    const isWriting = target === writingPlace && key === "PageUp" && target.scrollHeight <= target.clientHeight;
    const place = isWriting ? messages.length : messages.indexOf(target);
    if (place < 0 || !region.checkVisibility()) return;
    const next = messages[place + (key === "PageUp" ? -1 : 1)];
    event.preventDefault();
    if (!next) return void (key === "PageDown" && writingPlace?.focus());
    const distance = next.getBoundingClientRect().top - region.getBoundingClientRect().top;
    controller.pause();
    controller.navigate(Math.max(0, region.scrollTop + distance - TOP_OFFSET), false);
    // Only for as long as it has the focus: a click into a message leaves the keys to the conversation.
    next.tabIndex = -1;
    next.focus({ preventScroll: true });
    next.addEventListener("blur", () => next.removeAttribute("tabindex"), { once: true });
  }
  window.addEventListener("keydown", onKeyDown);
  return () => window.removeEventListener("keydown", onKeyDown);
}
