/*
 * Runs `atomicWriteFile` against a real folder, made afresh for each test, and judges it by what
 * is left on the disk. Besides the content, the tests look at the mode bits and at the folder's
 * listing, since a forgotten temporary file would show only there.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { atomicWriteFile } from "./durable-write";

let folder: string;
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), "riziro-write-"))));
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("a new file and its folders are for their owner only", async () => {
  const path = join(folder, "a", "b", "data");
  await atomicWriteFile(path, "一");
  await atomicWriteFile(path, Buffer.from("二"));
  expect(readFileSync(path, "utf8")).toBe("二");
  // Windows has no such bits: what lies in a person's folder is theirs there.
  if (process.platform === "win32") return;
  expect([path, join(folder, "a")].map((entry) => statSync(entry).mode & 0o777)).toEqual([0o600, 0o700]);
});

test("writers of one file side by side leave one of their versions and nothing else, also under the longest name", async () => {
  // Each of these characters takes 3 bytes in UTF-8, so 85 make 255. No ending fits behind that,
  // and the temporary file must get a name of its own.
  const name = "长".repeat(85);
  const path = join(folder, name);
  const versions = Array.from({ length: 20 }, (_, index) => String(index).repeat(100_000));
  await Promise.all(versions.map((version) => atomicWriteFile(path, version)));
  expect(versions).toContain(readFileSync(path, "utf8"));
  expect(readdirSync(folder)).toEqual([name]);
});

test("a failed write leaves what was there, and no temporary file", async () => {
  const path = join(folder, "taken");
  // A file cannot be renamed onto a folder, so the failure comes at the exchange, when the
  // temporary file is already written.
  mkdirSync(join(path, "inside"), { recursive: true });
  await expect(atomicWriteFile(path, "text")).rejects.toThrow();
  expect(existsSync(join(path, "inside"))).toBe(true);
  expect(readdirSync(folder)).toEqual(["taken"]);
});
