/**
 * Links that travel. An archive has none, so they stand in the notes of a package; only those that stay within the folder
 * in which a person or an agent works, which also moves as a whole.
 */
import { mkdir, readlink, rm, symlink } from "node:fs/promises";
import { dirname, isAbsolute, join, relative } from "node:path";
import { nameFromDisk, onDisk, resolveWithoutLinks } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { armsRepository } from "./import/repositories";

const WORK_FOLDER = /^(workspaces\/[^/]+\/(project|workspace-files)|sessions\/workspace-data\/[^/]+)\//;

/**
 * Where a link leads that lies at `path` here and has this name in the package: relative, and never out of the folder.
 * Undefined for all others.
 */
export async function innerGoal(path: string, name: string): Promise<string | undefined> {
  const text = nameFromDisk(await readlink(onDisk(path), "buffer"));
  const goal = isAbsolute(text) ? relative(dirname(path), text) || "." : text;
  const written = process.platform === "win32" ? goal.replaceAll("\\", "/") : goal;
  return staysInside(name, written) ? written : undefined;
}

/** Only its beginning may lead up: behind a name, ".." can be anywhere, since that may be a link itself. */
function staysInside(name: string, goal: string): boolean {
  const [folder] = WORK_FOLDER.exec(name) ?? [];
  if (!folder || /^([/\\]|[a-z]:)/i.test(goal)) return false;
  const steps = goal.split(/[/\\]/).filter((step) => step !== "" && step !== ".");
  const firstName = steps.findIndex((step) => step !== "..");
  const climbed = firstName === -1 ? steps.length : firstName;
  return climbed < name.slice(folder.length).split("/").length && !steps.slice(climbed).includes("..");
}

/** In an unpacked package, when its files have their names. Answers those links that could not be made. */
export async function makeLinks(folder: string, links: unknown): Promise<string[]> {
  const failed: string[] = [];
  const made: string[] = [];
  for (const [name, goal] of Object.entries(isRecord(links) ? links : {})) {
    if (typeof goal !== "string" || !staysInside(name, goal)) continue;
    try {
      const path = resolveWithoutLinks(folder, name);
      await mkdir(onDisk(dirname(path)), { recursive: true, mode: 0o700 });
      await symlink(onDisk(goal), onDisk(path));
      made.push(name);
    } catch {
      failed.push(name);
    }
  }
  // With all links made it shows which folders are repositories now. Git runs programs that it finds there, or is told
  // there to run.
  for (const name of made.filter((one) => armsRepository(folder, one))) await rm(onDisk(join(folder, name)));
  return failed;
}
