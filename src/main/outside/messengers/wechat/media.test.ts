/*
 * Media keys and ciphertexts are made at random here and read back through `readMediaKey` and
 * `decryptMedia`. The last table checks which addresses count as the platform's.
 */
import { createCipheriv, randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { decryptMedia, readMediaKey } from "./media";
import { weChatPlaces, WECHAT_ADDRESS } from "./places";

const key = randomBytes(16);
const digits = key.toString("hex");

// The same 16 bytes in the three accepted spellings: Base64 of the key, its hexadecimal digits,
// and Base64 of those digits.
test.each([key.toString("base64"), digits, Buffer.from(digits).toString("base64")])("a key is read from %s", (text) => {
  expect(Buffer.from(readMediaKey(text))).toEqual(key);
});

test("what is no key and no whole text of its cipher is refused, and the rest comes out", () => {
  expect(() => readMediaKey(randomBytes(24).toString("base64"))).toThrow("解码后 24 字节");
  for (const length of [0, 15]) expect(() => decryptMedia(Buffer.alloc(length), key)).toThrow(`长度非法: ${length}`);
  const cipher = createCipheriv("aes-128-ecb", key, null);
  const sealed = Buffer.concat([cipher.update("合同"), cipher.final()]);
  expect(Buffer.from(decryptMedia(sealed, key)).toString()).toBe("合同");
});

// The host has to lie below a listed domain, over HTTPS. The bare domain, a lookalike ending and a
// name that merely contains it all fail.
test.each([
  ["https://ilinkai.weixin.qq.com/ilink", true],
  ["https://mmbiz.qpic.cn/a.png", true],
  ["http://ilinkai.weixin.qq.com", false],
  ["https://weixin.qq.com", false],
  ["https://a.weixin.qq.com.example.org", false],
  ["https://evilweixin.qq.com", false],
  ["weixin", false],
])("%s is a place of the platform: %s", (address, isPlace) => {
  expect(weChatPlaces(WECHAT_ADDRESS).isOurs(address)).toBe(isPlace);
});
