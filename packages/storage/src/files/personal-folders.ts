import { readFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { windowsFolder } from "@riziro/desktop/files";
import { isWithin } from "./real-path";
import { folded } from "./spelling";

/** As most systems name them, whatever they call them on the screen; Linux has a list of their names in each language. */
const names = {
  Desktop: "DESKTOP",
  Documents: "DOCUMENTS",
  Downloads: "DOWNLOAD",
  Pictures: "PICTURES",
  Videos: "VIDEOS",
} as const;

type PersonalFolder = keyof typeof names;

/** Where a person keeps their files. None of them need exist. */
export async function personalFolders(home: string): Promise<Record<PersonalFolder, string>> {
  // Any other home is not the one that Windows knows.
  const isKnown = process.platform === "win32" && folded(windowsFolder("Profile") ?? "") === folded(resolve(home));
  const list = await readFile(join(home, ".config", "user-dirs.dirs"), "utf8").catch(() => "");
  const folderOf = (usual: string, listed: string): string => {
    const named = new RegExp(`^\\s*XDG_${listed}_DIR="([^"]*)"`, "m").exec(list)?.[1];
    const folder = named && resolve(home, named.replace(/^\$HOME\/?/, "./"));
    // A folder that somebody has turned off is their whole home there.
    return folder && !isWithin(folder, home) ? folder : join(home, usual);
  };
  const folders = {} as Record<PersonalFolder, string>;
  for (const usual of Object.keys(names) as PersonalFolder[]) {
    folders[usual] = (isKnown ? windowsFolder(usual) : undefined) ?? folderOf(usual, names[usual]);
  }
  return folders;
}
