import { readFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { isWithin } from "./real-path";

/** As most systems name them, whatever they call them on the screen; Linux has a list of their names in each language. */
const names = {
  Desktop: "DESKTOP",
  Documents: "DOCUMENTS",
  Downloads: "DOWNLOAD",
  Pictures: "PICTURES",
  Videos: "VIDEOS",
} as const;

export type PersonalFolder = keyof typeof names;

/** Where a person keeps their files. None of them need exist. */
export async function personalFolders(home: string): Promise<Record<PersonalFolder, string>> {
  const list = await readFile(join(home, ".config", "user-dirs.dirs"), "utf8").catch(() => "");
  const folderOf = (usual: string, listed: string): string => {
    const named = new RegExp(`^\\s*XDG_${listed}_DIR="([^"]*)"`, "m").exec(list)?.[1];
    const folder = named && resolve(home, named.replace(/^\$HOME\/?/, "./"));
    // A folder that somebody has turned off is their whole home there.
    return folder && !isWithin(folder, home) ? folder : join(home, usual);
  };
  return Object.fromEntries(Object.entries(names).map(([usual, listed]) => [usual, folderOf(usual, listed)])) as Record<
    PersonalFolder,
    string
  >;
}
