/** An open dialog fetches back the focus that leaves it, but not from here. */
export function standAboveDialogs(region: HTMLElement, signal: AbortSignal): void {
  const isHere = (target: EventTarget | null) => target instanceof Node && region.contains(target);
  // Dialogs listen at the document. Fields have heard of it before, and save themselves.
  const page = document.documentElement;
  page.addEventListener("focusin", (event) => isHere(event.target) && event.stopPropagation(), { signal });
  page.addEventListener("focusout", (event) => isHere(event.relatedTarget) && event.stopPropagation(), { signal });
}

/**
 * Alt+T leads the keys to the button of the first notice. Escape, or the end of the last notice, leads them back to where
 * the person was. The library that draws the notices hears nothing of it: it would fetch the focus back from whatever
 * opens meanwhile.
 */
export function leadKeys(stack: HTMLElement): () => void {
  const end = new AbortController();
  const { signal } = end;
  /** A dialog can have opened from here, and gone since. */
  let cameFrom: HTMLElement[] = [];
  let isPointer = false;
  function goBack(): void {
    const former = cameFrom.findLast(({ isConnected }) => isConnected);
    cameFrom = [];
    former?.focus();
  }

  function onEnter(event: FocusEvent): void {
    event.stopPropagation();
    const { target, relatedTarget } = event;
    if (relatedTarget instanceof HTMLElement && !stack.contains(relatedTarget))
      cameFrom = [...cameFrom.filter(({ isConnected }) => isConnected), relatedTarget];
    // The key gives the focus to the list as a whole.
    if (!(target instanceof Element) || !target.matches("[data-sonner-toaster]")) return;
    const find = (name: string) => target.querySelector<HTMLElement>(`[data-${name}]`);
    (find("button") ?? find("close-button"))?.focus();
  }
  function onLeave(event: FocusEvent): void {
    event.stopPropagation();
    const next = event.relatedTarget as Element | null;
    if (next && !stack.contains(next) && !next.closest("[data-dialog-size]")) cameFrom = [];
    if (next) return;
    // With the keys somebody goes on at the next notice.
    const isDone = () => isPointer || !stack.querySelector("[data-sonner-toast]");
    queueMicrotask(() => document.activeElement === document.body && isDone() && goBack());
  }
  function onKeyDown(event: KeyboardEvent): void {
    isPointer = false;
    if (event.key !== "Escape") return;
    event.preventDefault();
    goBack();
  }
  stack.dataset.takesEscape = ""; // a dialog below stays open
  stack.addEventListener("focusin", onEnter, { signal });
  stack.addEventListener("focusout", onLeave, { signal });
  standAboveDialogs(stack, signal);
  stack.addEventListener("pointerdown", () => (isPointer = true), { signal });
  stack.addEventListener("keydown", onKeyDown, { signal });
  return () => end.abort();
}
