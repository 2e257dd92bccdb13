/** The older PowerPoint format (97 to 2003), which WPS writes too: records in records, and pictures in a stream beside. */
import { CFB } from "@e965/xlsx";
import { ClosedDocumentError } from "../office/archive";
import { escaped, findPicture, notShown } from "./markup";
import { deckMarkup, type SlideBox } from "./deck-markup";

interface Entry {
  type: number;
  /** Says which of several records of one type it is. */
  instance: number;
  /**
   * Without the head of eight bytes, and a view into the file's bytes, not a copy.
   */
  content: Buffer;
  isContainer: boolean;
}

const DOCUMENT_SIZE = 0x03e9;
const SLIDE_LIST = 0x0ff0;
const SLIDE_OF_LIST = 0x03f3;
const [TEXT_KIND, WIDE_TEXT, NARROW_TEXT, TEXT_LOOK, TEXT_FROM_LIST] = [0x0f9f, 0x0fa0, 0x0fa8, 0x0fa1, 0x0f9e];
const [DRAWING, GROUP, SHAPE, GROUP_SPACE] = [0x040c, 0xf003, 0xf004, 0xf009];
const [SHAPE_OPTIONS, SHAPE_TEXT, CHILD_PLACE, SHAPE_PLACE] = [0xf00b, 0xf00d, 0xf00f, 0xf010];
/**
 * The number of an option inside SHAPE_OPTIONS, not a type of record like those above.
 */
const PICTURE_INDEX = 0x0104;

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/**
 * Places are in eighths of a point, so a width of 5760 is 720 points.
 */
export function slidesBinaryMarkup(bytes: Uint8Array): string {
  const { width, height, slides } = readSlides(bytes);
  return deckMarkup({ width, height, unitsPerPoint: 8 }, slides);
}

export const slidesBinaryText = (bytes: Uint8Array): string =>
  readSlides(bytes)
    .slides.map((boxes) => boxes.flatMap(({ text }) => text || []).join("\n"))
    .join("\n\n");

/**
 * Goes from the user stream to the latest edit, from there to the places of all parts, and by them
 * to the document record and each slide. Records refer to slides by id only, so savedPlaces must
 * come first.
 */
function readSlides(bytes: Uint8Array) {
  const container = CFB.read(bytes, { type: "buffer" });
  const stream = (name: string) => Buffer.from(CFB.find(container, name)?.content ?? []);
  const file = stream("PowerPoint Document");
  const user = stream("Current User");
  if (user.readUInt32LE(12) === 0xf3d1c4df) throw new ClosedDocumentError("这个演示文稿有密码保护，请去掉密码后重试");
  const { places, document } = savedPlaces(file, user.readUInt32LE(16));
  // Kept as an array because the size, the slide list and the pictures are each searched in it,
  // and a generator can be run through only once.
  const parts = [...entries(recordAt(file, places.get(document)!).content)];
  const size = parts.find(({ type }) => type === DOCUMENT_SIZE)!.content;
  const [width, height] = [size.readInt32LE(0), size.readInt32LE(4)];
  const pictures = picturesOf(parts, stream("Pictures"));

  const slides = slideList(parts).map(({ id, texts }) => {
    const slide = recordAt(file, places.get(id)!);
    const drawing = find(slide.content, DRAWING);
    // A slide without a drawing stays in the list as an empty one, so the slides after it keep
    // their numbers.
    return drawing ? boxesOf(drawing.content, texts, pictures) : [];
  });
  return { width, height, slides };
}

function* entries(bytes: Buffer): Generator<Entry> {
  // Fewer than eight bytes cannot hold a head and are left over. Even an empty record moves the
  // place on by eight, so the loop ends.
  for (let place = 0; place + 8 <= bytes.length;) {
    const entry = recordAt(bytes, place);
    yield entry;
    place += 8 + entry.content.length;
  }
}

