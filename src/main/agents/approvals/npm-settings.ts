/** A project's own `.npmrc` can make `npm view` and `npm ls` send any variable, and the person's tokens, to any server. */
import { dirname, join } from "node:path";
import { errorCode, readPlainFile } from "@riziro/storage/files";

/** Variables; files with more settings; and who stands between npm and the server to which a token belongs. */
const tells = /^(?!\s*[;#]).*\$\{|^\s*["']?(userconfig|globalconfig|(https?-)?proxy)\b|^\s*["'][^=]*\\/im;
const MAX_BYTES = 100_000;

/** npm takes one of the files in this folder and above it. The one in the home folder is the person's. */
export async function hasQuietNpmSettings(start: string, homeDir: string): Promise<boolean> {
  for (let folder = start; ; folder = dirname(folder)) {
    if (folder !== homeDir && !(await isQuiet(join(folder, ".npmrc")))) return false;
    if (dirname(folder) === folder) return true;
  }
}

async function isQuiet(path: string): Promise<boolean> {
  try {
    return !tells.test((await readPlainFile(path, MAX_BYTES, { followsLinks: true })).toString());
  } catch (error) {
    return ["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "");
  }
}
