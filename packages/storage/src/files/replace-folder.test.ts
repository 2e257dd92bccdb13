/*
 * Follows one folder through a failed replacement, a failed removal, and then both again with
 * success. The steps build on each other, so their order matters.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder, replaceFolder } from "./replace-folder";

test("when what belongs to the change fails, the old folder is in its place and nothing beside it", async () => {
  const root = mkdtempSync(join(tmpdir(), "riziro-folders-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const folder = join(root, "skill");
  mkdirSync(folder);
  writeFileSync(join(folder, "old"), "");
  const fail = () => {
    throw new Error("磁盘已满");
  };
  const fill = async (next: string) => writeFileSync(join(next, "new"), "");

  // `commit` runs after the exchange, so the new folder already stands there and has to make way
  // for the old one.
  await expect(replaceFolder(folder, fill, { commit: fail })).rejects.toThrow("磁盘已满");
  await expect(removeFolder(folder, fail)).rejects.toThrow("磁盘已满");
  // A leftover `.next` or `.previous` folder would show up in the listing of `root`.
  expect([readdirSync(root), readdirSync(folder)]).toEqual([["skill"], ["old"]]);
  await replaceFolder(folder, fill);
  expect([readdirSync(root), readdirSync(folder)]).toEqual([["skill"], ["new"]]);
  await removeFolder(folder);
  expect(readdirSync(root)).toEqual([]);
});
