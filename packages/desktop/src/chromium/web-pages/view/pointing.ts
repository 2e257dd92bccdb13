/*
 * Tells the window what lies under the pointer and what a menu was asked for. The script looks at
 * most once per animation frame and speaks only when the cursor, link, hint or use of the wheel
 * differs from what it told last; leaving the frame forgets that, so the next look speaks anew. A
 * menu is told only if the page has not prevented the event. On the host, the two readers turn
 * these words into news and rely on nothing that the page claims about their types.
 */
import type { ViewMenu, ViewPointing } from "@riziro/shared/web-view";
import { readText } from "./foreign-value";
import type { createFramePlaces } from "./frame-places";
import type { PageWords } from "./page-words";

/**
 * The script tells the last name of a cursor list, so `url(x), pointer` arrives as "pointer".
 * Whatever is not a known name becomes "default", and takesWheel needs an exact `true`: the string
 * "true" counts as no.
 */
export const readPointing = ({ said: { cursor, link, hint, takesWheel } }: PageWords): ViewPointing => ({
  cursor: cursorNames.has(String(cursor)) ? String(cursor) : "default",
  link: readText(link, 2_000),
  hint: readText(hint, 1_000),
  takesWheel: takesWheel === true,
});

/**
 * Needs the words whole and not just what was said, because the session and context in them tell
 * which frame spoke. A point of 10, 10 means something else in an inner frame than in the page.
 */
export function readMenu(words: PageWords, places: ReturnType<typeof createFramePlaces>, zoom: number): ViewMenu {
  // Nothing has checked these values yet. The script takes no selection out of a password field's
  // value.
  const { link, picture, selection, isEditable } = words.said;
  // Only the corner of the area is used, since the script sends a point without width or height.
  const { x, y } = places.areaOf(words, zoom);
  // The selection may be longer than an address, hence its higher limit. An isEditable that is
  // missing or of another type reads as `false`.
  return {
    x,
    y,
    link: readText(link, 2_000),
    picture: readText(picture, 2_000),
    selection: readText(selection, 10_000),
    isEditable: isEditable === true,
  };
}

/**
 * The names are joined before they are split, so each piece but the last has to end with a space;
 * without it two names would melt into one that no cursor has.
 */
const cursorNames = new Set(
  (
    "default none context-menu help pointer progress wait cell crosshair text vertical-text alias copy move no-drop " +
    "not-allowed grab grabbing all-scroll col-resize row-resize n-resize e-resize s-resize w-resize ne-resize nw-resize " +
    "se-resize sw-resize ew-resize ns-resize nesw-resize nwse-resize zoom-in zoom-out"
  ).split(" "),
);

/** Tells what is under the pointer, and what a menu was asked for when the page has none of its own. */
export const pointingScript = `
  const elementsOf = (event) => event.composedPath().filter((target) => target instanceof Element);
  const linkIn = (path) => {
    const link = path.find((element) => element.matches("a[href], area[href]"));
    return link ? String(link.href.baseVal ?? link.href) : "";
  };
  const cursorOf = (element, event) => {
    const { cursor, userSelect } = getComputedStyle(element);
    if (cursor !== "auto") return cursor.split(",").at(-1).trim();
    if (element.isContentEditable) return "text";
    if (userSelect === "none") return "default";
    const place = document.caretPositionFromPoint?.(event.clientX, event.clientY);
    if (place?.offsetNode.nodeType !== Node.TEXT_NODE) return "default";
    const text = document.createRange();
    text.selectNodeContents(place.offsetNode);
    const isIn = ({ left, right, top, bottom }) =>
      event.clientX >= left && event.clientX <= right && event.clientY >= top && event.clientY <= bottom;
    return [...text.getClientRects()].some(isIn) ? "text" : "default";
  };
  let told = "";
  let isAwaited = false;
  let takesWheel = false;
  const look = (event, path = elementsOf(event)) => {
    if (isAwaited) return;
    isAwaited = true;
    requestAnimationFrame(() => {
      isAwaited = false;
      if (!path.length) return;
      const titled = path.find((element) => element.getAttribute("title") !== null);
      const pointing = {
        cursor: cursorOf(path[0], event),
        link: linkIn(path),
        hint: titled?.getAttribute("title") ?? "",
        takesWheel,
      };
      const words = JSON.stringify(pointing);
      if (words !== told) tell("pointing", pointing);
      told = words;
    });
  };
  for (const name of ["mousemove", "mousedown", "mouseup"]) {
    addEventListener(name, look, { capture: true, passive: true });
  }
  addEventListener("wheel", (event) => {
    const path = elementsOf(event);
    // When all listeners have heard it.
    setTimeout(() => {
      if (takesWheel === event.defaultPrevented) return;
      takesWheel = event.defaultPrevented;
      look(event, path);
    });
  }, { capture: true, passive: true });
  // Another frame may tell next, and this one has to tell anew afterwards.
  addEventListener("mouseout", (event) => event.relatedTarget === null && (told = ""), { capture: true, passive: true });

  addEventListener("contextmenu", (event) => {
    if (event.defaultPrevented || !event.isTrusted) return;
    event.preventDefault();
    const path = elementsOf(event);
    const field = path.find((element) => element.matches("input, textarea"));
    const picture = path[0]?.matches("img") ? path[0].currentSrc : "";
    const selected = field?.type === "password" ? "" : field?.value?.slice(field.selectionStart, field.selectionEnd);
    tell("menu", {
      x: event.clientX,
      y: event.clientY,
      picture,
      link: linkIn(path),
      selection: selected || String(getSelection()),
      isEditable: field ? !field.disabled && !field.readOnly : path[0]?.isContentEditable === true,
    });
  });
`;
