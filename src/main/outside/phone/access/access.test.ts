/*
 * Pairing codes, the phones known to this desktop and the stored token are each tried through
 * their public functions. The last two work on real files in a temporary folder made anew for each
 * test, and are reopened again and again to prove that the state comes from disk.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openIdentity } from "./identity";
import { createPairingCodes } from "./pairing-codes";
import { createTokenFile } from "./token";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-phone-"));
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true });
});

test("a code counts once and briefly, and wrong ones only lock out who has sent them", () => {
  vi.useFakeTimers();
  const codes = createPairingCodes();
  const use = (given: string, peer: string, isShared = false) => codes.consume(given, peer, isShared, () => {});
  // The second `refresh` makes this first code invalid, which gives the test a well-formed but
  // wrong one.
  const replaced = codes.refresh().code;
  const { code } = codes.refresh();
  // Five wrong codes lock out this peer, even with the right code. The failed tries don't use the
  // code up, so another peer can still pair with it.
  for (let times = 0; times < 5; times++) expect(() => use(replaced, "tunnel 1")).toThrow("配对码无效");
  expect(() => use(code, "tunnel 1")).toThrow("配对尝试过多");
  use(code, "lan 1");
  expect(() => use(code, "lan 1")).toThrow("配对码无效");
  expect(
    codes
      .audit()
      .map(({ kind }) => kind)
      .slice(-3),
  ).toEqual(["rate_limited", "pairing_consumed", "pairing_rejected"]);

  // Behind a shared address strangers cannot keep out who has the right code.
  const { code: shared } = codes.refresh();
  // With `isShared` set, no number of wrong tries locks the address.
  for (let times = 0; times < 1000; times++) expect(() => use(replaced, "tunnel 2", true)).toThrow();
  use(shared, "tunnel 2", true);

  const late = codes.refresh().code;
  vi.advanceTimersByTime(120_000);
  // The message is that of an invalid code, so the earlier lockout of this peer has ended by now
  // as well.
  expect(() => use(late, "tunnel 1")).toThrow("配对码无效");
});

test("a phone that was sent away stays away, and a damaged file makes no new desktop", () => {
  const path = join(folder, "remote-identity.json");
  const { bindingId, credential } = openIdentity(path).addPhone(" 小\n米 ");
  const identity = openIdentity(path);
  expect(identity.phones()).toMatchObject([{ id: bindingId, name: "小 米" }]);
  expect(identity.phoneWith(credential)).toBe(bindingId);
  // The credential itself must not stand in the file, though it can still be matched to its phone.
  expect(readFileSync(path, "utf8")).not.toContain(credential);
  identity.removePhone(bindingId);
  expect(openIdentity(path).phoneWith(credential)).toBeUndefined();

  // The backup is damaged too, so there is nothing left to restore from, and the call has to throw
  // instead of making up an identity.
  for (const name of [path, `${path}.bak`]) writeFileSync(name, '{"deviceId": ""}');
  expect(() => openIdentity(path).device()).toThrow("设备身份文件无效");
});

test("a token from before is kept, and no longer in clear", () => {
  const path = join(folder, "remote-token.json");
  writeFileSync(path, '{"token": "old-token"}');
  const secrets = {
    encryptToken: (text: string) => Buffer.from(text).toString("hex"),
    decryptToken: (text: string) => Buffer.from(text, "hex").toString(),
  };
  // Each call builds a new token file object, so what `load` returns has to come from the disk.
  const open = () => createTokenFile(path, secrets);
  expect(open().load()).toBe("old-token");
  expect(readFileSync(path, "utf8")).not.toContain("old-token");
  expect(open().load()).toBe("old-token");
  const another = open().replace();
  expect(open().load()).toBe(another);
});
