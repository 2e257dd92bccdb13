/** Pictures and files. Mostly they lie encrypted with the platform, and the message brings the key. */
import { createDecipheriv } from "node:crypto";
import { asText, isRecord } from "@riziro/shared";
import { fetchMedia, type PlatformSite } from "../media";

export type DownloadMedia = (item: Record<string, unknown>) => Promise<Uint8Array>;

/**
 * The returned function prefers a picture's plain `url`, which is fetched without decryption.
 * Otherwise it needs `media`, where `full_url` goes before the query parameter.
 */
export function createMedia(site: Pick<PlatformSite, "http" | "isOurs">, mediaAddress: string): DownloadMedia {
  return async ({ image_item: image, file_item: file }) => {
    const item = isRecord(image) ? image : isRecord(file) ? file : {};
    if (item === image && asText(item.url)) return fetchMedia(site, asText(item.url));
    if (!isRecord(item.media)) throw new Error("消息里没有媒体的位置");
    const { encrypt_query_param: query, full_url: whole, aes_key: keyOfMedia } = item.media;
    if (!asText(query) && !asText(whole)) throw new Error("缺少 encrypt_query_param 和 full_url");
    const address =
      asText(whole) || `${mediaAddress}/download?encrypted_query_param=${encodeURIComponent(asText(query))}`;
    // A picture's own `aeskey` goes before the one in `media`. With neither, the data is returned
    // as it came.
    const key = (item === image && asText(item.aeskey)) || asText(keyOfMedia);
    const data = await fetchMedia(site, address);
    return key ? decryptMedia(data, readMediaKey(key)) : data;
  };
}

/** The key comes as 32 hexadecimal digits, or in Base64: the key itself, or those digits. */
export function readMediaKey(text: string): Uint8Array {
  // The decoded length tells the forms apart: a key in Base64 gives 16 bytes, its digits in Base64
  // give 32, and bare digits read as Base64 give 24, so `text` itself is tried too.
  const decoded = Buffer.from(text, "base64");
  if (decoded.length === 16) return decoded;
  const digits = [decoded.toString("latin1"), text].find((one) => /^[\da-f]{32}$/i.test(one));
  if (digits) return Buffer.from(digits, "hex");
  throw new Error(`aes_key 解析失败：期望 16 字节或 32 字符 hex，实际 base64 解码后 ${decoded.length} 字节`);
}

export function decryptMedia(data: Uint8Array, key: Uint8Array): Uint8Array {
  // Padding fills at least one block, so even empty content has 16 bytes of ciphertext.
  if (data.length === 0 || data.length % 16 !== 0) throw new Error(`AES-ECB 密文长度非法: ${data.length}`);
  const cipher = createDecipheriv("aes-128-ecb", key, null);
  return Buffer.concat([cipher.update(data), cipher.final()]);
}
