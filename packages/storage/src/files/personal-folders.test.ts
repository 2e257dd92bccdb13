/*
 * Checks where a person's folders are found in a made-up home, first without a list of names and
 * then with one.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { personalFolders } from "./personal-folders";

test("a person's folders have the names that their system gives them", async () => {
  const home = mkdtempSync(join(tmpdir(), "riziro-home-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  expect((await personalFolders(home)).Downloads).toBe(join(home, "Downloads"));

  mkdirSync(join(home, ".config"));
  writeFileSync(
    join(home, ".config/user-dirs.dirs"),
    '# 说明\nXDG_DESKTOP_DIR="$HOME/桌面"\nXDG_DOWNLOAD_DIR="/data/下载"\nXDG_PICTURES_DIR="$HOME/"\nXDG_VIDEOS_DIR="/"\n',
  );
  // Documents is not listed, Pictures leads to the home itself and Videos to a folder around it,
  // so these three fall back to their usual names under the home.
  expect(await personalFolders(home)).toEqual({
    Desktop: join(home, "桌面"),
    Documents: join(home, "Documents"),
    Downloads: resolve(home, "/data/下载"),
    Pictures: join(home, "Pictures"),
    Videos: join(home, "Videos"),
  });
});
