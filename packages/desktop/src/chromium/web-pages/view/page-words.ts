import type { ViewPointing } from "@riziro/shared/web-view";
import type { WebPagePart } from "../../../web-pages";

/**
 * What the page tells of itself, by a script in a world of its own. It still is the word of a foreign page, so every
 * message is read here before anybody uses it.
 */
const world = "riziro-view";
const binding = "tellView";

export async function followPageWords({ kind, devtools }: WebPagePart): Promise<void> {
  if (kind === "worker") return;
  await Promise.all([
    // Without it a world that comes later gets no binding.
    devtools.send("Runtime.enable"),
    devtools.send("Runtime.addBinding", { name: binding, executionContextName: world }),
    devtools.send("Page.addScriptToEvaluateOnNewDocument", {
      ...{ source: `{ ${pointingScript} }`, worldName: world, runImmediately: true },
    }),
  ]);
}

export function readPointing({ name, payload }: { name: string; payload: string }): ViewPointing | undefined {
  if (name !== binding) return undefined;
  const { cursor, link, hint } = JSON.parse(payload) as Record<string, unknown>;
  return {
    cursor: cursorNames.has(String(cursor)) ? String(cursor) : "default",
    link: typeof link === "string" ? link.slice(0, 2_000) : "",
    hint: typeof hint === "string" ? hint.slice(0, 1_000) : "",
  };
}

const cursorNames = new Set(
  (
    "default none context-menu help pointer progress wait cell crosshair text vertical-text alias copy move no-drop " +
    "not-allowed grab grabbing all-scroll col-resize row-resize n-resize e-resize s-resize w-resize ne-resize nw-resize " +
    "se-resize sw-resize ew-resize ns-resize nesw-resize nwse-resize zoom-in zoom-out"
  ).split(" "),
);

/** What is under the pointer: its cursor, its link and its title. */
const pointingScript = `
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
      const titled = path.find((element) => element.title || element.getAttribute("title"));
      const words = JSON.stringify({
        cursor: cursorOf(path[0], event),
        link: link ? String(link.href.baseVal ?? link.href) : "",
        hint: String((titled?.title || titled?.getAttribute("title")) ?? ""),
      });
      if (words !== told) ${binding}((told = words));
    });
  };
  for (const name of ["mousemove", "mousedown", "mouseup"]) {
    addEventListener(name, look, { capture: true, passive: true });
  }
  // Another frame may tell next, and this one has to tell anew afterwards.
  addEventListener("mouseout", (event) => event.relatedTarget === null && (told = ""), { capture: true, passive: true });
`;
