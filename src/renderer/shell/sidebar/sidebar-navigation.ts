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
  if (command === "right") return enterMainView(focused);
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

/** From its button in the rail into the page that it has opened. */
function enterMainView({ dataset }: HTMLElement): boolean {
  const view = mainViews.find(({ id }) => id === dataset.riziroNavigationItem);
  return view !== undefined && dataset.riziroNavigationActive !== undefined && focusInto(view.region, view.entrances);
}
