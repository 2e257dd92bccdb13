/*
 * Tests the PNG stitcher, the clean-up of captured HTML and the screenshot request. The stitching
 * tests build small PNGs from raw rows, join them, then undo the row filters with the same helper
 * and compare the dots with the rows they began with. The last test sends the request from a page
 * of an in-memory desktop, where a ready PNG stands in for the drawn page, and its later steps
 * rely on the dialog answers set before them.
 */
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { crc32, deflateSync, inflateSync } from "node:zlib";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { ScreenshotRequest } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createScreenshots } from ".";
import { buildScreenshotDocument, sanitizeScreenshotHtml } from "./document";
import { stitchPngSegments } from "./stitch-png";

/**
 * Five dots of three bytes, so a bare row has 15 bytes and a row in a file has 16, the first one
 * naming its way.
 */
const WIDTH = 5;
/** What a row is foretold from: the same dot at the left, above, and left above. */
const foretell = [
  () => 0,
  (left: number) => left,
  (_: number, above: number) => above,
  (left: number, above: number) => (left + above) >> 1,
  (left: number, above: number, corner: number) => {
    // Distance from left + above - corner. With left 10, above 20 and corner 15 the sum is 15, the
    // distances are 5, 5 and 0, and the corner wins. On a tie left goes before above, and above
    // before the corner, as PNG demands.
    const nearest = (value: number) => Math.abs(left + above - corner - value);
    if (nearest(left) <= nearest(above) && nearest(left) <= nearest(corner)) return left;
    return nearest(above) <= nearest(corner) ? above : corner;
  },
];

/** Turns dots into rows as they stand in a file, or back; every row in the given way, or in the one that it names. */
function convert(rows: Buffer[], way: number | undefined): Buffer[] {
  // Holds the real dots of the rows so far, whichever way the conversion goes, because a row is
  // foretold from dots and not from stored differences.
  const dots: Buffer[] = [];
  return rows.map((row, y) => {
    const kind = way ?? row[0]!;
    const given = way === undefined ? row.subarray(1) : row;
    const result = Buffer.alloc(WIDTH * 3);
    // When reading back, this is the very row being filled: the dot at the left has been written
    // by the time the loop needs it.
    const known = way === undefined ? result : given;
    dots.push(known);
    for (let x = 0; x < given.length; x++) {
      // One dot is three bytes, so the left neighbour is at x - 3. Whatever lies outside the
      // picture counts as 0.
      const told = foretell[kind]!(known[x - 3] ?? 0, dots[y - 1]?.[x] ?? 0, dots[y - 1]?.[x - 3] ?? 0);
      // A Buffer keeps only the low eight bits, which makes both directions exact: 3 - 10 is
      // stored as 249, and 249 + 10 = 259 comes back as 3.
      result[x] = way === undefined ? given[x]! + told : given[x]! - told;
    }
    return way === undefined ? result : Buffer.concat([Buffer.of(kind), result]);
  });
}

function chunk(type: string, data: Buffer): Buffer {
  const length = Buffer.alloc(4);
  length.writeUInt32BE(data.length);
  const sum = Buffer.alloc(4);
  // The checksum covers the type and the data, but not the length.
  sum.writeUInt32BE(crc32(Buffer.concat([Buffer.from(type), data])));
  return Buffer.concat([length, Buffer.from(type), data, sum]);
}

/**
 * Another width changes the header alone and the rows keep their 15 bytes. That is enough for a
 * refusal, since the stitcher compares widths before it unpacks any data.
 */
function pngOf(rows: Buffer[], way: number, width = WIDTH): Buffer {
  // Width and height fill only the last of their four bytes, so both must stay below 256. The 8
  // and 2 mean eight bits per colour and plain RGB.
  const header = Buffer.from([0, 0, 0, width, 0, 0, 0, rows.length, 8, 2, 0, 0, 0]);
  const data = deflateSync(Buffer.concat(convert(rows, way)));
  const signature = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  return Buffer.concat([signature, chunk("IHDR", header), chunk("IDAT", data), chunk("IEND", Buffer.alloc(0))]);
}

const someRows = (seed: number) =>
  Array.from({ length: 3 }, (_, y) =>
    Buffer.from(Array.from({ length: 15 }, (_, x) => (seed * 37 + y * 91 + x * x * 13) % 256)),
  );

