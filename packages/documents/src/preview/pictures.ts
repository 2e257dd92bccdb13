/** Pictures that no browser draws, made into ones that it does. */
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { deflateSync, crc32 } from "node:zlib";
import { picturePage } from "./markup";

/**
 * Rows follow each other from the top without padding, so `data` holds width × height × 4 bytes.
 */
interface Pixels {
  width: number;
  height: number;
  /** Red, green, blue and opacity of each. */
  data: Uint8Array | Uint8ClampedArray;
}

/** A page of A4 as it is scanned, and the photo of a phone, have less. */
const MAX_PIXELS = 12_500_000;
/**
 * The limit for each page once a file has more than `MANY` of them, counted after the cut to
 * `MAX_PAGES`.
 */
const MAX_PIXELS_OF_MANY = 8_000_000;
const MANY = 8;
const MAX_PAGES = 50;

/**
 * `picturePage` gets the width from before the reduction, not that of the smaller PNG.
 */
const pictureOf = (pixels: Pixels, most = MAX_PIXELS) => picturePage(toPng(reduced(pixels, most)), pixels.width);

/** Scans and faxes have several pages. */
export async function tiffMarkup(bytes: Buffer): Promise<string> {
  const { default: tiff } = await import("utif2");
  const pages = tiff.decode(bytes).slice(0, MAX_PAGES);
  const pictures = pages.map((page) => {
    // This fills in the page's width, height and pixels, so it has to come before they are read
    // below.
    tiff.decodeImage(bytes, page);
    if (!(page.width > 0)) return "";
    const pixels = { width: page.width, height: page.height, data: tiff.toRGBA8(page) };
    return pictureOf(pixels, pages.length > MANY ? MAX_PIXELS_OF_MANY : MAX_PIXELS);
  });
  // A page without a width adds nothing; if no page has one, this throws instead of showing an
  // empty preview.
  return pictures.join("") || unreadable();
}

export async function heicMarkup(bytes: Buffer): Promise<string> {
  const { default: decode } = await import("heic-decode");
  return pictureOf(await decode({ buffer: bytes }));
}

export async function photoshopMarkup(bytes: Buffer): Promise<string> {
  const { initializeCanvas, readPsd } = await import("ag-psd");
  // The library only needs room for pixels, for which it would ask a browser.
  const pixels = (width: number, height: number) => ({
    width,
    height,
    data: new Uint8ClampedArray(width * height * 4),
  });
  // Has to come before `readPsd`. If the library should ask for a canvas after all, it gets the
  // error for unreadable pictures.
  initializeCanvas(unreadable, pixels);
  const { width, height, imageData } = readPsd(bytes, {
    skipLayerImageData: true,
    skipThumbnail: true,
    useImageData: true,
  });
  return imageData ? pictureOf({ width, height, data: imageData.data as Uint8ClampedArray }) : unreadable();
}

export async function jpegXlMarkup(bytes: Buffer): Promise<string> {
  const { initSync, JxlImage } = await import("jxl-oxide-wasm");
  const library = dirname(createRequire(import.meta.url).resolve("jxl-oxide-wasm/package.json"));
  // The WebAssembly is read from the library's own folder and has to be set up before the first
  // `JxlImage` is made.
  initSync({ module: await readFile(join(library, "jxl_oxide_wasm_bg.wasm")) });
  const picture = new JxlImage();
  picture.forceSrgb = true;
  picture.feedBytes(bytes);
  if (!picture.tryInit()) unreadable();
  return picturePage(picture.render().encodeToPng());
}

/** Cursors are icons, but for one byte. */
export function cursorMarkup(bytes: Buffer): string {
  // The byte is changed in a copy, so the caller's buffer stays as it was.
  const icon = Buffer.from(bytes);
  icon[2] = 1;
  return `<p><img alt="" src="data:image/x-icon;base64,${icon.toString("base64")}"></p>`;
}

function unreadable(): never {
  throw new Error("这张图片已损坏或用了不支持的压缩方式");
}

/** What is finer than any screen only costs time. */
function reduced(pixels: Pixels, most: number): Pixels {
  // How many pixels across and down become one: 6000 by 4000 with a limit of 12.5 million gives
  // the root of 1.92, rounded up to 2, and so a picture of 3000 by 2000.
  const step = Math.ceil(Math.sqrt((pixels.width * pixels.height) / most));
  if (step <= 1) return pixels;
  // Rounded down, so that no block reaches past the edge; pixels left over at the right and the
  // bottom are dropped.
  const [width, height] = [Math.floor(pixels.width / step), Math.floor(pixels.height / step)];
  const data = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      for (let channel = 0; channel < 4; channel++) {
        let sum = 0;
        for (let down = 0; down < step; down++) {
          for (let across = 0; across < step; across++) {
            sum += pixels.data[((y * step + down) * pixels.width + x * step + across) * 4 + channel]!;
          }
        }
        data[(y * width + x) * 4 + channel] = sum / (step * step);
      }
    }
  }
  return { width, height, data };
}

function toPng({ width, height, data }: Pixels): Buffer {
  // A row takes one byte more than its pixels: PNG puts a filter byte before it, and the 0 from
  // `alloc` means unfiltered.
  const lines = Buffer.alloc((width * 4 + 1) * height);
  for (let y = 0; y < height; y++) {
    lines.set(data.subarray(y * width * 4, (y + 1) * width * 4), y * (width * 4 + 1) + 1);
  }
  const size = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 6, 0, 0, 0]);
  size.writeUInt32BE(width, 0);
  size.writeUInt32BE(height, 4);
  const chunk = (type: string, content: Buffer) => {
    // The checksum covers type and content but not the length, which is why these two are joined
    // first.
    const body = Buffer.concat([Buffer.from(type), content]);
    const frame = Buffer.alloc(8);
    frame.writeUInt32BE(content.length, 0);
    frame.writeUInt32BE(crc32(body), 4);
    return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
  };
  // With "latin1" the `\x89` stays one byte; UTF-8 would make two of it.
  const signature = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  return Buffer.concat([
    signature,
    chunk("IHDR", size),
    chunk("IDAT", deflateSync(lines, { level: 1 })),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}
