import type { ViewArea } from "@riziro/shared/web-view";

/**
 * Where the person's keys go. While they write somewhere in the page, an unseen field stands there, so that an input
 * method works and shows its words at that place. Otherwise the view itself has the keys, and no input method wakes up.
 */
export function createWritingPlace(view: HTMLElement, field: HTMLTextAreaElement, signal: AbortSignal) {
  let area: ViewArea | undefined;
  const focus = () => (area ? field : view).focus({ preventScroll: true });
  // The field also gets the focus when keys lead to the view from elsewhere in the window.
  view.addEventListener("focus", focus, { signal });

  return {
    focus,
    follow(next: ViewArea | undefined): void {
      area = next;
      if (next) {
        const { style } = field;
        const size = Math.min(Math.max(next.height, 8), 80);
        Object.assign(style, {
          left: `${Math.min(Math.max(next.x, 0), view.clientWidth - 2)}px`,
          top: `${Math.min(Math.max(next.y, 0), view.clientHeight - size)}px`,
          width: "2px",
          height: `${size}px`,
          fontSize: `${size * 0.75}px`,
          lineHeight: `${size}px`,
        });
      }
      if (document.activeElement === field || document.activeElement === view) focus();
    },
  };
}
