/** A chat's file lies under a name of our own. Other views and programs get a copy under the person's name for it. */
import { lstatSync, mkdirSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile } from "@riziro/session-store/files";

/** What a system refuses in a name, and what leads out of a folder. */
const impossibleInNames = /[\p{Cc}<>:"/\\|?*]/gu;

export async function copyToOpen(source: string, id: string, filename: string, folder: string): Promise<string> {
  const name = filename.replace(impossibleInNames, "_").replace(/^\.+|[. ]+$/g, "") || "附件";
  for (const own of [folder, join(folder, id)]) {
    mkdirSync(own, { recursive: true, mode: 0o700 });
    const status = lstatSync(own);
    // Everybody can make folders among the system's temporary files.
    const isOurs = status.isDirectory() && (!process.getuid || status.uid === process.getuid());
    if (!isOurs) throw new Error(`临时目录不安全，无法打开附件: ${own}`);
  }
  const place = join(folder, id, name);
  await atomicWriteFile(place, await readFile(source));
  return place;
}
