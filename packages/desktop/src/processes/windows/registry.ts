/** Windows' own store of settings. Its program `reg` takes a moment for each question, and companies forbid it. */
import { systemFunctions } from "./library";

export interface Registry {
  /** Undefined for what is not there. Variables in a text have their values. */
  read(key: string, name: string): string | number | undefined;
  /**
   * Creates the key when it is missing and replaces a value of that name.
   */
  write(key: string, name: string, text: string): Promise<void>;
  remove(key: string, name: string): Promise<void>;
}

const system = systemFunctions("advapi32.dll", {
  RegGetValueW: "int RegGetValueW(intptr_t, str16, str16, uint32_t, void *, void *, void *)",
  RegCreateKeyExW: "int RegCreateKeyExW(intptr_t, str16, uint32_t, void *, uint32_t, uint32_t, void *, void *, void *)",
  RegSetValueExW: "int RegSetValueExW(uintptr_t, str16, uint32_t, uint32_t, str16, uint32_t)",
  RegCloseKey: "int RegCloseKey(uintptr_t)",
  RegDeleteKeyValueW: "int RegDeleteKeyValueW(intptr_t, str16, str16)",
});

/**
 * `| 0` makes the numbers negative, so that they keep their sign when widened to a 64-bit
 * intptr_t, as Windows defines these handles.
 */
const hives: Readonly<Record<string, number>> = { HKCU: 0x80000001 | 0, HKLM: 0x80000002 | 0 };
const [ANY_KIND, TEXT, NUMBER, MAY_SET_VALUES] = [0xffff, 1, 4, 2];
const NOT_FOUND = 2;
const MOST_BYTES = 128 * 1024;

function hiveAndPath(key: string): [hive: number, path: string] {
  const [hive = "", ...path] = key.split("\\");
  // "HKCU\\Software\\X" becomes the handle of HKCU and "Software\\X". Only the hives listed above
  // are known.
  return [hives[hive]!, path.join("\\")];
}

function assertDone(result: number, key: string): void {
  if (result !== 0) throw new Error(`Windows 没有打开注册表 ${key}（${result}）`);
}

export const registry: Registry = {
  read(key, name) {
    const [kind, value, size] = [Buffer.alloc(4), Buffer.alloc(MOST_BYTES), Buffer.alloc(4)];
    // Holds the room in the buffer before the call and the bytes of the value after it. A larger
    // value makes the call fail, and read throws.
    size.writeUInt32LE(value.length);
    const result = system.RegGetValueW(...hiveAndPath(key), name, ANY_KIND, kind, value, size);
    if (result === NOT_FOUND) return undefined;
    assertDone(result, key);
    if (kind.readUInt32LE() === NUMBER) return value.readUInt32LE();
    const end = size.readUInt32LE();
    // The size includes the closing zero, so the text is cut there. Kinds other than text and
    // number give undefined.
    return kind.readUInt32LE() === TEXT ? value.toString("utf16le", 0, end).split("\0")[0] : undefined;
  },

  async write(key, name, text) {
    const found = Buffer.alloc(8);
    const how = [0, null, 0, MAY_SET_VALUES, null, found, null];
    assertDone(await system.RegCreateKeyExW.inThread(...hiveAndPath(key), ...how), key);
    const opened = Number(found.readBigUInt64LE());
    // Two bytes for each UTF-16 unit and the closing zero: "ab" takes 6.
    const bytes = (text.length + 1) * 2;
    const result = await system.RegSetValueExW.inThread(opened, name, 0, TEXT, text, bytes);
    // Closed before the result is checked, so a refused write does not leave the key open.
    system.RegCloseKey(opened);
    assertDone(result, key);
  },

  async remove(key, name) {
    // NOT_FOUND is no exception here as it is in read: removing an absent value rejects.
    assertDone(await system.RegDeleteKeyValueW.inThread(...hiveAndPath(key), name), key);
  },
};
