import type { Place } from "@riziro/shared/page-visitor";
import type { PageFrame, SoughtElement } from "../page/frames";
import type { LivePage } from "../page/live-page";

/** Where the pointer goes to be on the element. */
export async function centerOf(element: SoughtElement, page: LivePage, signal: AbortSignal): Promise<Place> {
  const place = await page.visitElement(element, signal)("place");
  if (!place) throw new Error("目标元素当前不可点击，请重新观察页面。");
  return inPage(place, element.frame, page, signal);
}

/** Many menus open when the pointer rests on them. */
export async function pointAt(place: Place, frame: PageFrame, page: LivePage, signal: AbortSignal): Promise<void> {
  const { x, y } = await inPage(place, frame, page, signal);
  await page.commands({ signal }).send("Input.dispatchMouseEvent", { type: "mouseMoved", x, y });
}

async function inPage({ x, y }: Place, frame: PageFrame, page: LivePage, signal: AbortSignal): Promise<Place> {
  const corner = await cornerOf(frame, page, signal);
  return { x: x + corner.x, y: y + corner.y };
}

/** The browser counts from the corner of the outermost frame that shares a session with this one. */
async function cornerOf({ frameId, parent }: PageFrame, page: LivePage, signal: AbortSignal): Promise<Place> {
  if (!parent) return { x: 0, y: 0 };
  const { send } = page.commands({ signal, session: parent.devtools });
  const { backendNodeId } = await send("DOM.getFrameOwner", { frameId });
  const { model } = await send("DOM.getBoxModel", { backendNodeId });
  let outermost = parent;
  while (outermost.parent?.devtools === parent.devtools) outermost = outermost.parent;
  const outer = await cornerOf(outermost, page, signal);
  return { x: outer.x + model.content[0]!, y: outer.y + model.content[1]! };
}