// Ways 2, 3 and 4 look at the row above. The lower part was written with nothing above it, but in
// the joined picture the upper part's last row stands there, so its first row comes out right only
// if the stitcher rewrites it.
test.each([0, 1, 2, 3, 4])("parts whose rows are written in the way %i become one picture", async (way) => {
  const [upper, lower] = [someRows(way), someRows(way + 9)];
  const whole = Buffer.from(await stitchPngSegments([pngOf(upper, way), pngOf(lower, way)]));
  // Eight bytes of signature, four of length and four of type come before the width, which puts it
  // at 16 and the height at 20.
  expect([whole.readUInt32BE(16), whole.readUInt32BE(20)]).toEqual([WIDTH, 6]);
  const packed: Buffer[] = [];
  // The stitcher writes a chunk for each piece that the packer hands out, so there may be several.
  // Only together do they form one zlib stream. The length stands four bytes before the type.
  for (let at = whole.indexOf("IDAT"); at > 0; at = whole.indexOf("IDAT", at + 4)) {
    packed.push(whole.subarray(at + 4, at + 4 + whole.readUInt32BE(at - 4)));
  }
  const data = inflateSync(Buffer.concat(packed));
  const rows = Array.from({ length: 6 }, (_, y) => data.subarray(y * 16, (y + 1) * 16));
  expect(convert(rows, undefined)).toEqual([...upper, ...lower]);
});

test("parts that do not fit are refused", async () => {
  await expect(stitchPngSegments([])).rejects.toThrow("没有捕获到截图分段");
  const parts = [pngOf(someRows(1), 0), pngOf(someRows(1), 0, 4)];
  await expect(stitchPngSegments(parts)).rejects.toThrow("截图分段宽度不一致：期望 5px，实际 4px");
});

test("what acts stays out of the document", () => {
  const html = `<p onclick="a()" ONLOAD=b title="an on=1">设 on=1 即可</p><script>x</script><iframe src=a>b</iframe><base href=x><meta http-equiv="refresh" content="0">`;
  expect(sanitizeScreenshotHtml(html)).toBe(`<p title="an on=1">设 on=1 即可</p>`);
  // The style text tries to close its own element and the theme class its attribute. Of the class
  // only the letters may remain.
  const content = { html: "", css: "a{}</style ><script>", themeClass: `dark"><b>`, isDark: true };
  const document = buildScreenshotDocument(content, []);
  expect(document).toContain(`class="darkb"`);
  expect(document.match(/<\/style/g)).toHaveLength(2);
});

test("one picture goes to the clipboard or into a file, and every failure is a sentence", async () => {
  const homeDir = mkdtempSync(join(tmpdir(), "riziro-screenshots-"));
  const desktop = createMemoryDesktop();
  const widths: number[] = [];
  const png = pngOf(someRows(1), 0);
  // Notes the width that was asked for, then hands back the picture as the value of the comma
  // expression.
  desktop.hiddenPages.draw(({ area }) => (widths.push(area!.width), png));
  createScreenshots({ desktop, homeDir }).registerHandlers(desktop.messages);
  const { page } = await desktop.windows.open({ address: "app:///" });
  const capture = (request: Partial<ScreenshotRequest>) =>
    page.call("screenshot:capture", { html: "<p>文", mode: "clipboard", ...request });

  expect(await capture({ width: 100 })).toEqual({ success: true, message: "截图已复制到剪贴板" });
  await capture({ width: 5_000 });
  // A width outside the range is moved into it and not refused: 100 becomes 544 and 5,000 becomes
  // 1,664. NaN below is refused.
  expect(widths).toEqual([544, 1_664]);
  expect(desktop.hiddenPages.all()).toEqual([]);
  expect(await capture({ width: NaN })).toEqual({ success: false, message: "截图宽度无效" });
  expect(await capture({ html: "字".repeat(5_000_000) })).toEqual({ success: false, message: "截图内容过大" });

  // No answer has been laid ready for the dialog yet, and that counts as cancelling.
  expect(await capture({ mode: "file" })).toEqual({ success: false, message: "已取消保存" });
  const filePath = join(homeDir, "图.png");
  desktop.dialogs.answerNext("saveFile", filePath);
  expect(await capture({ mode: "file" })).toEqual({ success: true, message: "截图已保存", filePath });
  expect(readFileSync(filePath)).toEqual(png);
  expect(desktop.dialogs.asked("saveFile")[0]!.suggestedPath).toMatch(/Desktop[\\/]riziro-\d{8}-\d{6}\.png$/);
  await removeFolder(homeDir);
});
