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
  const goBack = () => cameFrom.findLast(({ isConnected }) => isConnected)?.focus();

  function onEnter(event: FocusEvent): void {
    event.stopPropagation();
    const { target, relatedTarget } = event;
    // The key gives the focus to the list as a whole.
    if (!(target instanceof Element) || !target.matches("[data-sonner-toaster]")) return;
    if (relatedTarget instanceof HTMLElement && !stack.contains(relatedTarget))
      cameFrom = [...cameFrom.filter(({ isConnected }) => isConnected), relatedTarget];
    const find = (name: string) => target.querySelector<HTMLElement>(`[data-${name}]`);
    (find("button") ?? find("close-button"))?.focus();
  }
  function onLeave(event: FocusEvent): void {
    event.stopPropagation();
    if (event.relatedTarget) return;
    queueMicrotask(() => {
      if (document.activeElement === document.body && !stack.querySelector("[data-sonner-toast]")) goBack();
    });
  }
  /** An open dialog fetches back what leaves it. Fields have heard of it by then, and save themselves. */
  function letGo(event: FocusEvent): void {
    if (event.relatedTarget instanceof Node && stack.contains(event.relatedTarget)) event.stopPropagation();
  }
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== "Escape") return;
    event.preventDefault();
    goBack();
  }
  stack.dataset.takesEscape = ""; // a dialog below stays open
  stack.addEventListener("focusin", onEnter, { signal });
  stack.addEventListener("focusout", onLeave, { signal });
  document.documentElement.addEventListener("focusout", letGo, { signal });
  stack.addEventListener("keydown", onKeyDown, { signal });
  return () => end.abort();
}
