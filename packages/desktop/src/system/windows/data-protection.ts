import { randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { renamePatiently } from "../../files";
import { systemFunctions } from "../../processes/windows/library";
import { masterKeyFrom, type Keychain } from "../keychain";
import { sealingKeyBytes } from "../sealed-text";

const change = "(void *, void *, void *, void *, void *, uint32_t, void *)";
const cryptography = systemFunctions("crypt32.dll", {
  CryptProtectData: `int CryptProtectData${change}`,
  CryptUnprotectData: `int CryptUnprotectData${change}`,
});
const memory = systemFunctions("kernel32.dll", {
  LocalAlloc: "uintptr_t LocalAlloc(uint32_t, uintptr_t)",
  LocalFree: "uintptr_t LocalFree(uintptr_t)",
});
const { RtlMoveMemory: writeTo } = systemFunctions("kernel32.dll", {
  RtlMoveMemory: "void RtlMoveMemory(uintptr_t, void *, uintptr_t)",
});
const { RtlMoveMemory: readFrom } = systemFunctions("kernel32.dll", {
  RtlMoveMemory: "void RtlMoveMemory(void *, uintptr_t, uintptr_t)",
});

/** Protects bytes or gives them back: only the signed-in person's programs can do that. */
function changed(how: keyof typeof cryptography, bytes: Buffer): Buffer {
  // Each blob is a length with an address.
  const [given, answer] = [Buffer.alloc(16), Buffer.alloc(16)];
  const place = memory.LocalAlloc(0, bytes.length);
  writeTo(place, bytes, bytes.length);
  given.writeUInt32LE(bytes.length);
  given.writeBigUInt64LE(BigInt(place), 8);
  try {
    if (!cryptography[how](given, null, null, null, null, 0, answer)) throw new Error("Windows 没有打开安全存储");
    const result = Buffer.alloc(answer.readUInt32LE());
    const resultPlace = Number(answer.readBigUInt64LE(8));
    readFrom(result, resultPlace, result.length);
    memory.LocalFree(resultPlace);
    return result;
  } finally {
    memory.LocalFree(place);
  }
}

/** The system encrypts for the signed-in user but keeps nothing, so the encrypted master key lies in a file. */
export const dataProtection: Keychain = {
  // eslint-disable-next-line require-yield -- the system answers at once
  *masterKey() {
    // The first goes along to other computers where the person's settings do, and so does the system's own key. Another
    // computer may have sent one along, but what this one has secured opens only with its earlier key.
    const [file, earlier] = ["APPDATA", "LOCALAPPDATA"].map((name) => {
      const folder = process.env[name];
      if (!folder) throw new Error("找不到用户的应用数据文件夹，无法使用系统安全存储");
      return path.join(folder, "Riziro", "master-key");
    }) as [string, string];

    const kept = readIfPresent(earlier) ?? readIfPresent(file);
    if (kept !== undefined) {
      return masterKeyFrom(changed("CryptUnprotectData", Buffer.from(kept, "base64")).toString("base64"));
    }
    const key = randomBytes(sealingKeyBytes);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(`${file}.new`, changed("CryptProtectData", key).toString("base64"), { flush: true });
    renamePatiently(`${file}.new`, file);
    return key;
  },
};

function readIfPresent(file: string): string | undefined {
  try {
    return readFileSync(file, "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}
