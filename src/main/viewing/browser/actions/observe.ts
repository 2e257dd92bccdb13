/** The elements of a page as an agent gets to see them: those of all its frames, as one list. */
import { mostTelling, type ObservedElement } from "@riziro/shared/page-visitor";
import type { PageFrame } from "../page/frames";
import type { LivePage } from "../page/live-page";

interface FrameElement extends ObservedElement {
  readonly frame: PageFrame;
}

interface Reading {
  elements: FrameElement[];
  /** How many the page has. */
  total: number;
}

const nothing: Reading = { elements: [], total: 0 };

export async function readElements(page: LivePage, count: number, signal: AbortSignal): Promise<Reading> {
  // The list of frames is fetched at the first iframe that is met. Keeping the promise, and not
  // its result, lets lookups that run side by side share one request.
  let frames: Promise<PageFrame[]> | undefined;

  async function frameAt(outer: PageFrame, id: number): Promise<PageFrame | undefined> {
    const { send } = page.commands({ signal, session: outer.devtools });
    const objectId = await page.objectId({ frame: outer, id, isHarmless: false }, signal);
    if (!objectId) return undefined;
    const { node } = await send("DOM.describeNode", { objectId });
    frames ??= page.frames(signal);
    return (await frames).find(({ frameId }) => frameId === node.frameId);
  }

  /** What a frame shows stands where the frame does. */
  async function readFrame(frame: PageFrame): Promise<Reading> {
    const { elements, total } = await page.visit(frame, signal)("observe", count);
    // Inner frames are read side by side, yet Promise.all keeps the order of the elements, so
    // flattening puts each frame's content where its iframe stood.
    const parts = await Promise.all(
      elements.map(async (element): Promise<Reading> => {
        // An ordinary element brings a total of 0 because the frame's own total counts it already;
        // inner readings add theirs below.
        if (element.role !== "iframe") return { elements: [{ ...element, frame }], total: 0 };
        const inner = await frameAt(frame, element.id);
        return inner ? readFrame(inner) : nothing;
      }),
    );
    const isFrame = ({ role }: ObservedElement) => role === "iframe";
    // An iframe gives way to its content in the count too. With a total of 10, two listed iframes
    // and inner totals of 5 and 0, the result is 10 - 2 + 5 + 0 = 13.
    return {
      elements: parts.flatMap((part) => part.elements),
      total: parts.reduce((sum, part) => sum + part.total, total - elements.filter(isFrame).length),
    };
  }

  const { elements, total } = await readFrame(page.mainFrame);
  return { elements: mostTelling(elements, count), total };
}
