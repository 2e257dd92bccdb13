/*
 * Tests how secrets become stored texts and come back, with fake keychains and a real key file in
 * a temporary folder. The fakes decide the path: with a working keychain no key file appears, and
 * without one the box falls back to a key that it makes itself. Most tests build a new box for
 * each step, so nothing carries over but the stored text and the file.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSecretBox, type SecureStorage } from "./secret-box";

let folder: string;
let installationSecretPath: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-secrets-"));
  installationSecretPath = join(folder, "root", "installation-secret.key");
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

const missing: SecureStorage = {
  isAvailable: () => false,
  encrypt: () => Buffer.of(),
  decrypt: () => "",
};
/** Each machine's keychain reads only its own texts. */
const keychain = (machine: string): SecureStorage => ({
  isAvailable: () => true,
  encrypt: (text) => Buffer.from(`v10${machine}:${text}`),
  decrypt(bytes) {
    // Undoes `encrypt`: cuts off the three characters `v10`, then parts the machine from the text
    // at the colon.
    const [owner, text] = Buffer.from(bytes).toString().slice(3).split(":");
    if (owner !== machine) throw new Error("foreign");
    return text ?? "";
  },
});
/**
 * Each call makes a box that has not read the key yet, as after a restart.
 */
const boxWith = (secureStorage: SecureStorage) => createSecretBox({ secureStorage, installationSecretPath });

test("without a keychain the key of the installation protects secrets, also after a restart", () => {
  const stored = boxWith(missing).encryptToken("密钥-1");
  expect(stored).toMatch(/^rizirov1:[\w+/]+=*$/);
  expect(boxWith(missing).decryptToken(stored)).toBe("密钥-1");
  // The same secret gives another text each time, because every encryption draws a new nonce.
  expect(boxWith(missing).encryptToken("密钥-1")).not.toBe(stored);
  // Windows does not keep these permission bits.
  if (process.platform !== "win32") expect(statSync(installationSecretPath).mode & 0o777).toBe(0o600);
  expect(boxWith(missing).encryptToken("")).toBe("");
  expect(boxWith(missing).decryptToken("")).toBe("");
});

test("with a keychain no key is made; another machine is told to replace the secret", () => {
  const stored = boxWith(keychain("a")).encryptToken("sk-1");
  expect(stored).toMatch(/^riziross1:/);
  expect(readdirSync(folder)).toEqual([]);
  expect(boxWith(keychain("a")).decryptToken(stored)).toBe("sk-1");
  // The first has a keychain that cannot read the text, the second has none; both must lead to the
  // same advice.
  for (const other of [keychain("b"), missing]) {
    expect(() => boxWith(other).decryptToken(stored)).toThrow("解密令牌失败，请在原设备恢复或替换凭据");
  }
});

test("who lacks the program for the keychain reads what to install", () => {
  const stored = boxWith(keychain("a")).encryptToken("sk-1");
  const withoutProgram = { ...missing, whyUnavailable: () => "请安装 secret-tool" };
  expect(() => boxWith(withoutProgram).decryptToken(stored)).toThrow("请安装 secret-tool");
});

test("a keychain that fails gives way to the key of the installation", () => {
  // An empty result counts as a failure, although the keychain threw nothing.
  const box = boxWith({ ...keychain("a"), encrypt: () => Buffer.of() });
  expect(box.decryptToken(box.encryptToken("sk-1"))).toBe("sk-1");
});

// Of the two `rizirov1` texts, 32 bytes are only nonce and tag and fail for their length. 40 bytes
// are long enough, but no key file exists here to read them with.
test.each([
  ["sk-plain_KEY.1", "sk-plain_KEY.1"],
  [Buffer.from("v10a:sk-from-an-early-version").toString("base64"), "sk-from-an-early-version"],
  ["rizirov1:" + Buffer.alloc(32).toString("base64"), /^解密令牌失败$/],
  ["rizirov1:" + Buffer.alloc(40).toString("base64"), /^解密令牌失败$/],
  ["rizirov2:AAAA", "不支持的令牌密文格式"],
  ["riziross9:AAAA", "不支持的令牌密文格式"],
  ["两个 词", "无法识别令牌存储格式，请替换凭据"],
])("the stored text %s reads as, or fails with, %s", (stored, outcome) => {
  const box = boxWith(keychain("a"));
  let result: string;
  try {
    result = box.decryptToken(stored);
  } catch (error) {
    result = (error as Error).message;
  }
  // A plain string need only occur in the result. The anchored patterns make sure that the message
  // is not the longer one for keychains.
  expect(result).toMatch(outcome);
});

test("a damaged key file is kept beside the new one; a changed secret is refused", () => {
  boxWith(missing).encryptToken("first");
  writeFileSync(installationSecretPath, "torn");
  // Reading fails on the damaged key but leaves it in place; only the next encryption sets it
  // aside.
  expect(() => boxWith(missing).decryptToken("rizirov1:" + Buffer.alloc(40).toString("base64"))).toThrow(
    "解密令牌失败",
  );
  const box = boxWith(missing);
  const stored = box.encryptToken("second");
  expect(box.decryptToken(stored)).toBe("second");
  const others = readdirSync(join(folder, "root")).filter((name) => name.includes("damaged"));
  expect(others.map((name) => readFileSync(join(folder, "root", name), "utf8"))).toEqual(["torn"]);
  // Changes the fifth character from the end, which lies in the encrypted part: the 38 bytes are
  // 32 of head and 6 of `second`. The tag no longer fits then.
  expect(() => box.decryptToken(stored.replace(/.(?=.{4}$)/, (old) => (old === "A" ? "B" : "A")))).toThrow();
});
