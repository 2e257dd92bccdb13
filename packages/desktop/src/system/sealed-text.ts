import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";

// Form: one byte for the version of the form, the nonce, the authentication tag, the encrypted text.
const formVersion = 1;
const nonceBytes = 12;
const tagBytes = 16;
const headBytes = 1 + nonceBytes + tagBytes;

export const sealingKeyBytes = 32;

/** Encrypts a text with AES-256-GCM. */
export function sealText(key: Uint8Array, text: string): Uint8Array {
  const nonce = randomBytes(nonceBytes);
  const cipher = createCipheriv("aes-256-gcm", key, nonce);
  const encrypted = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
  return Buffer.concat([Buffer.of(formVersion), nonce, cipher.getAuthTag(), encrypted]);
}

/** Throws when the bytes were sealed with another key or changed since. */
export function unsealText(key: Uint8Array, sealed: Uint8Array): string {
  if (sealed.length < headBytes || sealed[0] !== formVersion) throw new Error("密文格式无法识别");
  const decipher = createDecipheriv("aes-256-gcm", key, sealed.subarray(1, 1 + nonceBytes), {
    authTagLength: tagBytes,
  });
  decipher.setAuthTag(sealed.subarray(1 + nonceBytes, headBytes));
  try {
    return Buffer.concat([decipher.update(sealed.subarray(headBytes)), decipher.final()]).toString("utf8");
  } catch {
    throw new Error("密文无法解密：密钥不符或内容已损坏");
  }
}
