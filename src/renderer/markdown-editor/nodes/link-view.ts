import type { MarkViewConstructor } from "@tiptap/pm/view";
import { legiblePath } from "../../lib/display-path";
import { fileAtAddress } from "../../timeline/files/file-names";

/**
 * A link without an address of the browser's own: it would write that into the corner of the window, and a click would
 * take the page away. What is copied has it all the same.
 */
export const linkView: MarkViewConstructor = (mark) => {
  const dom = document.createElement("a");
  const { href, title, isBare } = mark.attrs as { href: string; title: string | null; isBare: boolean };
  dom.dataset.address = isBare ? "" : href;
  if (!isBare) dom.title = title ?? legibleAddress(href).slice(0, 200);
  return { dom, contentDOM: dom };
};

/** A file is named as people know it. The parts of a web address stay apart. */
function legibleAddress(address: string): string {
  const file = /^https?:/i.test(address) ? undefined : fileAtAddress(address);
  return file ? legiblePath(file.path) : address;
}