function recordAt(bytes: Buffer, place: number): Entry {
  // The low four bits are 15 for a container and the upper twelve are the instance: 0x0010 is
  // instance 1 and no container. A length past the end is cut by subarray.
  const head = bytes.readUInt16LE(place);
  const length = bytes.readUInt32LE(place + 4);
  return {
    type: bytes.readUInt16LE(place + 2),
    instance: head >> 4,
    isContainer: (head & 15) === 15,
    content: bytes.subarray(place + 8, place + 8 + length),
  };
}

/** The first record of this type, however deep it lies. */
function find(bytes: Buffer, type: number): Entry | undefined {
  for (const entry of entries(bytes)) {
    const found = entry.type === type ? entry : entry.isContainer ? find(entry.content, type) : undefined;
    if (found) return found;
  }
  return undefined;
}

/** Each save adds to the file; the latest place of a part holds. */
function savedPlaces(file: Buffer, latest: number): { places: Map<number, number>; document: number } {
  const places = new Map<number, number>();
  let document = 0;
  const seen = new Set<number>();
  // Runs from the newest edit back to older ones. An edit place of 0 ends the chain, and seen
  // stops one that leads back into itself.
  for (let edit = latest; edit > 0 && !seen.has(edit);) {
    seen.add(edit);
    const { content } = recordAt(file, edit);
    // The newest edit that names a document decides, as it is visited first.
    document ||= content.readUInt32LE(16);
    const directory = recordAt(file, content.readUInt32LE(12)).content;
    for (let at = 0; at + 4 <= directory.length;) {
      const head = directory.readUInt32LE(at);
      // The upper twelve bits count the places that follow, the lower twenty give the first id:
      // 0x00200001 announces ids 1 and 2, and the next head lies twelve bytes on.
      const count = head >>> 20;
      for (let index = 0; index < count; index++) {
        const id = (head & 0xfffff) + index;
        // Newer edits have been read already, so an id that is known must not be overwritten by an
        // older place.
        if (!places.has(id)) places.set(id, directory.readUInt32LE(at + 4 + index * 4));
      }
      at += 4 + count * 4;
    }
    edit = content.readUInt32LE(8);
  }
  return { places, document };
}

interface Text {
  kind: number;
  text: string;
  look?: Buffer;
}

/** Which slides there are, in their order, with the texts that stand in the outline and not in a shape. */
function slideList(parts: readonly Entry[]): { id: number; texts: Text[] }[] {
  const slides: { id: number; texts: Text[] }[] = [];
  const list = parts.find(({ type, instance }) => type === SLIDE_LIST && instance === 0);
  let waiting: Entry[] = [];
  // Texts follow the slide they belong to, so they are handed over when the next slide begins and
  // once more after the loop. Texts before the first slide have no owner and are dropped.
  const close = () => slides.at(-1)?.texts.push(...textsOf(waiting));
  for (const entry of list ? entries(list.content) : []) {
    if (entry.type !== SLIDE_OF_LIST) waiting.push(entry);
    else {
      close();
      waiting = [];
      slides.push({ id: entry.content.readUInt32LE(0), texts: [] });
    }
  }
  close();
  return slides;
}

/**
 * TEXT_KIND opens a text, and the records after it fill in its words and its look. Words with no
 * kind before them are passed over.
 */
function textsOf(records: Iterable<Entry>): Text[] {
  const texts: Text[] = [];
  for (const { type, content } of records) {
    const last = texts.at(-1);
    if (type === TEXT_KIND) texts.push({ kind: content.readUInt32LE(0), text: "" });
    else if (type === WIDE_TEXT && last) last.text = content.toString("utf16le");
    else if (type === NARROW_TEXT && last) last.text = content.toString("latin1");
    else if (type === TEXT_LOOK && last) last.look = content;
  }
  return texts;
}

