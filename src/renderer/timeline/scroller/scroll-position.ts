import { firstOf } from "../../lib/first-of";

/** An element that is to stay where the reader sees it. */
interface ScrollAnchor {
  kind: "block" | "message";
  id: string;
  /** From the top edge of the region to that of the element; negative when the element begins above it. */
  offset: number;
  /** The message around a block, for when the block is gone. */
  messageId?: string;
  messageOffset?: number;
}

export interface ConversationScrollPosition {
  top: number;
  anchor: ScrollAnchor | null;
}

const attributes = { message: "data-message-id", block: "data-scroll-anchor" };

export function findElementByAttribute(root: ParentNode, attribute: string, value: string): Element | null {
  return root.querySelector(`[${attribute}="${CSS.escape(value)}"]`);
}

/** What stands in view, so that `resolveScrollTop` can bring it back there. */
export function captureScrollPosition(region: Element, top = region.scrollTop): ConversationScrollPosition {
  const shift = top - region.scrollTop;
  const edges = region.getBoundingClientRect();
  const view = { top: edges.top + shift, bottom: edges.bottom + shift };
  const message = firstVisible(region.querySelectorAll(`[${attributes.message}]`), view);
  const block = firstVisible((message ?? region).querySelectorAll(`[${attributes.block}]`), view);
  const offsetOf = (element: Element) => element.getBoundingClientRect().top - view.top;

  const messageId = message?.getAttribute(attributes.message);
  const blockId = block?.getAttribute(attributes.block);
  if (block && blockId) {
    const enclosing = message && messageId ? { messageId, messageOffset: offsetOf(message) } : {};
    return { top, anchor: { kind: "block", id: blockId, offset: offsetOf(block), ...enclosing } };
  }
  if (message && messageId) return { top, anchor: { kind: "message", id: messageId, offset: offsetOf(message) } };
  return { top, anchor: null };
}

/**
 * Elements of a column stand one below the other, so the first that reaches into the view is found by halving: a
 * position is taken at every scroll event, however long the conversation is.
 */
export function firstVisible(elements: ArrayLike<Element>, view: { top: number; bottom: number }): Element | undefined {
  const isBelowTop = (index: number) => elements[index]!.getBoundingClientRect().bottom > view.top;
  const found = elements[firstOf(elements.length, isBelowTop)];
  return found && found.getBoundingClientRect().top < view.bottom ? found : undefined;
}

/** The scroll top at which the anchored element is back where it stood. */
export function resolveScrollTop(region: Element, { top, anchor }: ConversationScrollPosition): number {
  const topWith = (element: Element, offset: number) =>
    Math.max(0, region.scrollTop + element.getBoundingClientRect().top - region.getBoundingClientRect().top - offset);

  const element = anchor && findElementByAttribute(region, attributes[anchor.kind], anchor.id);
  if (element) return topWith(element, anchor.offset);
  const message = anchor?.messageId && findElementByAttribute(region, attributes.message, anchor.messageId);
  if (message) return topWith(message, anchor.messageOffset ?? 0);
  return Math.max(0, top);
}
