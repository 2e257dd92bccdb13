/** Shows the person which element the agent is working on. It never keeps the agent from working. */
import type { DevToolsSession } from "@riziro/desktop";
import type { LivePage } from "../page/live-page";
import type { SoughtElement } from "../page/frames";

const SHOWN_MS = 1200;
/**
 * Weak keys let closed sessions and pages go without any cleaning up here.
 */
const prepared = new WeakSet<DevToolsSession>();
const timers = new WeakMap<LivePage, NodeJS.Timeout>();

const highlightConfig = {
  showInfo: false,
  contentColor: { r: 59, g: 130, b: 246, a: 0.16 },
  borderColor: { r: 59, g: 130, b: 246, a: 0.95 },
};

export function highlight(page: LivePage, element: SoughtElement): void {
  const { devtools } = element.frame;
  // Without this, the timer of an element shown 1,000 ms ago would hide the new one after only 200
  // ms.
  clearTimeout(timers.get(page));
  const isReady = prepared.has(devtools);
  // Marked before the answers arrive, so that a second highlight soon after does not enable the
  // same domains again.
  prepared.add(devtools);
  const shown = Promise.all([
    ...(isReady ? [] : [devtools.send("DOM.enable"), devtools.send("Overlay.enable")]),
    page.objectId(element).then(async (objectId) => {
      if (objectId) await devtools.send("Overlay.highlightNode", { objectId, highlightConfig });
    }),
  ]);
  // Nobody awaits this, so a failure has to be caught here; it ends as a warning, and none at all
  // once the page is closed.
  shown.catch((error: unknown) => {
    if (!page.web.isClosed) console.warn("[受管浏览器] 无法渲染 Agent 操作高亮:", error);
  });
  timers.set(
    page,
    setTimeout(() => devtools.tell("Overlay.hideHighlight"), SHOWN_MS),
  );
}

export function endHighlight(page: LivePage): void {
  if (!timers.has(page)) return;
  clearTimeout(timers.get(page));
  timers.delete(page);
  page.web.devtools.tell("Overlay.hideHighlight");
}