function picturesOf(parts: readonly Entry[], stream: Buffer): (string | undefined)[] {
  const group = parts.find(({ type }) => type === 0x040b);
  const store = group && find(group.content, 0xf001);
  const blips = store ? [...entries(store.content)].filter(({ type }) => type === 0xf007) : [];
  return blips.map(({ content }) => {
    const at = content.readUInt32LE(28);
    // A picture that cannot be read keeps an undefined slot, because shapes refer to pictures by
    // their position in this list.
    return at + 8 <= stream.length ? findPicture(recordAt(stream, at).content) : undefined;
  });
}

function boxesOf(drawing: Buffer, texts: readonly Text[], pictures: readonly (string | undefined)[]): SlideBox[] {
  const boxes: SlideBox[] = [];

  function walk(bytes: Buffer, place: (inner: Box) => Box): void {
    // The first shape on each level describes the group itself and is not drawn.
    let isFirst = true;
    for (const entry of entries(bytes)) {
      if (entry.type === GROUP) {
        const [own] = entries(entry.content);
        const space = own && find(own.content, GROUP_SPACE)?.content;
        const outer = own && boxOfShape(own.content);
        // The group's outer box is in the measure of what holds it, so it goes through place
        // first; groups in groups thus add up to the measure of the slide.
        walk(entry.content, space && outer ? inGroup(boxOf(space), place(outer)) : place);
      } else if (entry.type === SHAPE && !isFirst) addShape(entry.content, place);
      else if (entry.isContainer && entry.type !== SHAPE) walk(entry.content, place);
      if (entry.type === SHAPE) isFirst = false;
    }
  }

  function addShape(shape: Buffer, place: (inner: Box) => Box): void {
    const own = boxOfShape(shape);
    // Without a place there is nowhere to draw, so the text of such a shape is left out too.
    if (!own) return;
    const { left, top, right, bottom } = place(own);
    const add = (content: Pick<SlideBox, "html" | "text" | "isPicture">) =>
      boxes.push({ left, top, width: right - left, height: bottom - top, ...content });

    const options = find(shape, SHAPE_OPTIONS);
    // Pictures count from 1, and 0 means none, hence the minus one below.
    const pictureIndex = (options && option(options, PICTURE_INDEX)) ?? 0;
    const picture = pictures[pictureIndex - 1];
    if (picture) add({ html: `<img alt="" src="${picture}">`, isPicture: true });
    else if (pictureIndex > 0) add(notShown);

    const textPart = find(shape, SHAPE_TEXT);
    const records = textPart ? [...entries(textPart.content)] : [];
    const reference = records.find(({ type }) => type === TEXT_FROM_LIST);
    // A reference is a position among the texts from the slide list; otherwise the shape carries
    // its own words, of which the first text counts.
    const found = reference ? texts[reference.content.readUInt32LE(0)] : textsOf(records)[0];
    const text = found?.text.replace(/[\r\v]/g, "\n").trim();
    // The markup is made from the untouched text, since textMarkup still needs to tell paragraph
    // ends from line breaks.
    if (found && text) add({ html: textMarkup(found), text });
  }

  walk(drawing, (inner) => inner);
  return boxes;
}

const boxOf = (bytes: Buffer): Box => ({
  left: bytes.readInt32LE(0),
  top: bytes.readInt32LE(4),
  right: bytes.readInt32LE(8),
  bottom: bytes.readInt32LE(12),
});

function boxOfShape(shape: Buffer): Box | undefined {
  for (const { type, content } of entries(shape)) {
    if (type === CHILD_PLACE) return boxOf(content);
    if (type !== SHAPE_PLACE) continue;
    // The same four values come as short or long numbers, told apart by the length, and here top
    // stands before left, unlike in boxOf.
    const read = (index: number) =>
      content.length < 16 ? content.readInt16LE(index * 2) : content.readInt32LE(index * 4);
    return { top: read(0), left: read(1), right: read(2), bottom: read(3) };
  }
  return undefined;
}

