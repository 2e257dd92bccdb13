/*
 * One test walks a real temporary folder through creating, writing, renaming and deleting, and
 * checks each refusal by its message. The steps build on each other, so their order matters: what
 * one leaves behind is what the next runs into. The final listing shows what is left of it all.
 */
import { existsSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { knowsLinks } from "../../../../../tools/testing/wine";
import {
  createTextEntry,
  deleteTextEntry,
  listTextFiles,
  renameTextEntry,
  resolveTextPath,
  writeTextFile,
} from "./text-files";

test("entries are created, renamed and removed, and nothing goes over another or through a link", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-texts-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const entry = (path: string) => resolveTextPath(folder, "Skill 目录", path, "entry");

  // The folder `scripts` is made on the way, and the two refusals below need it there.
  await createTextEntry(entry("scripts/run.sh"), "file");
  await createTextEntry(entry("空的"), "directory");
  await expect(createTextEntry(entry("scripts"), "file")).rejects.toThrow("目标已存在: scripts");
  await expect(writeTextFile(entry("scripts").path, "", "scripts")).rejects.toThrow(
    "目标是目录，无法写入文件内容: scripts",
  );
  writeFileSync(join(folder, "scripts/run.sh"), "#!/bin/sh\n", { mode: 0o755 });
  await writeTextFile(entry("scripts/run.sh").path, "#!/bin/sh\nexit\n");

  // `tools` does not exist yet, so the rename has to make it; `scripts` stays behind, empty.
  await renameTextEntry(entry("scripts/run.sh"), entry("tools/做.sh"));
  // Ten bytes for the first line and five for "exit" with its line break make 15.
  expect(statSync(join(folder, "tools/做.sh")).size).toBe(15);
  await expect(renameTextEntry(entry("missing"), entry("x"))).rejects.toThrow("源不存在: missing");
  await expect(renameTextEntry(entry("tools"), entry("scripts"))).rejects.toThrow("目标已存在: scripts");
  await expect(renameTextEntry(entry("tools"), entry("tools/in/it"))).rejects.toThrow("不能把文件夹移到它自己里面");

  if (knowsLinks) {
    symlinkSync(join(folder, "tools"), join(folder, "link"));
    expect(() => entry("link/做.sh")).toThrow("禁止通过软链接访问 Skill 目录外");
  }
  // This resolves to the folder itself, which is refused just like a place outside.
  expect(() => entry("tools/..")).toThrow("非法路径：禁止访问 Skill 目录外");
  await deleteTextEntry(entry("tools"));
  await expect(deleteTextEntry(entry("tools"))).rejects.toThrow("目标不存在: tools");
  expect(existsSync(join(folder, "tools"))).toBe(false);
  expect((await listTextFiles(folder, "")).map(({ name }) => name)).toEqual(["空的", "scripts"]);
});
