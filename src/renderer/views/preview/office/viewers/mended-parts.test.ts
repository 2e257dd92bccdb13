/*
 * Runs the mending of Word bodies and of pictures on tiny archives that are zipped in memory, then
 * unzips the result and compares single parts. Each test holds something that must change beside
 * something similar that must not, or gives the whole text expected.
 */
import { strFromU8, strToU8, unzipSync, zipSync } from "fflate";
import { expect, test } from "vitest";
import { withMendedBody } from "./mended-body";
import { withMendedPictures } from "./mended-pictures";

test("underlined room at the end of a paragraph is kept, and other spaces stay as they are", () => {
  const run = (text: string, line = "single") => `<w:r><w:rPr><w:u w:val="${line}"/></w:rPr><w:t>${text}</w:t></w:r>`;
  // `sign` stands only in the first paragraph. In the second, another run follows the spaces, and
  // in the third the underline is "none", so neither may gain one.
  const body = (sign: string) =>
    `<w:p>${run("　　" + sign)}<w:bookmarkEnd w:id="0"/></w:p><w:p>${run("  ")}${run("日")}</w:p><w:p>${run("  ", "none")}</w:p>`;
  const document = zipSync({ "word/document.xml": strToU8(body("")), "word/styles.xml": strToU8("<s/>") });
  const parts = unzipSync(new Uint8Array(withMendedBody(document.buffer)));
  expect(strFromU8(parts["word/document.xml"]!)).toBe(body("\u2060"));
  expect(strFromU8(parts["word/styles.xml"]!)).toBe("<s/>");
});

test("dots stand below Chinese letters, and above Japanese ones", () => {
  const dotsOf = (text: string) => {
    const body = `<w:r><w:rPr><w:em w:val="dot"/></w:rPr><w:t>${text}</w:t></w:r>`;
    const parts = unzipSync(new Uint8Array(withMendedBody(zipSync({ "word/document.xml": strToU8(body) }).buffer)));
    return /w:em w:val="(\w+)"/.exec(strFromU8(parts["word/document.xml"]!))![1];
  };
  // Both words hold Chinese characters; the one kana in the second is what keeps its dots above.
  expect(["着重", "重要な"].map(dotsOf)).toEqual(["underDot", "dot"]);
});

test("drawings lose the web pages in them, and keep what stands in their place", () => {
  // Called without pages, it gives the expected result. The second page holds another inside it,
  // so the cut must last until the outer one closes.
  const drawing = (...pages: string[]) => `<svg><switch>${pages.join("")}<text>甲</text></switch></svg>`;
  const pages = [
    "<foreignObject a='1'/>",
    "<svg:foreignObject><p><foreignObject>乙</foreignObject></p></svg:foreignObject>",
  ];
  const document = zipSync({ "word/media/image1.SVG": strToU8(drawing(...pages)) });
  const parts = unzipSync(new Uint8Array(withMendedPictures(document.buffer)));
  expect(strFromU8(parts["word/media/image1.SVG"]!)).toBe(drawing());
});

test("a photo is drawn as it lies in the file, which is how Office shows it", () => {
  // The `true` makes each character one byte. Turn 6 is among the marks and has its "Exif"
  // overwritten; turn 1 is not, and its photo must come back byte for byte.
  const photo = (turn: number) =>
    strToU8(`\xff\xd8Exif\0\0II*\0\x12\x01\x03\0\x01\0\0\0${String.fromCharCode(turn)}\0`, true);
  const document = zipSync({ "ppt/media/1.jpeg": photo(6), "ppt/media/2.JPG": photo(1) });
  const parts = unzipSync(new Uint8Array(withMendedPictures(document.buffer)));
  expect(strFromU8(parts["ppt/media/1.jpeg"]!, true)).not.toContain("Exif");
  expect(parts["ppt/media/2.JPG"]).toEqual(photo(1));
});
