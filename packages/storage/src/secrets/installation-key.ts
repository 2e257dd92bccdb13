import { randomBytes } from "node:crypto";
import { readFileSync } from "node:fs";
import { dirname } from "node:path";
import { createFlushedFile, ensureFolder, errorCode, setAside, tellDamage } from "../files";

const KEY_BYTES = 32;

/**
 * The random key of this installation, in a file that only the user can read. It is made the first time something is
 * encrypted with it. What was encrypted with a lost key stays unreadable.
 */
export function createInstallationKey(path: string) {
  let key: Buffer | undefined;

  function read(): Buffer {
    if (key) return key;
    const stored = readFileSync(path);
    if (stored.length !== KEY_BYTES) throw new DamagedKeyError("安装密钥文件已损坏");
    return (key = stored);
  }

  function readOrCreate(): Buffer {
    try {
      return read();
    } catch (error) {
      if (error instanceof DamagedKeyError) {
        tellDamage({ path: setAside(path), loss: "已损坏，部分密钥和登录需要重新填写" });
      } else if (errorCode(error) !== "ENOENT") throw error;
    }
    ensureFolder(dirname(path));
    const fresh = randomBytes(KEY_BYTES);
    createFlushedFile(path, fresh);
    return (key = fresh);
  }

  return { read, readOrCreate };
}

class DamagedKeyError extends Error {}
