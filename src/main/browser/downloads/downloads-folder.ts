import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";

/** Where people look for what they have downloaded. On Linux it has a name in their language. */
export async function downloadsFolder(home: string): Promise<string> {
  const named = await readFile(join(home, ".config", "user-dirs.dirs"), "utf8").catch(() => "");
  const place = /^XDG_DOWNLOAD_DIR="(?:\$HOME)?\/?([^"]*)"/m.exec(named)?.[1] ?? "Downloads";
  const folder = join(home, place);
  const exists = await stat(folder).then(
    (found) => found.isDirectory(),
    () => false,
  );
  return exists ? folder : home;
}
