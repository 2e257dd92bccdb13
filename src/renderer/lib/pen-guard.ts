/** A pen is never quite still when it taps, so on what can be dragged every tap would begin a drag. Returns the end of it. */
export function disableDraggingForPen(): () => void {
  let held: HTMLElement | null = null;
  const restore = () => {
    if (!held) return;
    held.draggable = true;
    delete held.dataset.penHeld;
    held = null;
  };
  const hold = ({ pointerType, target }: PointerEvent) => {
    if (pointerType !== "pen" || !(target instanceof Element)) return;
    restore();
    held = target.closest<HTMLElement>('[draggable="true"]');
    if (!held) return;
    held.draggable = false;
    held.dataset.penHeld = "1";
  };
  const release = () => void (held && setTimeout(restore));

  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  window.addEventListener("pointerdown", hold, options);
  window.addEventListener("pointerup", release, options);
  window.addEventListener("pointercancel", release, options);
  return () => {
    end.abort();
    restore();
  };
}
