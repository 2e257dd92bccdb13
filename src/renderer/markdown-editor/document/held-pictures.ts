import type { Root } from "mdast";
import { defaultHandlers } from "mdast-util-to-markdown";

const picture = /(!\[[^\]\n]{0,500}\]\()(data:image\/[^\s)]{1000}[^\s)]*)/g;
const standIn = /data:image\/png;held,(\d+)/g;

/** The parser goes through a text letter by letter. A picture of some megabytes would hold up the page for seconds. */
export function parseWithoutPictures(text: string, parse: (text: string) => Root): Root {
  const held: { address: string; end: number; longer: number }[] = [];
  let longer = 0;
  const short = text.replace(picture, (whole, start: string, address: string, at: number) => {
    const written = `${start}data:image/png;held,${held.length}`;
    const end = at - longer + written.length;
    longer += whole.length - written.length;
    held.push({ address, end, longer });
    return written;
  });
  const tree = parse(short);
  if (held.length === 0) return tree;

  const restored = (value: string) => value.replace(standIn, (whole, place: string) => held[+place]?.address ?? whole);
  const done = new WeakSet();
  function restore(part: object): void {
    if (done.has(part)) return;
    done.add(part);
    for (const [name, value] of Object.entries(part) as [string, unknown][]) {
      if (typeof value === "string") Object.assign(part, { [name]: restored(value) });
      else if (typeof value === "object" && value !== null) restore(value);
    }
    if (!("offset" in part) || typeof part.offset !== "number") return;
    const { offset } = part;
    // Behind `![a](` an address of 2000 letters becomes one of 21, so `end` is 26 and `longer`
    // 1979: offset 27, behind the bracket, becomes 2006.
    const before = held.findLast(({ end }) => end <= offset);
    if (!before) return;
    const whole = offset + before.longer;
    Object.assign(part, { offset: whole, column: whole - text.lastIndexOf("\n", whole - 1) });
  }
  restore(tree);
  return tree;
}

/** Nor is such an address looked through for signs that would have to be escaped. */
export function writeWithoutPictures(write: (image: typeof defaultHandlers.image) => string): string {
  const held: string[] = [];
  const image: typeof defaultHandlers.image = (node, ...place) => {
    const isHeld = /^data:image\/[^\s()<>\\]{1000}/.test(node.url);
    const url = isHeld ? `data:image/png;held,${held.push(node.url) - 1}` : node.url;
    return defaultHandlers.image({ ...node, url }, ...place);
  };
  // The library asks this for the sign a picture begins with. Without it the whole handler would
  // run once more, and hold the address twice.
  image.peek = defaultHandlers.image.peek;
  const text = write(image);
  return held.length > 0 ? text.replace(standIn, (whole, place: string) => held[+place] ?? whole) : text;
}
