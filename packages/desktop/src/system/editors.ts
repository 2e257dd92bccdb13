/*
 * Finds which editors of a fixed list are on this machine and opens files in them. Each editor
 * yields candidate paths for the current system, the first one that can be accessed becomes its
 * `appPath`, and opening later starts from that path.
 */
import { access } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import { findProgram, startDetached } from "../processes";
import type { TextEditor } from "../runtime";

/** Editors that many people have, the likeliest first. On a Mac the name is that of the application itself. */
const known: readonly { name: string; program?: string; onWindows?: string }[] = [
  { name: "Visual Studio Code", program: "code", onWindows: "Microsoft VS Code/Code.exe" },
  { name: "Cursor", program: "cursor", onWindows: "cursor/Cursor.exe" },
  { name: "Sublime Text", program: "subl", onWindows: "Sublime Text/sublime_text.exe" },
  { name: "Windsurf", program: "windsurf", onWindows: "Windsurf/Windsurf.exe" },
  { name: "Zed", program: "zed", onWindows: "Zed/Zed.exe" },
  { name: "CotEditor" },
  { name: "IntelliJ IDEA", program: "idea" },
  { name: "Xcode" },
  { name: "TextEdit" },
];

/**
 * Entries may be undefined, and the caller skips them: "Xcode" has no `program`, so on Linux it
 * yields only `[undefined]`. On Windows, Zed yields `Programs/Zed/Zed.exe` under LOCALAPPDATA
 * first, then `Zed/Zed.exe` under ProgramFiles.
 */
function placesOf({ name, program, onWindows }: (typeof known)[number]): (string | undefined)[] {
  if (process.platform === "darwin") {
    const folders = ["/Applications", "/System/Applications", path.join(homedir(), "Applications")];
    return folders.map((folder) => path.join(folder, `${name}.app`));
  }
  if (process.platform !== "win32") return [program && findProgram(program)];
  const { LOCALAPPDATA, ProgramFiles } = process.env;
  const folders = [LOCALAPPDATA && path.join(LOCALAPPDATA, "Programs"), ProgramFiles];
  return folders.map((folder) => folder && onWindows && path.join(folder, onWindows));
}

async function findEditor(editor: (typeof known)[number]): Promise<TextEditor[]> {
  for (const appPath of placesOf(editor)) {
    const isThere =
      appPath &&
      (await access(appPath).then(
        () => true,
        () => false,
      ));
    if (isThere) return [{ name: editor.name, appPath }];
  }
  return [];
}

/**
 * The lookups run side by side, yet `Promise.all` keeps the order of `known`; `flat` drops the
 * empty arrays of editors that were not found.
 */
export const installedEditors = async (): Promise<TextEditor[]> => (await Promise.all(known.map(findEditor))).flat();

export async function openInEditor({ name, appPath }: TextEditor, file: string): Promise<void> {
  // On a Mac `appPath` is an application bundle, a folder that cannot be executed itself, so `open
  // -a` starts it.
  const [program, ...args] = process.platform === "darwin" ? ["/usr/bin/open", "-a", appPath] : [appPath];
  const exitCode = await startDetached(program!, [...args, file], { watchMs: 1_000 });
  // An exit code of 0, or none, counts as opened.
  if (exitCode) throw new Error(`${name} 没有打开这个文件`);
}
