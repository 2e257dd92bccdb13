import { createHash } from "node:crypto";
import { readFileSync, realpathSync, statSync } from "node:fs";
import { homedir } from "node:os";
import path from "node:path";

const LONGEST_LAUNCHER = 64 * 1024;

/** A browser that came as a snap, as Ubuntu's does, may not enter hidden folders. Its own folder is always open to it. */
export function usableProfile(browserPath: string, profileDirectory: string): string {
  const snap = process.platform === "linux" ? snapOf(browserPath) : undefined;
  if (!snap) return profileDirectory;
  const name = `riziro-${createHash("sha256").update(profileDirectory).digest("hex").slice(0, 12)}`;
  return path.join(homedir(), "snap", snap, "common", name);
}

/** A snap is started by a link to the program "snap", or by a small script that names that link. */
function snapOf(program: string): string | undefined {
  if (path.basename(realpathSync(program)) === "snap") return path.basename(program);
  if (statSync(program).size > LONGEST_LAUNCHER) return undefined;
  return /^\s*exec \/snap\/bin\/([a-z0-9-]+)/m.exec(readFileSync(program, "latin1"))?.[1];
}
