import type { MarkViewConstructor } from "@tiptap/pm/view";

/**
 * A link without an address of the browser's own: it would write that into the corner of the window, and a click would
 * take the page away. What is copied has it all the same.
 */
export const linkView: MarkViewConstructor = (mark) => {
  const dom = document.createElement("a");
  const { href, title, isBare } = mark.attrs as { href: string; title: string | null; isBare: boolean };
  dom.dataset.address = isBare ? "" : href;
  if (!isBare) dom.title = title ?? href.slice(0, 200);
  return { dom, contentDOM: dom };
};
