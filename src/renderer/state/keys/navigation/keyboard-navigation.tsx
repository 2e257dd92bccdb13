/*
 * Lets the window be worked by keyboard: a mounted component hears keydown on the window and turns
 * presses into focus moves, scrolling or commands. Plain page keys are tried first as file
 * scrolling, then the key becomes a command; with Alt it leads between parts of the window,
 * without Alt it goes through scrolling, the region, the registered handlers and the nearest
 * element. The component also registers a handler of its own, which the same chain reaches through
 * `navigate`.
 */
import { useEffect } from "react";
import { isMac } from "../../../lib/platform";
import { isEditable } from "../../../lib/focusable";
import { isInOverlay } from "../key-target";
import { useShortcut } from "../shortcuts/keyboard-shortcuts";
import * as marks from "./marks";
import {
  moveFocusFallback,
  moveInRegion,
  moveToNearest,
  moveToPart,
  scrollConversation,
  scrollFileByPage,
} from "./moves";
import {
  isDirection,
  keyToNavigationCommand,
  navigate,
  onNavigation,
  type NavigationCommand,
} from "./navigation-commands";

/** Shows nothing; while it is there the window can be worked with arrows, Enter and Escape. */
export function KeyboardNavigation() {
  useShortcut("focus-input", marks.focusHome);
  useEffect(() => {
    // Handlers are sorted by falling priority, so at -100 this one is asked after each handler
    // registered with a higher number.
    const forget = onNavigation(fallback, -100);
    // Views hear their keys first: what they have used is none of our business.
    window.addEventListener("keydown", onKeyDown);
    return () => {
      forget();
      window.removeEventListener("keydown", onKeyDown);
    };
  }, []);
  return null;
}

function onKeyDown(event: KeyboardEvent): void {
  const { target } = event;
  if (event.defaultPrevented || event.isComposing || isInOverlay(target) || !(target instanceof HTMLElement)) return;
  const hasModifier = event.ctrlKey || event.metaKey || event.shiftKey || event.altKey;
  // A modifier or an editable target leaves PageUp, PageDown, Home and End to the browser.
  if (!hasModifier && !isEditable(target) && scrollFileByPage(target, event.key)) return event.preventDefault();
  const command = keyToNavigationCommand(event);
  if (!command) return;
  // On macOS these go from word to word in a text.
  if (isMac() && event.altKey && isEditable(target) && (command === "left" || command === "right")) return;
  // The press is taken only when something was done, so an unused key keeps its usual effect. Alt
  // with Enter or Escape does nothing here, as neither is a direction.
  if (event.altKey ? isDirection(command) && moveToPart(target, command) : moveWithoutAlt(target, command)) {
    event.preventDefault();
    event.stopPropagation();
  }
}

function moveWithoutAlt(target: HTMLElement, command: NavigationCommand): boolean {
  if (isEditable(target)) return false;
  const item = marks.itemOf(target);
  if (isDirection(command) && (scrollConversation(target, command) || moveInRegion(target, command))) return true;
  // On a sidebar item the handlers come before the nearest element; elsewhere the nearest element
  // comes first and the handlers last.
  if (item && navigate(command)) return true;
  if (isDirection(command) && moveToNearest(target, command)) return true;
  return !item && navigate(command);
}

function fallback(command: NavigationCommand): boolean {
  const item = marks.itemOf(document.activeElement);
  // Down on the last item goes home. For other cases on an item `moveFocusFallback` answers false,
  // which lets `moveWithoutAlt` go on to the nearest element.
  if (item && command === "next" && item === marks.findLastSidebarItem()) return marks.focusHome();
  return moveFocusFallback(command);
}
