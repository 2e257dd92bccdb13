/*
 * Asks the Windows shell for the current path of a known folder. windowsFolder turns the id into
 * 16 bytes, receives the address of a text, copies that text into a buffer of its own and gives
 * the shell's memory back. A failing result code, an exception or an empty text ends in undefined.
 */
import { systemFunctions } from "../processes/windows/library";

const { SHGetKnownFolderPath } = systemFunctions("shell32.dll", {
  SHGetKnownFolderPath: "int SHGetKnownFolderPath(void *, uint32_t, void *, void *)",
});
const { lstrcpynW } = systemFunctions("kernel32.dll", { lstrcpynW: "uintptr_t lstrcpynW(void *, uintptr_t, int)" });
const { CoTaskMemFree } = systemFunctions("ole32.dll", { CoTaskMemFree: "void CoTaskMemFree(uintptr_t)" });

const ids = {
  Profile: "5e6c858f-0e22-4760-9afe-ea3317b67173",
  Desktop: "b4bfcc3a-db2c-424c-b029-7fe99a87c641",
  Documents: "fdd39ad0-238f-46af-adb4-6c85480369c7",
  Downloads: "374de290-123f-4565-9164-39c4925e467b",
  Pictures: "33e28130-4e1e-4676-835a-98395c3bc3bb",
  Videos: "18989b1d-99b5-455b-841c-ab7c74e4ddfc",
} as const;
const LONGEST = 32_768;

/** Where Windows has it now: people move theirs to another disk, and OneDrive takes some over. */
export function windowsFolder(name: keyof typeof ids): string | undefined {
  const pieces = ids[name].split("-");
  // For Profile, the bytes 5e 6c 85 8f at the start must become 8f 85 6c 5e; the last eight bytes
  // keep their order.
  const id = Buffer.from(pieces.join(""), "hex");
  // The first three numbers begin with their lowest byte.
  id.subarray(0, 4).reverse();
  id.subarray(4, 6).reverse();
  id.subarray(6, 8).reverse();
  const place = Buffer.alloc(8);
  try {
    if (SHGetKnownFolderPath(id, 0, null, place) !== 0) return undefined;
    const address = Number(place.readBigUInt64LE());
    const text = Buffer.alloc(LONGEST * 2);
    lstrcpynW(text, address, LONGEST);
    // Only after the copy, since the address is no longer valid from here on.
    CoTaskMemFree(address);
    return text.toString("utf16le").split("\0")[0] || undefined;
  } catch (error) {
    console.warn(`[系统] 无法查询文件夹 ${name}:`, error);
    return undefined;
  }
}
