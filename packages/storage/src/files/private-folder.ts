import { lstatSync, mkdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

/** Among the system's temporary files everybody can make folders. Refuses one that another user has made, or a link. */
export function ensurePrivateFolder(path: string): void {
  mkdirSync(path, { recursive: true, mode: 0o700 });
  const status = lstatSync(path);
  const isOurs = status.isDirectory() && (!process.getuid || status.uid === process.getuid());
  if (!isOurs) throw new Error(`临时目录不安全: ${path}`);
}

/** Users of one machine may share the system's temporary folder: who comes second has a folder beside the first one's. */
export function temporaryFolder(name: string): string {
  const usual = join(tmpdir(), name);
  try {
    ensurePrivateFolder(usual);
    return usual;
  } catch {
    return `${usual}-${process.getuid?.()}`;
  }
}
