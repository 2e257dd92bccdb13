import { randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { renamePatiently } from "../../files";
import { masterKeyFrom, type Keychain } from "../keychain";
import { sealingKeyBytes } from "../sealed-text";
import { powershellAnswer, powershellCall } from "./powershell";

const script = (action: "Protect" | "Unprotect") => `
Add-Type -AssemblyName System.Security
$bytes = [Convert]::FromBase64String($request.bytes)
$answer = [Convert]::ToBase64String([Security.Cryptography.ProtectedData]::${action}($bytes, $null, 'CurrentUser'))
`;

/** The system encrypts for the signed-in user but keeps nothing, so the encrypted master key lies in a file. */
export const dataProtection: Keychain = {
  *masterKey() {
    const localData = process.env["LOCALAPPDATA"];
    if (!localData) throw new Error("找不到用户的应用数据文件夹，无法使用系统安全存储");
    const file = path.join(localData, "Riziro", "master-key");

    const kept = readIfPresent(file);
    if (kept !== undefined) {
      return masterKeyFrom(powershellAnswer<string>(yield powershellCall(script("Unprotect"), { bytes: kept })));
    }
    const key = randomBytes(sealingKeyBytes).toString("base64");
    const encrypted = powershellAnswer<string>(yield powershellCall(script("Protect"), { bytes: key }));
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(`${file}.new`, encrypted, { flush: true });
    renamePatiently(`${file}.new`, file);
    return masterKeyFrom(key);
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
