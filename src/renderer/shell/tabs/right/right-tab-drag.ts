/** A press that moves no farther is a click. */
const tolerance = 5;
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

let endLast = () => {};

/** Follows a press on a tab of the right surface until it is over. The tab stays where it is until it is let go. */
export function followRightTabDrag(press: PointerEvent, { strip, tab, onMoveToMain, onReorder }: RightTabDrag): void {
  endLast();
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  const tabs = [...strip.querySelectorAll<HTMLElement>("[data-right-tab-id]")];
  const start = tabs.indexOf(tab);
  const main = document.querySelector<HTMLElement>("[data-tab-surface=main]");
  const indicator = strip.querySelector<HTMLElement>("[data-right-tab-drop-indicator]")!;
  let isDragging = false;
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
  function follow(event: PointerEvent): void {
    const { clientX: x, clientY: y } = event;
    if (!isDragging && Math.max(Math.abs(x - press.clientX), Math.abs(y - press.clientY)) <= tolerance) return;
    isDragging = true;
    tab.dataset.tabDragging = "true";
    event.preventDefault();
    clearMarks();
    target = targetAt(x, y);
    if (target === "main") main!.dataset.tabDropActive = "true";
    else if (target !== null) {
      indicator.hidden = false;
      const before = tabs[target];
      indicator.style.left = `${before ? before.offsetLeft - 3 : tabs.at(-1)!.offsetLeft + tabs.at(-1)!.offsetWidth + 1}px`;
    }
  }
  function finish(): void {
    end.abort();
    endLast = () => {};
    clearMarks();
    delete tab.dataset.tabDragging;
  }
  function letGo(): void {
    finish();
    if (!isDragging) return;
    // The click that ends the drag is nobody's.
    const swallow = (click: Event) => click.stopPropagation();
    window.addEventListener("click", swallow, true);
    setTimeout(() => window.removeEventListener("click", swallow, true));
    if (target === "main") onMoveToMain();
    else if (target !== null) {
      const place = target > start ? target - 1 : target;
      if (place !== start) onReorder(place);
    }
  }

  endLast = finish;
  window.addEventListener("pointermove", follow, options);
  window.addEventListener("pointerup", letGo, options);
  window.addEventListener("pointercancel", finish, options);
  window.addEventListener("blur", ({ target: lost }) => lost === window && finish(), options);
  window.addEventListener(
    "keydown",
    (event) => {
      if (!isDragging || event.key !== "Escape") return;
      event.stopPropagation();
      finish();
    },
    options,
  );
}

function isNear(element: HTMLElement, x: number, y: number, by: number): boolean {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  return x >= left - by && x <= right + by && y >= top - by && y <= bottom + by;
}

function middleOf(element: HTMLElement): number {
  const { left, width } = element.getBoundingClientRect();
  return left + width / 2;
}
