import type { ViewPointing } from "@riziro/shared/web-view";
import { readText } from "./foreign-value";
import type { PageWords } from "./page-words";

export const readPointing = ({ said: { cursor, link, hint } }: PageWords): ViewPointing => ({
  cursor: cursorNames.has(String(cursor)) ? String(cursor) : "default",
  link: readText(link, 2_000),
  hint: readText(hint, 1_000),
});

const cursorNames = new Set(
  (
    "default none context-menu help pointer progress wait cell crosshair text vertical-text alias copy move no-drop " +
    "not-allowed grab grabbing all-scroll col-resize row-resize n-resize e-resize s-resize w-resize ne-resize nw-resize " +
    "se-resize sw-resize ew-resize ns-resize nesw-resize nwse-resize zoom-in zoom-out"
  ).split(" "),
);

/** Tells what is under the pointer: its cursor, its link and its title. */
export const pointingScript = `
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
  const look = (event) => {
    if (isAwaited) return;
    isAwaited = true;
    const path = event.composedPath().filter((target) => target instanceof Element);
    requestAnimationFrame(() => {
      isAwaited = false;
      if (!path.length) return;
      const link = path.find((element) => element.matches("a[href], area[href]"));
      const titled = path.find((element) => element.getAttribute("title") !== null);
      const pointing = {
        cursor: cursorOf(path[0], event),
        link: link ? String(link.href.baseVal ?? link.href) : "",
        hint: titled?.getAttribute("title") ?? "",
      };
      const words = JSON.stringify(pointing);
      if (words !== told) tell("pointing", pointing);
      told = words;
    });
  };
  for (const name of ["mousemove", "mousedown", "mouseup"]) {
    addEventListener(name, look, { capture: true, passive: true });
  }
  // Another frame may tell next, and this one has to tell anew afterwards.
  addEventListener("mouseout", (event) => event.relatedTarget === null && (told = ""), { capture: true, passive: true });
`;
