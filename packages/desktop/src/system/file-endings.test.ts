/*
 * Checks withFileEndings over memory dialogs whose answers are queued before each call. The folder
 * is a real one, because the wrapper looks on the disk for a file that would be replaced.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createMemoryDesktop } from "../memory";
import { withFileEndings } from "./file-endings";

test("a name without an ending gets that of the suggested one, and takes no other file's place unasked", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-endings-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  writeFileSync(join(folder, "旧.md"), "");
  const { dialogs } = createMemoryDesktop();
  const { saveFile } = withFileEndings(dialogs);
  const saved = async (name: string, ...answers: number[]) => {
    dialogs.answerNext("saveFile", join(folder, name));
    for (const answer of answers) dialogs.answerNext("showMessage", answer);
    return (await saveFile({ suggestedPath: "草稿.md" }))?.slice(folder.length + 1);
  };
  expect(await saved("新")).toBe("新.md");
  // The ".2" holds no letter, so it counts as part of the name.
  expect(await saved("计划 v1.2")).toBe("计划 v1.2.md");
  expect(await saved("说明.txt")).toBe("说明.txt");
  // "旧.md" exists, so a question follows: button 1 cancels and button 0 replaces.
  expect(await saved("旧", 1)).toBeUndefined();
  expect(await saved("旧", 0)).toBe("旧.md");
});
