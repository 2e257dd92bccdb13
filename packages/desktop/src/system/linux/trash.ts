/** The trash as the desktops share it: the file under "files", and under "info" a note of where it came from. */
import { lstat, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { runProcess } from "../../processes";

export const dataHome = () => process.env.XDG_DATA_HOME || join(homedir(), ".local", "share");
const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

export async function moveToTrash(path: string): Promise<void> {
  const [files, notes] = [join(dataHome(), "Trash", "files"), join(dataHome(), "Trash", "info")];
  for (const folder of [files, notes]) await mkdir(folder, { recursive: true, mode: 0o700 });
  const localTime = new Date(Date.now() - new Date().getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const note = `[Trash Info]\nPath=${path.split("/").map(encodeURIComponent).join("/")}\nDeletionDate=${localTime}\n`;
  // The end of the name is kept: the note's name is longer, and must still fit.
  const given = [...basename(path)].slice(-56).join("");

  for (let count = 1; ; count++) {
    const name = count === 1 ? given : `${count}.${given}`;
    const notePath = join(notes, `${name}.trashinfo`);
    if (await lstat(join(files, name)).catch(() => undefined)) continue;
    try {
      await writeFile(notePath, note, { flag: "wx" });
      return await rename(path, join(files, name));
    } catch (error) {
      if (codeOf(error) === "EEXIST") continue;
      await rm(notePath, { force: true });
      if (codeOf(error) !== "EXDEV") throw error;
      return moveToTrashOfOtherDisk(path);
    }
  }
}

async function moveToTrashOfOtherDisk(path: string): Promise<void> {
  const result = await runProcess("gio", ["trash", "--", path], { timeoutMs: 30_000 }).catch(() => undefined);
  if (result?.exitCode !== 0) throw new Error("它所在的磁盘没有可用的回收站");
}
