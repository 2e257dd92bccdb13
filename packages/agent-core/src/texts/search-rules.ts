import { readdir, stat } from "node:fs/promises";
import path from "node:path";

/** In these files a folder names what a search passes over. */
const RULES = new Set([".gitignore", ".ignore", ".rgignore"]);
const OWN_RULES = ".git/info/exclude";
const LARGEST_RULES = 16 * 1024 * 1024;

/**
 * Whether a search of the folder comes by rules that are no file of a sane size. ripgrep reads whatever has their name: a
 * pipe for ever, and a link to a device until the memory is full.
 */
export async function hasEndlessRules(folder: string, signal: AbortSignal): Promise<boolean> {
  const isEndless = async (file: string) => {
    const found = await stat(file).catch(() => undefined);
    return found !== undefined && !found.isDirectory() && (!found.isFile() || found.size > LARGEST_RULES);
  };
  for (let above = path.dirname(folder); ; above = path.dirname(above)) {
    for (const name of RULES) if (await isEndless(path.join(above, name))) return true;
    if (above === path.dirname(above)) break;
  }
  const folders = [folder];
  for (const at of folders) {
    if (signal.aborted) return false;
    for (const entry of await readdir(at, { withFileTypes: true }).catch(() => [])) {
      const { name } = entry;
      if (name === ".git" && (await isEndless(path.join(at, OWN_RULES)))) return true;
      if (RULES.has(name) && (await isEndless(path.join(at, name)))) return true;
      if (entry.isDirectory() && name !== ".git" && name !== "node_modules") folders.push(path.join(at, name));
    }
  }
  return false;
}
