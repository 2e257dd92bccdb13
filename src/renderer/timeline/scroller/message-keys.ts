import { sayAloud } from "../../lib/say-aloud";
import { spokenTextOf } from "../../lib/spoken-text";
import type { ConversationScrollController } from "./scroll-controller";

const TOP_OFFSET = 12;

const MOST_SAID = 100;

/** Whoever has come with the pointer scrolls with these keys. */
const isAt = (target: HTMLElement, message: HTMLElement) =>
  target === message ||
  (message.contains(target) && target.matches(":focus-visible:not(input, textarea, [contenteditable])"));

/**
 * Who listens hears how it begins, and so whether it is the one that they look for. That stands in its name: readers say a
 * description that is new a second time.
 */
function nameMessage(message: HTMLElement): string {
  const speaker = message.dataset.messageRole === "user" ? "你" : "回复";
  const name = `${speaker}：${spokenTextOf(message).slice(0, MOST_SAID)}`;
  const heading = message.querySelector(":scope > h2");
  if (heading) heading.ariaLabel = name;
  return name;
}

/** Says what has come into the conversation in another's place, as soon as it is drawn. */
export function tellMessage(id: string, introduction: string): void {
  const tell = () => {
    const message = document.querySelector<HTMLElement>(`[data-message-id="${CSS.escape(id)}"] [data-message-role]`);
    if (message) sayAloud(`${introduction}，${nameMessage(message)}`);
  };
  requestAnimationFrame(() => requestAnimationFrame(tell));
}

export function focusMessage(message: HTMLElement, options?: FocusOptions & { focusVisible?: boolean }): void {
  nameMessage(message);
  message.tabIndex = -1;
  message.focus({ preventScroll: true, ...options });
  // A dialog gives the focus back to it. But a click into a message leaves the keys to the conversation.
  const forget = () => message.removeAttribute("tabindex");
  const onNextPress = () => window.addEventListener("pointerdown", forget, { capture: true, once: true });
  message.addEventListener("blur", onNextPress, { once: true });
}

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
    const place = isWriting ? messages.length : messages.findIndex((message) => isAt(target, message));
    if (place < 0 || !region.checkVisibility()) return;
    // From something inside a message the way up is to its beginning.
    const isInside = !isWriting && target !== messages[place];
    const next = messages[place + (key === "PageDown" ? 1 : isInside ? 0 : -1)];
    event.preventDefault();
    if (!next) return void (key === "PageDown" && writingPlace?.focus());
    const distance = next.getBoundingClientRect().top - region.getBoundingClientRect().top;
    controller.pause();
    controller.navigate(Math.max(0, region.scrollTop + distance - TOP_OFFSET), false);
    focusMessage(next);
  }
  window.addEventListener("keydown", onKeyDown);
  return () => window.removeEventListener("keydown", onKeyDown);
}
