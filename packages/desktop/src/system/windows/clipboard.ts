/*
 * Reads and writes the clipboard through functions that askShell is given along with their
 * request. Both open the clipboard, do their work and close it, using nothing but their parameters
 * and globals. An image travels as base64 and is bytes again in write.
 */
import { standalone } from "@riziro/shared";
import type { Clipboard } from "../../runtime";
import { askShell, type Shell } from "./shell-process";

export const windowsClipboard: Clipboard = {
  readText: async () => (await askShell(read, null)) ?? "",
  async writeText(text) {
    await askShell(write, { text });
  },
  async writeImage(png) {
    await askShell(write, { png: Buffer.from(png).toString("base64") });
  },
};

const read = standalone(function read({ call, openClipboard, takeFromClipboard }: Shell): string {
  openClipboard();
  // The text ends at its first null character, and whatever follows in the memory is dropped:
  // "ab\0xy" gives "ab".
  const words = takeFromClipboard(13)?.toString("utf16le").split("\0")[0];
  call("user32", "int CloseClipboard()");
  return words ?? "";
});

const write = standalone(function write(
  { call, openClipboard, putOnClipboard }: Shell,
  { text, png }: { text?: string; png?: string },
): void {
  openClipboard();
  // Emptied first, so that no format of the earlier content stays beside the new one.
  call("user32", "int EmptyClipboard()");
  if (text) putOnClipboard(13, Buffer.from(`${text}\0`, "utf16le"));
  if (png) {
    // Some programs take only the PNG itself, others only a bitmap.
    const bytes = Buffer.from(png, "base64");
    // Windows gives every program the same number for the same format name.
    putOnClipboard(call("user32", "uint32_t RegisterClipboardFormatW(str16)", "PNG") as number, bytes);
    const options = Buffer.alloc(24);
    options.writeUInt32LE(1);
    call("gdiplus", "int GdiplusStartup(void *, void *, void *)", Buffer.alloc(8), options, null);
    const stream = call("shlwapi", "uintptr_t SHCreateMemStream(void *, uint32_t)", bytes, bytes.length);
    const [picture, bitmap] = [[0], [0]];
    call("gdiplus", "int GdipCreateBitmapFromStream(uintptr_t, _Out_ uintptr_t *)", stream, picture);
    // A plain bitmap is made on this background, so transparent points come out white.
    const white = 0xffffffff;
    call(
      "gdiplus",
      "int GdipCreateHBITMAPFromBitmap(uintptr_t, _Out_ uintptr_t *, uint32_t)",
      picture[0],
      bitmap,
      white,
    );
    // Once accepted, the bitmap belongs to the system and must not be deleted here.
    if (bitmap[0] && !call("user32", "uintptr_t SetClipboardData(uint32_t, uintptr_t)", 2, bitmap[0]))
      throw new Error("refused");
  }
  call("user32", "int CloseClipboard()");
});
