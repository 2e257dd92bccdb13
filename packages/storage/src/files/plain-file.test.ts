/*
 * Sets up files, links, a pipe and a socket in a temporary folder and checks that the waiting and
 * the synchronous reader accept and refuse the same ones.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { readPlainFile, readPlainFileSync } from "./plain-file";

test.skipIf(process.platform === "win32")("only a plain file of a sane size is read, and nobody waits", async () => {
  const folder = mkdtempSync(join(tmpdir(), "plain-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const at = (name: string) => join(folder, name);
  writeFileSync(at("text"), "中文");
  writeFileSync(at("huge"), "");
  // Gives the file a length of 60 GiB without writing any data.
  truncateSync(at("huge"), 60 * 1024 ** 3);
  // Opening a pipe to read normally blocks until somebody writes, and nobody does here; a reader
  // that waited would hang the test.
  execFileSync("mkfifo", [at("pipe")]);
  symlinkSync("text", at("link"));
  symlinkSync("/dev/zero", at("endless"));
  symlinkSync("pipe", at("to pipe"));
  const server = createServer().listen(at("socket"));
  onTestFinished(() => void server.close());

  const outcomeOf = async (name: string, followsLinks: boolean) => {
    const given = [at(name), 1000, { followsLinks }] as const;
    const inBackground = await readPlainFile(...given).then(String, () => "refused");
    let atOnce = "refused";
    try {
      atOnce = readPlainFileSync(...given).toString();
    } catch {
      // as expected
    }
    // Compared on every call, so a case that only one of the two readers refuses fails here.
    expect(atOnce).toBe(inBackground);
    return atOnce;
  };
  expect(await outcomeOf("text", false)).toBe("中文");
  expect(await outcomeOf("link", true)).toBe("中文");
  expect(await outcomeOf("link", false)).toBe("refused");
  for (const name of ["huge", "pipe", "endless", "to pipe", "socket", ".", "none"])
    expect(await outcomeOf(name, true)).toBe("refused");
});
