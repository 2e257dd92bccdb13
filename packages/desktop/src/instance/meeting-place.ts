import { createHash } from "node:crypto";
import { realpathSync } from "node:fs";
import { lstat, mkdir } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import path from "node:path";

/**
 * Name under which all starts with this configuration root meet. The root need not exist yet; nothing is created in
 * it.
 */
export function meetingName(root: string): string {
  const real = realPathOf(path.resolve(root));
  const comparable = process.platform === "linux" ? real : real.toLowerCase();
  return createHash("sha256").update(comparable).digest("hex").slice(0, 24);
}

function realPathOf(file: string): string {
  try {
    return realpathSync.native(file);
  } catch {
    const parent = path.dirname(file);
    return parent === file ? file : path.join(realPathOf(parent), path.basename(file));
  }
}

/** The system limits the path of a socket to about a hundred bytes; this leaves room for our own names. */
const longestParent = 56;

/** A folder that only this user can enter, the same for every start in whatever surroundings. */
export async function meetingFolder(): Promise<string> {
  const userId = process.getuid!();
  const fits = (folder: string | undefined) =>
    folder !== undefined && path.isAbsolute(folder) && Buffer.byteLength(folder) <= longestParent;
  for (const runtimeFolder of [process.env["XDG_RUNTIME_DIR"], `/run/user/${userId}`].filter(fits)) {
    if (await isPrivate(runtimeFolder!, userId)) return ownFolder(path.join(runtimeFolder!, "riziro"), userId);
  }
  // Anybody can have made the usual folder, and so kept us out of it. Once a host had to wait at home, all look there.
  const atHome = path.join(homedir(), ".riziro-run");
  if (fits(atHome) && (await isPrivate(atHome, userId))) return atHome;
  const usual = path.join(fits(tmpdir()) ? tmpdir() : "/tmp", `riziro-${userId}`);
  return ownFolder(usual, userId).catch((error: unknown) => {
    if (fits(atHome)) return ownFolder(atHome, userId);
    throw error;
  });
}

async function ownFolder(folder: string, userId: number): Promise<string> {
  await mkdir(folder, { mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== "EEXIST") throw error;
  });
  if (await isPrivate(folder, userId)) return folder;
  throw new Error(`文件夹“${folder}”不属于当前用户或对其他用户开放，无法安全使用。请删除它后重试。`);
}

async function isPrivate(folder: string, userId: number): Promise<boolean> {
  const stats = await lstat(folder).catch(() => undefined);
  return stats !== undefined && stats.isDirectory() && stats.uid === userId && (stats.mode & 0o077) === 0;
}
