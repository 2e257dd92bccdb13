/*
 * Publishes a global `riziro` through which scripts run in the page reach its functions and its
 * single elements. Page-wide calls go straight to the imported functions, while `element` first
 * looks up a number that `observe` gave out and then binds the functions to what it finds.
 * `observe` therefore comes first, and each new observation drops the earlier numbers.
 */
import type { ElementVisitor, PageVisitor } from "@riziro/shared/page-visitor";
import { clickOn, domAction, pointToPress } from "./dom-action";
import { findFirst } from "./elements";
import { fieldKind, focus, holdsEdits, holdsText, write } from "./fields";
import { endFind, find, nearestMatch, showMatch } from "./find";
import { fingerprint } from "./fingerprint";
import { asksWhoLeaves } from "./leaving";
import { elementNumbered, observe } from "./observe";
import { extract, holds, scroll } from "./reading";

const page: PageVisitor = {
  asksWhoLeaves,
  contentType: () => document.contentType,
  domAction,
  endFind,
  extract,
  find,
  fingerprint,
  holds,
  holdsEdits,
  nearestMatch,
  observe,
  scroll,
  showMatch,
  pointToPress(selector) {
    const found = findFirst(selector);
    return found && pointToPress(found);
  },
};

const visitorOf = (element: Element): ElementVisitor => ({
  clickOn: () => clickOn(element),
  place: () => pointToPress(element),
  fieldKind: () => fieldKind(element),
  focus: () => focus(element),
  holds: (text) => holdsText(element, text),
  // Null would turn into 0 and pass for a real position, so a missing `aria-valuenow` becomes NaN.
  sliderValue: () => Number(element.ariaValueNow ?? NaN),
  write: (text) => write(element, text),
});

function element(id: number, isHarmless: boolean): ElementVisitor | undefined {
  const found = elementNumbered(id, isHarmless);
  return found && visitorOf(found);
}

Object.assign(globalThis, { riziro: { page, element, elementNumbered } });
