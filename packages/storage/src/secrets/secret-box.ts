/**
 * Secrets as texts for JSON files. The operating system's keychain protects them; where it has none, a key of this
 * installation does.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { createInstallationKey } from "./installation-key";
import { formOf, INSTALLATION_PREFIX, KEYCHAIN_PREFIX } from "./token-form";

/** What the box needs of the operating system's keychain. */
export interface SecureStorage {
  isAvailable(): boolean;
  /**
   * Tells a keychain that may still answer from one that is absent; asked only when `isAvailable`
   * says no.
   */
  isWaiting?(): boolean;
  whyUnavailable?(): string | undefined;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

export interface SecretBox {
  /** Throws when the secret cannot be protected; the caller stores nothing then. */
  encryptToken(plain: string): string;
  decryptToken(stored: string): string;
}

/** Nothing is wrong with the secret: it can be read as soon as the keychain answers. */
export class KeychainWaiting extends Error {
  constructor() {
    super("系统钥匙串还没有响应或尚未解锁，密钥没有丢失。请解锁钥匙串或稍后再试");
  }
}

const NONCE_BYTES = 16;
/**
 * The nonce and the 16 bytes of the GCM tag, 32 together, stand before the encrypted text.
 */
const HEAD_BYTES = NONCE_BYTES + 16;

export function createSecretBox(ports: { secureStorage: SecureStorage; installationSecretPath: string }): SecretBox {
  const { secureStorage } = ports;
  const installationKey = createInstallationKey(ports.installationSecretPath);

  function encryptToken(plain: string): string {
    // An empty secret stays empty, and no key is made for it.
    if (plain === "") return "";
    if (secureStorage.isAvailable()) {
      try {
        const encrypted = secureStorage.encrypt(plain);
        // Thrown to the `catch` just below, so an empty result also leads to the installation's
        // key.
        if (encrypted.length === 0) throw new Error("safeStorage 密文为空");
        return KEYCHAIN_PREFIX + Buffer.from(encrypted).toString("base64");
      } catch (error) {
        console.warn("[token-crypto] safeStorage 加密失败，降级为 AES-GCM", error);
      }
    }
    try {
      // New for every text: GCM loses its protection when a nonce is used twice with one key.
      const nonce = randomBytes(NONCE_BYTES);
      const cipher = createCipheriv("aes-256-gcm", installationKey.readOrCreate(), nonce);
      const encrypted = Buffer.concat([cipher.update(plain, "utf8"), cipher.final()]);
      // The tag exists only after `final`. The order here must match the cuts in
      // `decryptWithInstallationKey`.
      return INSTALLATION_PREFIX + Buffer.concat([nonce, cipher.getAuthTag(), encrypted]).toString("base64");
    } catch (error) {
      throw new Error("加密令牌失败，已中止保存", { cause: error });
    }
  }

  function decryptToken(stored: string): string {
    const form = formOf(stored);
    switch (form.kind) {
      case "empty":
        return "";
      case "plain":
        return stored;
      case "installation":
        return explaining("解密令牌失败", () => decryptWithInstallationKey(form.bytes));
      case "keychain":
        if (!secureStorage.isAvailable()) {
          // Thrown outside `explaining`, so that callers can recognise the class and the user is
          // not told to replace a secret that is still good.
          if (secureStorage.isWaiting?.()) throw new KeychainWaiting();
          const why = secureStorage.whyUnavailable?.();
          if (why) throw new Error(`系统钥匙串不可用，读不出这个密钥：${why}`);
        }
        // An absent keychain that gives no reason gets here as well and ends in the general
        // advice.
        return explaining("解密令牌失败，请在原设备恢复或替换凭据", () => {
          if (!secureStorage.isAvailable()) throw new Error("safeStorage 不可用");
          return secureStorage.decrypt(form.bytes);
        });
      case "other-version":
        throw new Error("不支持的令牌密文格式");
      case "unknown":
        throw new Error("无法识别令牌存储格式，请替换凭据");
    }
  }

  function decryptWithInstallationKey(bytes: Buffer): string {
    // Empty secrets are never encrypted, so a real text has at least 33 bytes.
    if (bytes.length <= HEAD_BYTES) throw new Error("密文长度无效");
    // Uses `read` and not `readOrCreate`: a new key could not decrypt an old text.
    const decipher = createDecipheriv("aes-256-gcm", installationKey.read(), bytes.subarray(0, NONCE_BYTES));
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, HEAD_BYTES));
    // `final` throws when the tag does not fit, so changed text is never returned, not even in
    // part.
    return Buffer.concat([decipher.update(bytes.subarray(HEAD_BYTES)), decipher.final()]).toString("utf8");
  }

  return { encryptToken, decryptToken };
}

/**
 * Puts a message for the user in front and keeps the real error as its cause.
 */
function explaining<Result>(message: string, work: () => Result): Result {
  try {
    return work();
  } catch (error) {
    throw new Error(message, { cause: error });
  }
}
