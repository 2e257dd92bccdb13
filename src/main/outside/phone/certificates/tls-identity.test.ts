/*
 * Runs the TLS identity store against a real temporary folder, made before each test and deleted
 * after it. Every `open()` builds a new store over that folder, so what one call knows of another
 * has come through the file and not from memory. Equal pins show that the key was kept, and
 * differing certificates show that a new one was issued for it.
 */
import { X509Certificate } from "node:crypto";
import { chmodSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { checkTlsIdentity, createTlsIdentityStore } from "./tls-identity";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-tls-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const secrets = { encryptToken: (text: string) => `x${text}`, decryptToken: (text: string) => text.slice(1) };
const open = () => createTlsIdentityStore(join(folder, "tls"), secrets);

test("the key outlives a change of the address, and only an order replaces it", () => {
  expect(open().load()).toBeNull();
  const first = open().ensure("203.0.113.7");
  const moved = open().ensure("2001:db8::1");
  expect(moved.pin).toBe(first.pin);
  expect(new X509Certificate(moved.cert).checkIP("2001:db8::1")).toBeDefined();
  expect(open().load()).toEqual(moved);
  expect(open().ensure("203.0.113.7", true).pin).not.toBe(first.pin);

  const { validToDate } = new X509Certificate(first.cert);
  expect(() => checkTlsIdentity(first, validToDate.getTime())).toThrow("过期");
  expect(open().renew("203.0.113.8").pin).toBe(open().load()!.pin);
});

test("after a year phones are shown another certificate of the same key, also when the clock was wrong for a while", () => {
  const start = Date.now();
  const year = 366 * 86_400_000;
  onTestFinished(() => void vi.useRealTimers());
  let last = open().ensure("203.0.113.7");
  const { pin } = last;
  // Each step makes the last certificate unusable: 366 days outlast its 365, 40 years do so by
  // far, and back at the start the one made 40 years ahead is not valid yet.
  for (const at of [start + year, start + 40 * year, start]) {
    vi.useFakeTimers({ now: at, toFake: ["Date"] });
    const renewed = open().ensure("203.0.113.7");
    expect([renewed.pin, renewed.cert === last.cert]).toEqual([pin, false]);
    expect(checkTlsIdentity(renewed)).toEqual(renewed);
    expect(open().ensure("203.0.113.7")).toEqual(renewed);
    last = renewed;
  }
});

test.skipIf(process.platform === "win32")(
  "a lost key, and one that others can read, are refused until it is renewed",
  () => {
    const { pin } = open().ensure("203.0.113.7");
    const path = join(folder, "tls", "identity.json");
    chmodSync(path, 0o644);
    expect(() => open().load()).toThrow("TLS 身份文件权限无效");
    rmSync(path);
    expect(() => open().ensure("203.0.113.7")).toThrow("TLS 身份缺失");
    // The key file is gone but its mark is still there, so `ensure` refuses, while `renew`
    // swallows that error and makes a new key.
    expect(open().renew("203.0.113.7").pin).not.toBe(pin);
  },
);
