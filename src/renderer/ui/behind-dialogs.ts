/**
 * What lies behind a dialog is hidden from screen readers, but the browser keeps every button in there, and builds what is
 * around them anew when the dialog goes. Orca then looks for the old surroundings and falls silent at each icon. What is
 * inert goes and comes back as a whole.
 */
export function stillBehindDialogs(): void {
  new MutationObserver((changes) => {
    for (const { target } of changes) update(target as HTMLElement);
  }).observe(document.body, { subtree: true, attributeFilter: ["data-aria-hidden"] });
}

/** The dialog that hides it is about to go. */
export function uncover(element: Element): void {
  const cover = element.closest<HTMLElement>("[data-aria-hidden]");
  if (!cover) return;
  cover.removeAttribute("aria-hidden");
  delete cover.dataset.ariaHidden;
  update(cover);
}

const stilled = new WeakSet<HTMLElement>();

function update(element: HTMLElement): void {
  const isBehind = element.dataset.ariaHidden === "true";
  // What is inert by itself stays so. The dimmed ground of a dialog is empty, and takes the presses beside it.
  if (isBehind && !element.inert && element.hasChildNodes()) {
    element.inert = true;
    stilled.add(element);
  } else if (!isBehind && stilled.delete(element)) element.inert = false;
}
