/** A chat's file lies under a name of our own. Other views and programs get a copy under the person's name for it. */
import { readFile } from "node:fs/promises";
import { fittingName, openableCopy, type OpenableCopy } from "@riziro/storage/files";

/** What a system refuses in a name, and what leads out of a folder. */
const impossibleInNames = /[\p{Cc}<>:"/\\|?*]/gu;

export async function copyToOpen(source: string, filename: string, folder: string): Promise<OpenableCopy> {
  const name = filename.replace(impossibleInNames, "_").replace(/^\.+|[. ]+$/g, "") || "附件";
  return openableCopy(folder, fittingName(name), await readFile(source));
}
