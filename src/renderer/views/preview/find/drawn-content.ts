import { drawnBlocks, partsAt, type DrawnBlock } from "../../../lib/drawn-text";
import { createHighlights, isWritten } from "./highlights";
import { createMarks, isContent, type Marks } from "./marks";
import type { PlaceInView, ViewText } from "./view-text";

const QUIET_MS = 150;
/** What a view shows while it reads its file. */
export const BUSY = "[aria-busy=true], [aria-label=正在加载]";

/** The text of content that is drawn whole. */
export const drawnContent = (container: HTMLElement): ViewText => textOf(container, createMarks(), isContent);

/** The same where somebody writes. */
export const writtenContent = (container: HTMLElement): ViewText => textOf(container, createHighlights(), isWritten);

function textOf(container: HTMLElement, marks: Marks, isRead: (around: Element) => boolean): ViewText {
  let marked: readonly PlaceInView[] = [];
  let blocks: readonly DrawnBlock[] = [];
  let observer: MutationObserver | undefined;
  return {
    read() {
      // Marks break texts into pieces, and the content may have changed around them.
      marks.clear();
      blocks = rootsIn(container).flatMap((root) => drawnBlocks(root, isRead));
      // The marks themselves are no news.
      observer?.takeRecords();
      return blocks.length === 0 && container.querySelector(BUSY) ? undefined : blocks.map(({ text }) => text);
    },
    mark(places, active, isLed) {
      if (places !== marked) marks.show(places.map(({ part, from, to }) => partsAt(blocks[part]!, [from, to])));
      marked = places;
      marks.activate(active, isLed);
      observer?.takeRecords();
    },
    selectAll() {
      const roots = rootsIn(container).map((root) => drawnBlocks(root, isRead).flatMap(({ nodes }) => nodes));
      // Around what was read out of a file there may be a notice of ours.
      const [nodes = []] = roots.sort((one, other) => other.length - one.length);
      const [first, last] = [nodes[0]?.node, nodes.at(-1)?.node];
      first?.parentElement?.closest<HTMLElement>("[contenteditable=true]")?.focus();
      if (first && last) getSelection()?.setBaseAndExtent(first, 0, last, last.length);
    },
    nearest() {
      const { top } = container.getBoundingClientRect();
      const first = marks.indexWhere((mark) => mark.getBoundingClientRect().bottom >= top);
      return Math.max(first, 0);
    },
    watch(changed) {
      let timer: number | undefined;
      observer = new MutationObserver(() => {
        clearTimeout(timer);
        timer = window.setTimeout(changed, QUIET_MS);
      });
      observer.observe(container, { childList: true, characterData: true, subtree: true });
      return () => {
        clearTimeout(timer);
        observer?.disconnect();
      };
    },
  };
}

function rootsIn(container: HTMLElement | ShadowRoot): (HTMLElement | ShadowRoot)[] {
  const inner = [...container.querySelectorAll("*")].flatMap(({ shadowRoot }) => shadowRoot ?? []);
  return [container, ...inner.flatMap(rootsIn)];
}
