/*
 * Turns an element into the point where the pointer can reach it, counted from the corner of the
 * outermost page. The element is scrolled into view before its box is measured, since scrolling
 * moves the box. The offset of its frame, summed up through the parents, is added last.
 */
import type { PageFrame } from "../page/frames";
import type { LivePage } from "../page/live-page";
import type { SeenElement } from "./references";

interface Place {
  x: number;
  y: number;
}

/** Where the pointer goes to be on the element. */
export async function centerOf(
  { frame, backendNodeId }: SeenElement,
  page: LivePage,
  assertCurrent: () => void,
  signal: AbortSignal,
): Promise<Place> {
  const { send } = page.commands({ signal, session: frame.devtools });
  await send("DOM.scrollIntoViewIfNeeded", { backendNodeId });
  assertCurrent();
  const { model } = await send("DOM.getBoxModel", { backendNodeId });
  assertCurrent();
  if (model.content.length < 8) throw new Error("目标元素当前不可点击，请重新观察页面。");
  // The box holds four corners as x and y in turn: 10,20, 110,20, 110,60, 10,60 gives x = 240 / 4
  // = 60 and y = 160 / 4 = 40.
  const [x, y] = [0, 1].map((axis) => sum(model.content.filter((_, index) => index % 2 === axis)) / 4) as [
    number,
    number,
  ];
  const { x: left, y: top } = await cornerOf(frame, page, signal);
  return { x: x + left, y: y + top };
}

/** A frame with a session of its own counts from its own corner. */
async function cornerOf({ frameId, devtools, parent }: PageFrame, page: LivePage, signal: AbortSignal): Promise<Place> {
  if (!parent) return { x: 0, y: 0 };
  const outer = await cornerOf(parent, page, signal);
  // Frames in one session already count from the same corner, so adding this one's own would shift
  // the point twice.
  if (parent.devtools === devtools) return outer;
  const { send } = page.commands({ signal, session: parent.devtools });
  const { backendNodeId } = await send("DOM.getFrameOwner", { frameId });
  const { model } = await send("DOM.getBoxModel", { backendNodeId });
  return { x: outer.x + model.content[0]!, y: outer.y + model.content[1]! };
}

const sum = (numbers: readonly number[]) => numbers.reduce((total, each) => total + each, 0);
