/** Versions before 0.1.0 kept the goals beside other applications' data, in a folder that bears this program's name. */
import { readdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { errorCode, readPlainFileSync } from "@riziro/storage/files";

const LARGEST = 64 * 1024 * 1024;

function applicationsFolder(): string {
  if (process.platform === "win32") return process.env["APPDATA"] || join(homedir(), "AppData", "Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support");
  return process.env["XDG_CONFIG_HOME"] || join(homedir(), ".config");
}

const foldersIn = (folder: string): string[] => {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.flatMap((entry) => (entry.isDirectory() ? [entry.name] : []));
  } catch {
    return [];
  }
};

/** What the files hold, whatever that is. */
export function readEarlierGoals(base = applicationsFolder()): unknown[] {
  const own = foldersIn(base).filter((name) => /^@?riziro/i.test(name));
  // A scope holds the folders of its programs.
  const folders = own.flatMap((name) => [
    name,
    ...(name.startsWith("@") ? foldersIn(join(base, name)).map((inner) => join(name, inner)) : []),
  ]);
  return folders.flatMap((folder) => {
    const path = join(base, folder, "goals.json");
    try {
      return [JSON.parse(readPlainFileSync(path, LARGEST).toString()) as unknown];
    } catch (error) {
      if (errorCode(error) !== "ENOENT") console.warn(`[goal] 旧版本的 Goal 无法读取: ${path}`, error);
      return [];
    }
  });
}
