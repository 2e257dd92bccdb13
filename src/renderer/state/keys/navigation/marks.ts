import { focusableIn, isVisible } from "../../../lib/focusable";

// Views mark what the keyboard can reach: regions, the items of the sidebar, and the place where most work happens.

export const regionOf = (target: Element | null) => target?.closest<HTMLElement>("[data-riziro-navigation-region]");
export const isInRegion = (target: Element | null, name: string) =>
  target?.closest(`[data-riziro-navigation-region="${name}"]`) != null;
export const itemOf = (target: Element | null) => target?.closest<HTMLElement>("[data-riziro-navigation-item]");

const find = (...selectors: string[]) => findIn(document, ...selectors);
const findIn = (place: ParentNode, ...selectors: string[]) => {
  for (const selector of selectors) {
    const found = [...place.querySelectorAll<HTMLElement>(selector)].find(isVisible);
    if (found) return found;
  }
  return undefined;
};

/** Where the user writes, else where the open tab shows its content. */
const homeOfTab = ["[data-riziro-navigation-home]", "[data-riziro-navigation-region=conversation]", "#tab-content"];
/** The home of the open tab, or where what lies over the tabs begins. */
export const findHome = () => find(...homeOfTab, "main :is(input, textarea)", "main section");
/** Of the strip above the place that has the focus. */
export const findActiveTab = (from: Element | null) =>
  (from?.closest("[data-work-surface=right]") && find("[data-tab-surface=right] [aria-pressed=true]")) ||
  find("[data-tab-surface=main] [aria-selected=true]");

/** Where tabs are seen, from the left to the right. */
export const findSurfaces = () =>
  [...document.querySelectorAll<HTMLElement>("[data-riziro-navigation-surface]")].filter(isVisible);
/** Where somebody writes on a surface, else what they read there. */
export const entranceOf = (surface: HTMLElement) =>
  findIn(
    surface,
    "[data-riziro-navigation-home]",
    "[data-terminal-id] textarea, [data-page-entrance] :is(input, textarea)",
    "[data-page-entrance] [tabindex='0']",
    "[data-riziro-navigation-region=conversation]",
    "[data-riziro-navigation-region=work]",
    "aside",
  ) ?? surface;
export const findSidebarItem = () =>
  find(
    "[data-riziro-navigation-item=session][data-riziro-navigation-active]",
    "[data-riziro-navigation-item=session][tabindex='0']",
    "[data-riziro-navigation-item]:not([data-riziro-navigation-item=mode])",
  );
export const findLastSidebarItem = () =>
  [...document.querySelectorAll("[data-riziro-navigation-item]:not([data-riziro-navigation-item=mode])")].at(-1);
export const findNewSession = () => find("[data-riziro-navigation-item=new-session]");
export const findToolbar = () => find("[data-input-mode] [data-riziro-navigation-region=toolbar]");

const withOwnArrows = "select, textarea";

/** Inside a region, fields that use the arrow keys themselves are not among the stops. */
export const stopsIn = (region: HTMLElement) => focusableIn(region, withOwnArrows);

/** Places the focus, also on an area that nobody reaches with Tab. */
export function focusOn(element: HTMLElement | undefined): boolean {
  if (!element) return false;
  if (element.tabIndex < 0 && !element.hasAttribute("tabindex")) element.tabIndex = -1;
  element.focus({ preventScroll: true });
  element.scrollIntoView({ block: "nearest", inline: "nearest" });
  return true;
}

/** Into a region: to the first of the entrances that is there, else to what comes first, else to the region itself. */
export function focusInto(name: string, entrances: readonly string[]): boolean {
  const region = find(`[data-riziro-navigation-region="${name}"]`);
  const entrance = entrances.flatMap((selector) => [...(region?.querySelectorAll<HTMLElement>(selector) ?? [])]);
  return focusOn(entrance.find(isVisible) ?? (region && focusableIn(region)[0]) ?? region);
}

export const focusHome = () => focusOn(findHome());
/** For who goes on to write there: over the tabs the first field may hold anything. */
export const focusHomeOfTab = () => focusOn(find(...homeOfTab));
/** For who has just been led to a session. Its field takes the keys by itself when it comes, unless they are elsewhere. */
export function focusOnArrival(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  focusOn(find("[data-riziro-navigation-home]"));
}

/** Gives the keyboard to what a tab shows. */
export function focusTabView(tabId: string): boolean {
  const view = find(`[data-tab-view=${CSS.escape(tabId)}]`);
  return view !== undefined && focusOn(entranceOf(view));
}
