/*
 * Builds a tiny binary deck byte by byte and checks the text and markup read from it. The helpers
 * nest records as the format does, and the places written into the directory and the edit must
 * match the order in which the streams are joined. The one picture is not a drawable one, so the
 * notice has to appear between the two texts.
 */
import { CFB } from "@e965/xlsx";
import { expect, test } from "vitest";
import { slidesBinaryMarkup, slidesBinaryText } from "./slides-binary";

const numbers = (...values: number[]) => Buffer.concat(values.map((value) => Buffer.from(Int32Array.of(value).buffer)));
function record(type: number, content: Buffer | Buffer[], instance = 0): Buffer {
  const inner = Buffer.isBuffer(content) ? content : Buffer.concat(content);
  const head = Buffer.alloc(8);
  // An array of records makes a container, marked by 15 in the low four bits; the instance takes
  // the twelve above.
  head.writeUInt16LE((instance << 4) | (Buffer.isBuffer(content) ? 0 : 15), 0);
  head.writeUInt16LE(type, 2);
  head.writeUInt32LE(inner.length, 4);
  return Buffer.concat([head, inner]);
}
/**
 * Eight bytes, so the reader takes four short numbers: top, left, right, bottom.
 */
const place = record(0xf010, Buffer.from(Int16Array.of(10, 10, 50, 50).buffer));

/** With one slide, on which lie a text, and an object that brings its drawing as Windows would draw it, with its title. */
function deck(): Uint8Array {
  const words = (text: string) =>
    record(0xf00d, [record(0x0f9f, numbers(4)), record(0x0fa0, Buffer.from(text, "utf16le"))]);
  // The bytes 4 and 0x41 are 0x4104, which without its two top bits is option 0x0104; its value 1
  // means the first picture.
  const picture = record(0xf00b, Buffer.from([4, 0x41, 1, 0, 0, 0]), 1);
  // The empty first shape stands for the group itself, which the reader skips.
  const shapes = [[], [place, words("季度销售")], [picture, place, words("单位：万元")]].map((parts) =>
    record(0xf004, parts),
  );
  const slide = record(0x03ee, [record(0x040c, [record(0xf003, shapes)])]);
  const store = record(0xf001, [record(0xf007, Buffer.alloc(36))]);
  const list = record(0x0ff0, [record(0x03f3, numbers(2))]);
  const document = record(0x03e8, [record(0x03e9, numbers(100, 100)), list, record(0x040b, [store])]);
  // Two places from id 1 on: the document at 0 and the slide right after it.
  const directory = record(0x1772, numbers(1 | (2 << 20), 0, document.length));
  const latest = document.length + slide.length + directory.length;
  const edit = record(0x0ff5, numbers(0, 0, 0, latest - directory.length, 1));
  const container = CFB.utils.cfb_new();
  const file = {
    "PowerPoint Document": [document, slide, directory, edit],
    "Current User": [numbers(0, 0, 0, 0, latest)],
  };
  for (const [name, parts] of Object.entries({ ...file, Pictures: [record(0xf01a, Buffer.from("EMF"))] })) {
    CFB.utils.cfb_add(container, name, Buffer.concat(parts));
  }
  return CFB.write(container, { type: "buffer" }) as Uint8Array;
}

test("where an old deck has a chart that nobody can draw, it says so, and keeps the words on it", () => {
  expect(slidesBinaryText(deck())).toBe("季度销售\n（这里的图表或图形不能预览）\n单位：万元");
  expect(slidesBinaryMarkup(deck())).toMatch(
    /季度销售.*<span class="not-shown">这里的图表或图形不能预览<\/span>.*单位：万元/,
  );
});
