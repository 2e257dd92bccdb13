/**
 * A place in which somebody types can vanish, or become another one: a session is deleted elsewhere, an agent closes its
 * page. What they go on to type was meant for nobody else. So nothing hears it until they pause or press, and only then
 * the keys have a place again.
 */
import { isEditable } from "./focusable";
import { isLeftByKey, isTyping, NOTICING_MS, PAUSE_MS } from "./hands";

/** Which keys nobody hears: all of them, or those that would do something with what is written. */
let held: "all" | "commands" | undefined;
let next: () => void = () => {};
let pause: ReturnType<typeof setTimeout> | undefined;

export const isHoldingKeys = (): boolean => held !== undefined;

/** Whether somebody is writing there, and has not left it with their last key. */
export const isWrittenIn = (element: Element): boolean =>
  isTyping() && !isLeftByKey() && (isEditable(element) || element.closest("[data-web-view]") !== null);

/**
 * For the moment in which the place has gone or changed. What has taken the focus gets it back after the pause, and
 * otherwise `then` finds the keys a place. Whoever does not type has them there at once.
 */
export function holdKeys(then: () => void = () => {}): void {
  if (isTyping()) holdKeysUntilNoticed(then);
  else if (focusedNow() === undefined) then();
}

/**
 * As above, also for those who rest and go on typing before they can have seen what has become of the place. When that has
 * gone `for good`, only `then` finds them another one.
 */
export function holdKeysUntilNoticed(then: () => void = () => {}, { isForGood = false } = {}): void {
  const focused = isForGood ? undefined : focusedNow();
  hold("all", () => (focused?.isConnected ? focused.focus() : then()), isTyping() ? PAUSE_MS : NOTICING_MS);
  // An input method writes wherever the focus is, and cannot be held back.
  focusedNow()?.blur();
}

function focusedNow(): HTMLElement | undefined {
  const { activeElement, body } = document;
  return activeElement instanceof HTMLElement && activeElement !== body ? activeElement : undefined;
}

/**
 * Where the words have come along to `field`, the sentence goes on there. But the key that hands them over was meant for
 * somebody else.
 */
export function goOnWriting(field: HTMLElement): void {
  field.focus();
  if (isTyping()) hold("commands", () => {});
}

function hold(keys: typeof held, then: () => void, ms = PAUSE_MS): void {
  [held, next] = [keys, then];
  waitForPause(ms);
}

function waitForPause(ms = PAUSE_MS): void {
  clearTimeout(pause);
  pause = setTimeout(() => {
    const then = next;
    letGo();
    if (document.activeElement === document.body) then();
  }, ms);
}

function letGo(): void {
  clearTimeout(pause);
  held = undefined;
}

/** With an input method, also Enter only writes. */
function isWriting({ key, isComposing, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean {
  if (isComposing || key === "Process") return true;
  return key === "Enter" ? shiftKey : !ctrlKey && !metaKey && !altKey && !/^(Escape|Tab|F\d+)$/.test(key);
}

/** To be called before anything else listens to keys, except what follows the hands. */
export function holdKeysWithoutPlace(page: Window = window): void {
  function onKey(event: KeyboardEvent): void {
    if (!held) return;
    waitForPause();
    if (held === "commands" && isWriting(event)) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  }
  for (const name of ["keydown", "keypress", "keyup"] as const) page.addEventListener(name, onKey, true);
  page.addEventListener("pointerdown", letGo, true);
  page.addEventListener(
    "focusin",
    ({ target }) => {
      // Dialogs would fetch it back. They hear no key either.
      if (held !== "all" || !(target instanceof HTMLElement) || target.closest("[data-dialog-size]")) return;
      next = () => target.isConnected && target.focus();
      // Whoever gives it the focus may have more to do there.
      queueMicrotask(() => held === "all" && target.blur());
    },
    true,
  );
}
