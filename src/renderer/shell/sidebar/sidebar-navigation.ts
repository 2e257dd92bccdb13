import { useEffect } from "react";
import { focusInto, onNavigation, type NavigationCommand } from "../../state/keys";
import { mainViews } from "../../views/main-views";

const priority = 20;

/** Leads with the arrow keys from one thing in the sidebar to the next. A list of rows counts as one. */
export function useSidebarNavigation(): void {
  useEffect(() => onNavigation(handleSidebarNavigation, priority), []);
}

function handleSidebarNavigation(command: NavigationCommand): boolean {
  const focused = document.activeElement?.closest<HTMLElement>("[data-riziro-navigation-item]");
  if (!focused) return false;
  if (command === "confirm") {
    focused.click();
    return true;
  }
  if (command === "left" || command === "right") return moveToMainView(focused, command);
  if (command !== "previous" && command !== "next") return false;
  const items = [...document.querySelectorAll<HTMLElement>("[data-riziro-navigation-item]")].filter(
    (item) => item.tabIndex >= 0,
  );
  const place = items.indexOf(focused);
  const target = place < 0 ? undefined : items[command === "next" ? place + 1 : place - 1];
  target?.focus({ preventScroll: true });
  target?.scrollIntoView({ block: "nearest" });
  return target !== undefined;
}

/** So many frames a page may take to show its entrance, once it is there itself. */
const PATIENCE = 120;

/** To the right from a button of the rail is its page, which opens for that; to the left it closes again. */
function moveToMainView(item: HTMLElement, command: "left" | "right"): boolean {
  const view = mainViews.find(({ id }) => id === item.dataset.riziroNavigationItem);
  if (!view) return false;
  const isOpen = item.dataset.riziroNavigationActive !== undefined;
  if (isOpen === (command === "left")) item.click();
  else if (isOpen) enterMainView(view, item);
  return true;
}

/** The keys go on from the button to the page that it has opened. */
export function enterMainView({ region, entrances }: (typeof mainViews)[number], button: HTMLElement): void {
  function enter(framesLeft: number): void {
    // Meanwhile somebody may have gone elsewhere, or closed it again.
    if (document.activeElement !== button || button.dataset.riziroNavigationActive === undefined) return;
    const isThere = document.querySelector(`[data-riziro-navigation-region="${region}"]`) !== null;
    const isComplete = document.querySelector(entrances.join()) !== null;
    if (isComplete || framesLeft === 0) focusInto(region, entrances);
    else requestAnimationFrame(() => enter(isThere ? framesLeft - 1 : framesLeft));
  }
  requestAnimationFrame(() => enter(PATIENCE));
}
