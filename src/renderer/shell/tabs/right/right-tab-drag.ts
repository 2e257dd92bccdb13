import { followDrag } from "../follow-drag";

/** Hands are not exact: so far outside a strip still means it. */
const reach = { main: 4, right: 8 };

interface RightTabDrag {
  strip: HTMLElement;
  tab: HTMLElement;
  /** Into the tab bar. */
  onMoveToMain(): void;
  /** To this place among the other tabs of the strip. */
  onReorder(place: number): void;
}

/** Follows a press on a tab of the right surface until it is over. The tab stays where it is until it is let go. */
export function followRightTabDrag(press: PointerEvent, { strip, tab, onMoveToMain, onReorder }: RightTabDrag): void {
  const tabs = [...strip.querySelectorAll<HTMLElement>("[data-right-tab-id]")];
  const start = tabs.indexOf(tab);
  const main = document.querySelector<HTMLElement>("[data-tab-surface=main]");
  const indicator = strip.querySelector<HTMLElement>("[data-right-tab-drop-indicator]")!;
  /** Of the tab bar, or a gap of the strip. */
  let target: "main" | number | null = null;

  function clearMarks(): void {
    if (main) delete main.dataset.tabDropActive;
    indicator.hidden = true;
  }
  function targetAt(x: number, y: number): typeof target {
    if (main && isNear(main, x, y, reach.main)) return "main";
    if (!isNear(strip, x, y, reach.right)) return null;
    return tabs.filter((other) => middleOf(other) < x).length;
  }
  function finish(): void {
    clearMarks();
    delete tab.dataset.tabDragging;
  }

  followDrag(press, strip, {
    move(event) {
      tab.dataset.tabDragging = "true";
      event.preventDefault();
      clearMarks();
      target = targetAt(event.clientX, event.clientY);
      if (target === "main") main!.dataset.tabDropActive = "true";
      else if (target !== null) {
        indicator.hidden = false;
        const before = tabs[target];
        indicator.style.left = `${before ? before.offsetLeft - 3 : tabs.at(-1)!.offsetLeft + tabs.at(-1)!.offsetWidth + 1}px`;
      }
    },
    drop() {
      finish();
      if (target === "main") onMoveToMain();
      else if (target !== null) {
        const place = target > start ? target - 1 : target;
        if (place !== start) onReorder(place);
      }
    },
    cancel: finish,
  });
}

function isNear(element: HTMLElement, x: number, y: number, by: number): boolean {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return x >= left - by && x <= right + by && y >= top - by && y <= bottom + by;
}

function middleOf(element: HTMLElement): number {
  const { left, width } = element.getBoundingClientRect();
  return left + width / 2;
}