/** From the measure inside a group to that of what holds it. */
function inGroup(space: Box, outer: Box): (inner: Box) => Box {
  // With a space from 0 to 100 and an outer box from 200 to 400, across is 2 and an inner left of
  // 25 lands at 250. The 1 avoids dividing by zero in a space without extent.
  const across = (outer.right - outer.left) / (space.right - space.left || 1);
  const down = (outer.bottom - outer.top) / (space.bottom - space.top || 1);
  return ({ left, top, right, bottom }) => ({
    left: outer.left + (left - space.left) * across,
    right: outer.left + (right - space.left) * across,
    top: outer.top + (top - space.top) * down,
    bottom: outer.top + (bottom - space.top) * down,
  });
}

function option({ content, instance }: Entry, wanted: number): number | undefined {
  // Here the instance is the number of options. Each takes six bytes: two for its number, whose
  // top two bits are flags and masked away, and four for its value.
  for (let index = 0; index < instance && index * 6 + 6 <= content.length; index++) {
    if ((content.readUInt16LE(index * 6) & 0x3fff) === wanted) return content.readUInt32LE(index * 6 + 2);
  }
  return undefined;
}

const isTitle = (kind: number) => kind === 0 || kind === 6;

function textMarkup({ kind, text, look }: Text): string {
  const size = (look && sizeOf(look, text.length)) ?? (isTitle(kind) ? 40 : kind === 1 ? 26 : 18);
  // "a\vb\rc" makes two paragraphs, the first with a break in it. Breaks are put in after
  // escaping, or they would be shown as text.
  const lines = text.split("\r").map((line) => escaped(line.replaceAll("\v", "\n")).replaceAll("\n", "<br>"));
  const name = isTitle(kind) ? "h3" : "p";
  return lines.map((line) => `<${name} style="font-size:${size}pt">${line || "<br>"}</${name}>`).join("");
}

/** Bytes of each value of a paragraph's look that a bit of its mask announces, in the order in which they stand. */
// prettier-ignore
const paragraphValues: readonly (readonly [number, number])[] = [
  [0xf, 2], [0x80, 2], [0x10, 2], [0x40, 2], [0x20, 4], [0x800, 2], [0x1000, 2], [0x2000, 2], [0x4000, 2], [0x100, 2],
  [0x400, 2], [0x8000, 2], [0x100000, -1], [0x10000, 2], [0xe0000, 2], [0x200000, 2],
];
// prettier-ignore
const beforeSize: readonly (readonly [number, number])[] = [
  [0x3eb7, 2], [0x10000, 2], [0x200000, 2], [0x400000, 2], [0x800000, 2],
];

/** The size in which a text begins. */
function sizeOf(look: Buffer, length: number): number | undefined {
  // The look has paragraph stretches first and character stretches after them. Values have no
  // fixed places, so each one before the size must be stepped over; one wrong width spoils
  // everything behind it.
  let place = 0;
  const skip = (mask: number, values: readonly (readonly [number, number])[]) => {
    for (const [bits, bytes] of values) {
      // A negative width marks a list: two bytes of count and four for each item, so two items
      // take ten bytes.
      if (mask & bits) place += bytes < 0 ? 2 + look.readUInt16LE(place) * 4 : bytes;
    }
  };
  try {
    // Paragraph stretches also cover the closing mark of the text, so five characters are done
    // only when six are covered.
    for (let covered = 0; covered <= length;) {
      covered += look.readUInt32LE(place);
      const mask = look.readUInt32LE(place + 6);
      // Four bytes of count, two between, and four of mask.
      place += 10;
      skip(mask, paragraphValues);
    }
    const mask = look.readUInt32LE(place + 4);
    place += 8;
    skip(mask, beforeSize);
    return mask & 0x20000 ? look.readUInt16LE(place) : undefined;
  } catch {
    // Reading past the end throws; the caller then falls back to the usual size for the kind of
    // text.
    return undefined;
  }
}
