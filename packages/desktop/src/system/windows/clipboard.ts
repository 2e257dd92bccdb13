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

const read = standalone(function read({ call, text, openClipboard }: Shell): string {
  openClipboard();
  const memory = call("user32", "uintptr_t GetClipboardData(uint32_t)", 13);
  const words = memory ? text(call("kernel32", "void *GlobalLock(uintptr_t)", memory)) : "";
  call("user32", "int CloseClipboard()");
  return words;
});

/** The memory with the content belongs to the system from then on. */
const write = standalone(function write(
  { call, openClipboard }: Shell,
  { text, png }: { text?: string; png?: string },
): void {
  const put = (kind: unknown, content: unknown) => {
    if (!call("user32", "uintptr_t SetClipboardData(uint32_t, uintptr_t)", kind, content)) throw new Error("refused");
  };
  const memoryWith = (bytes: Buffer) => {
    const memory = call("kernel32", "uintptr_t GlobalAlloc(uint32_t, uintptr_t)", 2, bytes.length);
    const place = call("kernel32", "uintptr_t GlobalLock(uintptr_t)", memory);
    call("kernel32", "void RtlMoveMemory(uintptr_t, void *, uintptr_t)", place, bytes, bytes.length);
    call("kernel32", "int GlobalUnlock(uintptr_t)", memory);
    return memory;
  };
  openClipboard();
  call("user32", "int EmptyClipboard()");
  if (text) put(13, memoryWith(Buffer.from(`${text}\0`, "utf16le")));
  if (png) {
    // Some programs take only the PNG itself, others only a bitmap.
    const bytes = Buffer.from(png, "base64");
    put(call("user32", "uint32_t RegisterClipboardFormatW(str16)", "PNG"), memoryWith(bytes));
    const options = Buffer.alloc(24);
    options.writeUInt32LE(1);
    call("gdiplus", "int GdiplusStartup(void *, void *, void *)", Buffer.alloc(8), options, null);
    const stream = call("shlwapi", "uintptr_t SHCreateMemStream(void *, uint32_t)", bytes, bytes.length);
    const [picture, bitmap] = [[0], [0]];
    call("gdiplus", "int GdipCreateBitmapFromStream(uintptr_t, _Out_ uintptr_t *)", stream, picture);
    const white = 0xffffffff;
    call(
      "gdiplus",
      "int GdipCreateHBITMAPFromBitmap(uintptr_t, _Out_ uintptr_t *, uint32_t)",
      picture[0],
      bitmap,
      white,
    );
    if (bitmap[0]) put(2, bitmap[0]);
  }
  call("user32", "int CloseClipboard()");
});
