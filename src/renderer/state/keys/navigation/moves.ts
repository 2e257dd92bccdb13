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
  const isUpOrDown = direction === "previous" || direction === "next";
  if (isUpOrDown && from.matches("[data-riziro-navigation-region=work]")) return scrollMiddleOf(from, direction);
  const conversation = marks.regionOf(from);
  if (!isUpOrDown || conversation?.dataset.riziroNavigationRegion !== "conversation") return false;
  const scroller = [conversation, ...conversation.querySelectorAll(".riziro-scroll-region")].find(
    ({ scrollHeight, clientHeight }) => scrollHeight > clientHeight,
  );
  scroller?.scrollBy({ top: direction === "next" ? scrollStep : -scrollStep });
  return scroller !== undefined;
}

/** Every kind of file has a scroller of its own, which fills the middle. */
function scrollMiddleOf(region: Element, direction: Direction): boolean {
  const { left, top, width, height } = region.getBoundingClientRect();
  let scroller = document.elementFromPoint(left + width / 2, top + height / 2);
  while (scroller && scroller !== region && scroller.scrollHeight <= scroller.clientHeight)
    scroller = scroller.parentElement;
  scroller?.scrollBy({ top: direction === "next" ? scrollStep : -scrollStep });
  return true;
}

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
