/**
 * What lies behind a dialog is hidden from screen readers, but the browser keeps every button in there, and builds what is
 * around them anew when the dialog goes. Orca then looks for the old surroundings and falls silent at each icon. What is
 * inert goes and comes back as a whole.
 */
export function stillBehindDialogs(): void {
  new MutationObserver((changes) => {
    for (const { target } of changes)
      (target as HTMLElement).inert = (target as HTMLElement).dataset.ariaHidden === "true";
  }).observe(document.body, { subtree: true, attributeFilter: ["data-aria-hidden"] });
}
