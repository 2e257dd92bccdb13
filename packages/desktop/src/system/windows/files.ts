/*
 * Moves a file to the recycle bin, lists the programs that hold a file open, and finds the default
 * program for a file together with its icon. The exported functions only pass a path to askShell,
 * which runs the matching standalone function in a process of its own and parses its answer from
 * JSON. Those functions therefore take their tools from the Shell argument and return plain data.
 */
import { standalone } from "@riziro/shared";
import type { DefaultApplication } from "../../runtime";
import { askShell, type Shell } from "./shell-process";

export async function moveToTrash(path: string): Promise<void> {
  // No time limit is given, unlike the two lookups below, because the person may have to answer a
  // question first.
  await askShell(trash, path);
}
/**
 * An interrupted lookup gives undefined, which becomes an empty list, so callers cannot tell it
 * from a file that nobody holds.
 */
export const programsHolding = async (path: string) => (await askShell(holders, path, { timeoutMs: 3_000 })) ?? [];

export const defaultApplicationFor = async (path: string) =>
  (await askShell(application, path, { timeoutMs: 4_000 })) ?? undefined;

/** Only a file that does not fit into the bin is asked about, before it is deleted for good. */
const trash = standalone(function trash({ koffi, owner }: Shell, path: string): void {
  // The order and types of the fields are the native memory layout, so neither may change.
  const operation = koffi.struct({
    window: "uintptr_t",
    kind: "uint32_t",
    // A list, which an empty name ends.
    from: "str16",
    to: "void *",
    flags: "uint16_t",
    isAborted: "int",
    names: "void *",
    title: "void *",
  });
  const [remove, toTheBin] = [3, 0x4050];
  // The string conversion adds one zero of its own. With the one written here the list ends in
  // two, as the call requires.
  const request = { window: owner(), kind: remove, from: `${path}\0`, to: null, flags: toTheBin };
  const rest = { isAborted: 0, names: null, title: null };
  const change = koffi.load("shell32.dll").func("SHFileOperationW", "int", [koffi.inout(koffi.pointer(operation))]);
  // The call writes isAborted back into this very object, so it needs a name to be read
  // afterwards.
  const whole = { ...request, ...rest };
  const result = change(whole) as number;
  if (result !== 0 || whole.isAborted) throw new Error(whole.isAborted ? "已取消" : `${result}`);
});

const holders = standalone(function holders({ call }: Shell, path: string): string[] {
  const session = [0];
  // Each entry takes 668 bytes, with its name of 256 two-byte units starting at byte 12.
  const [most, bytesOfOne, nameAt, nameBytes] = [64, 668, 12, 512];
  const [needed, count, reasons] = [[0], [most], [0]];
  const found = Buffer.alloc(most * bytesOfOne);
  const start = "int RmStartSession(_Out_ uint32_t *, uint32_t, void *)";
  if (call("rstrtmgr", start, session, 0, Buffer.alloc(66)) !== 0) return [];
  const register = "int RmRegisterResources(uint32_t, uint32_t, str16 *, uint32_t, void *, uint32_t, void *)";
  call("rstrtmgr", register, session[0], 1, [path], 0, null, 0, null);
  const list = "int RmGetList(uint32_t, _Out_ uint32_t *, _Inout_ uint32_t *, void *, _Out_ uint32_t *)";
  // count goes in as the room for 64 entries and comes back as the number filled. If more programs
  // hold the file, the result is not 0 and the list stays empty.
  const result = call("rstrtmgr", list, session[0], needed, count, found, reasons);
  call("rstrtmgr", "int RmEndSession(uint32_t)", session[0]);
  return Array.from({ length: result === 0 ? count[0]! : 0 }, (_, index) => {
    // For the second entry this is 668 + 12 = 680, and the name is read up to byte 1192 and cut at
    // its first zero.
    const start = index * bytesOfOne + nameAt;
    return found.toString("utf16le", start, start + nameBytes).split("\0")[0]!;
  });
});

