import { focusableIn } from "../../../lib/focusable";
import { isEditable } from "../../../lib/focusable";
import * as marks from "./marks";
import { findNearestInDirection } from "./nearest";
import { isDirection, navigate, type Direction, type NavigationCommand } from "./navigation-commands";

const scrollStep = 96;
const clickable =
  "button, a[href], input, select, " +
  "tab button checkbox switch radio menuitem menuitemcheckbox menuitemradio link"
    .split(" ")
    .map((role) => `[role=${role}]`)
    .join();

/** What a command does where no view has a better idea. Answers whether it did something. */
export function moveFocusFallback(command: NavigationCommand): boolean {
  const focused = document.activeElement;
  if (!(focused instanceof HTMLElement) || isEditable(focused) || marks.itemOf(focused)) return false;
  if (isDirection(command)) return scrollConversation(focused, command) || moveToNearest(focused, command);
  if (command === "back") return marks.focusOn(marks.findHome());
  if (command !== "confirm") return false;
  if (focused.matches(clickable)) focused.click();
  return true;
}

/** Whoever reads a conversation or a file scrolls with the arrows. */
export function scrollConversation(from: Element, direction: Direction): boolean {
  if (direction !== "previous" && direction !== "next") return false;
  const step = direction === "next" ? scrollStep : -scrollStep;
  if (scrollFile(from, () => step)) return true;
  const conversation = marks.regionOf(from);
  if (conversation?.dataset.riziroNavigationRegion !== "conversation") return false;
  const scroller = [conversation, ...conversation.querySelectorAll(".riziro-scroll-region")].find(
    ({ scrollHeight, clientHeight }) => scrollHeight > clientHeight,
  );
  scroller?.scrollBy({ top: step });
  return scroller !== undefined;
}

const pageSteps: Readonly<Record<string, (scroller: Element) => number>> = {
  PageUp: ({ clientHeight }) => -0.9 * clientHeight,
  PageDown: ({ clientHeight }) => 0.9 * clientHeight,
  Home: ({ scrollHeight }) => -scrollHeight,
  End: ({ scrollHeight }) => scrollHeight,
};

/** The browser only knows what these keys mean where the focus is inside of what scrolls. */
export function scrollFileByPage(from: Element, key: string): boolean {
  const step = Object.hasOwn(pageSteps, key) ? pageSteps[key] : undefined;
  return step !== undefined && scrollFile(from, step);
}

/** A click into a text gives the focus to whatever lies there, and the keys still mean the text. */
function scrollFile(from: Element, step: (scroller: Element) => number): boolean {
  const region = from.closest("[data-riziro-navigation-region=work]");
  // Whatever can be worked by itself has a role of its own.
  const isRead = !from.matches(clickable) && ["group", null].includes(from.getAttribute("role"));
  if (!region || (from !== region && !isRead)) return false;
  // While a file is being read there is none yet, and a short one needs none.
  const scroller = scrollerInMiddleOf(region);
  scroller?.scrollBy({ top: step(scroller) });
  return true;
}

/** Every kind of file has a scroller of its own, which fills the middle. */
function scrollerInMiddleOf(region: Element): Element | undefined {
  const { left, top, width, height } = region.getBoundingClientRect();
  let element = document.elementFromPoint(left + width / 2, top + height / 2);
  while (element && element !== region && !scrolls(element)) element = element.parentElement;
  return element && element !== region ? element : undefined;
}

const scrolls = (element: Element) =>
  element.scrollHeight > element.clientHeight && /auto|scroll/.test(getComputedStyle(element).overflowY);

export function moveToNearest(from: HTMLElement, direction: Direction): boolean {
  // Without a focus there is no direction from it, and the arrows scroll.
  if (from === document.body) return false;
  return marks.focusOn(nearestOf(from, focusableIn(document), direction));
}

/** Moves inside a region; the focus leaves it only where the region says so. */
export function moveInRegion(target: HTMLElement, direction: Direction): boolean {
  const region = marks.regionOf(target);
  if (!region) return false;
  switch (region.dataset.riziroNavigationRegion) {
    case "mode-switcher":
      if (direction === "next") return marks.focusOn(marks.findNewSession());
      return direction === "previous" && marks.focusOn(marks.findActiveTab(target));
    case "toolbar":
      if (direction === "previous") return marks.focusOn(marks.findHome());
  }
  const stops = marks.stopsIn(region);
  const place = stops.indexOf(target);
  if (place < 0) return false;
  const step = direction === "left" || direction === "previous" ? -1 : 1;
  marks.focusOn(nearestOf(target, stops, direction) ?? stops[place + step]);
  return true;
}

/** With Alt the arrows lead from one part of the window to another. */
export function moveToPart(target: Element | null, direction: Direction): boolean {
  const surfaces = marks.findSurfaces();
  // The files can stand within a conversation's surface.
  const place = surfaces.findLastIndex((surface) => surface.contains(target));
  const focusSurface = (surface: HTMLElement | undefined) =>
    surface !== undefined && marks.focusOn(marks.entranceOf(surface));
  switch (direction) {
    case "previous":
      return marks.focusOn(marks.findActiveTab(target));
    case "next":
      if (place > 0) return focusSurface(surfaces[place]);
      return isInHome(target) && focusComposerToolbar() ? true : marks.focusOn(marks.findHome());
    case "left":
    case "right":
      if (marks.isInRegion(target, "mode-switcher")) return navigate(direction === "left" ? "altLeft" : "altRight");
      if (direction === "left") return focusSurface(surfaces[place - 1]) || marks.focusOn(marks.findSidebarItem());
      return focusSurface(surfaces[place + 1]) || (place < 0 && marks.focusOn(marks.findHome()));
  }
}

function focusComposerToolbar(): boolean {
  const toolbar = marks.findToolbar();
  return toolbar !== undefined && marks.focusOn(focusableIn(toolbar, "textarea")[0] ?? toolbar);
}

const isInHome = (target: Element | null) => marks.findHome()?.contains(target) === true;

function nearestOf(from: HTMLElement, elements: readonly HTMLElement[], direction: Direction) {
  const withRect = (id: HTMLElement) => ({ id, rect: id.getBoundingClientRect() });
  return findNearestInDirection(withRect(from), elements.map(withRect), direction)?.id;
}
