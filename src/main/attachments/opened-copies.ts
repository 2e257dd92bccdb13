/** A chat's file lies under a name of our own. Other views and programs get a copy under the person's name for it. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { atomicWriteFile, ensurePrivateFolder } from "@riziro/session-store/files";

/** What a system refuses in a name, and what leads out of a folder. */
const impossibleInNames = /[\p{Cc}<>:"/\\|?*]/gu;

export async function copyToOpen(source: string, id: string, filename: string, folder: string): Promise<string> {
  const name = filename.replace(impossibleInNames, "_").replace(/^\.+|[. ]+$/g, "") || "附件";
  [folder, join(folder, id)].forEach(ensurePrivateFolder);
  const place = join(folder, id, name);
  await atomicWriteFile(place, await readFile(source));
  return place;
}