const application = standalone(function application({ call }: Shell, path: string): DefaultApplication | null {
  // Only the last ending counts: "a.tar.gz" gives ".gz". A dot in a folder's name is not taken for
  // one, and without an ending every question below yields an empty text.
  const ending = /\.[^.\\/]+$/.exec(path)?.[0];
  const ask = (what: number): string => {
    // The length is counted in characters, lowest byte first: 0, 4, 0, 0 is 1024, which fills the
    // 2048 bytes.
    const [text, length] = [Buffer.alloc(2048), Buffer.from([0, 4, 0, 0])];
    const declaration = "int AssocQueryStringW(uint32_t, int, str16, void *, void *, void *)";
    const result = ending ? call("shlwapi", declaration, 0x400, what, ending, null, text, length) : -1;
    return result === 0 ? text.toString("utf16le").split("\0")[0]! : "";
  };
  // When no program path is known, the file's own path stands in, and the icon is then asked for
  // that.
  const [name, appPath] = [ask(4), ask(2) || path];
  if (!name) return null;

  const [about, icon, side] = [Buffer.alloc(696), Buffer.alloc(32), 32];
  call(
    "shell32",
    "uintptr_t SHGetFileInfoW(str16, uint32_t, void *, uint32_t, uint32_t)",
    appPath,
    0,
    about,
    696,
    0x100,
  );
  // The icon's handle is the first eight bytes of the answer. Without a usable one, name and path
  // are returned without a picture.
  if (!call("user32", "int GetIconInfo(uintptr_t, void *)", about.readBigUInt64LE(), icon)) return { name, appPath };
  // A picture of four bytes for each point, from the top.
  const form = Buffer.alloc(40);
  // The last value packs two 16-bit fields into one number: 1 plane and 32 bits per point. The
  // negative height asks for the top row first.
  for (const [place, value] of [40, side, -side, 1 | (32 << 16)].entries()) form.writeInt32LE(value, place * 4);
  const points = Buffer.alloc(side * side * 4);
  const screen = call("user32", "uintptr_t GetDC(uintptr_t)", 0);
  const declaration = "int GetDIBits(uintptr_t, uintptr_t, uint32_t, uint32_t, void *, void *, uint32_t)";
  call("gdi32", declaration, screen, icon.readBigUInt64LE(24), 0, side, points, form, 0);

  const isOld = !points.some((value, index) => index % 4 === 3 && value > 0);
  const rows = Array.from({ length: side }, (_, row) => {
    const line = points.subarray(row * side * 4, (row + 1) * side * 4);
    for (let at = 0; at < line.length; at += 4) {
      line.subarray(at, at + 3).reverse();
      // An old icon has no transparency of its own, and nothing is drawn where it is black.
      if (isOld && line.readUIntLE(at, 3) > 0) line[at + 3] = 255;
    }
    // PNG expects a filter byte before each row; 0 means unfiltered. A row is thus 1 + 32 * 4 =
    // 129 bytes.
    return Buffer.concat([Buffer.alloc(1), line]);
  });
  const { deflateSync, crc32 } = process.getBuiltinModule("node:zlib");
  const piece = (kind: string, content: Buffer) => {
    const [body, ends] = [Buffer.concat([Buffer.from(kind), content]), Buffer.alloc(8)];
    ends.writeUInt32BE(content.length);
    // The checksum covers kind and content but not the length before them.
    ends.writeUInt32BE(crc32(body), 4);
    return Buffer.concat([ends.subarray(0, 4), body, ends.subarray(4)]);
  };
  const png = Buffer.concat([
    Buffer.from("89504e470d0a1a0a", "hex"),
    piece("IHDR", Buffer.from([0, 0, 0, side, 0, 0, 0, side, 8, 6, 0, 0, 0])),
    piece("IDAT", deflateSync(Buffer.concat(rows))),
    piece("IEND", Buffer.alloc(0)),
  ]);
  return { name, appPath, iconDataUrl: `data:image/png;base64,${png.toString("base64")}` };
});
