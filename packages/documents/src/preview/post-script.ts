/** PostScript is a program that draws. Ghostscript runs it where somebody has installed it; many files bring a picture. */
import { execFile } from "node:child_process";
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { picturePage } from "./markup";
import { tiffMarkup } from "./pictures";

const MAX_PAGES = 50;
/** Sharp also on a fine screen. */
const DOTS_PER_PIXEL = 1.5;
const LONGEST_MS = 30_000;
const names = process.platform === "win32" ? ["gswin64c", "gswin32c"] : ["gs"];

export async function postScriptMarkup(bytes: Buffer): Promise<string> {
  // A file for DOS programs: first where its parts lie, then the drawing, and a picture for who cannot draw it.
  const isPacked = bytes.length > 30 && bytes.readUInt32BE(0) === 0xc5d0d3c6;
  const part = (place: number) => {
    const from = bytes.readUInt32LE(place);
    return bytes.subarray(from, from + bytes.readUInt32LE(place + 4));
  };
  const pages = await drawnPages(isPacked ? part(4) : bytes);
  if (pages.length > 0) return pages.map((page) => picturePage(page, page.readUInt32BE(16) / DOTS_PER_PIXEL)).join("");
  if (isPacked && part(20).length > 0) return tiffMarkup(part(20));
  throw new Error("显示这种图片需要 Ghostscript，安装后重试");
}

/** In its safe mode, in which a drawing can neither read nor write files. */
async function drawnPages(drawing: Buffer): Promise<Buffer[]> {
  const folder = await mkdtemp(join(tmpdir(), "riziro-postscript-"));
  try {
    const file = join(folder, "drawing.eps");
    await writeFile(file, drawing);
    const output = `-sOutputFile=${join(folder, "page-%03d.png")}`;
    const device = [
      "-sDEVICE=png16m",
      `-r${DOTS_PER_PIXEL * 96}`,
      "-dTextAlphaBits=4",
      "-dGraphicsAlphaBits=4",
      "-dEPSCrop",
    ];
    const safely = ["-dSAFER", "-dBATCH", "-dNOPAUSE", "-q", `-dLastPage=${MAX_PAGES}`];
    for (const name of names) {
      const limits = { cwd: folder, timeout: LONGEST_MS, killSignal: "SIGKILL" } as const;
      // The program may not be installed, and pages before a mistake are there all the same.
      await promisify(execFile)(name, [...safely, ...device, output, file], limits).catch(() => undefined);
    }
    const pages = (await readdir(folder)).filter((page) => page.startsWith("page-")).sort();
    return await Promise.all(pages.map((page) => readFile(join(folder, page))));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
