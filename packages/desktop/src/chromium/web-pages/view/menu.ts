/*
 * Holds both ends of a context menu: a script that hears the request inside a frame, and a reader
 * that turns its words into the menu for the window. The script relies on a `tell` in the scope
 * around it, and leaves alone an event that the page has already prevented.
 */
import type { ViewMenu } from "@riziro/shared/web-view";
import type { createFramePlaces } from "./frame-places";
import { readText } from "./foreign-value";
import type { PageWords } from "./page-words";

export function readMenu(words: PageWords, places: ReturnType<typeof createFramePlaces>, zoom: number): ViewMenu {
  // These come from a foreign page and may be of any type, so texts go through readText with a
  // limit and isEditable counts only when it is exactly `true`.
  const { link, picture, selection, isEditable } = words.said;
  // The script tells a point within its own frame; the places and the zoom turn it into one for
  // the window.
  const { x, y } = places.areaOf(words, zoom);
  return {
    x,
    y,
    link: readText(link, 2_000),
    picture: readText(picture, 2_000),
    selection: readText(selection, 10_000),
    isEditable: isEditable === true,
  };
}

/** Tells what a menu was asked for, unless the page has one of its own. */
export const menuScript = `
  addEventListener("contextmenu", (event) => {
    if (event.defaultPrevented || !event.isTrusted) return;
    event.preventDefault();
    const path = event.composedPath().filter((target) => target instanceof Element);
    const link = path.find((element) => element.matches("a[href], area[href]"));
    const field = path.find((element) => element.matches("input, textarea"));
    const picture = path[0]?.matches("img") ? path[0].currentSrc : "";
    const selected = field?.type === "password" ? "" : field?.value?.slice(field.selectionStart, field.selectionEnd);
    tell("menu", {
      x: event.clientX,
      y: event.clientY,
      picture,
      link: link ? String(link.href.baseVal ?? link.href) : "",
      selection: selected || String(getSelection()),
      isEditable: field ? !field.disabled && !field.readOnly : path[0]?.isContentEditable === true,
    });
  });
`;
