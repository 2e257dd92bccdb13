/** Where the folders of projects come to lie. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { portableName } from "@riziro/storage/archives";
import type { BackupPorts } from "../ports";

/**
 * One place for all projects: a package does not say where on the person's disk it writes. It is not called like the
 * program, whose archive unpacks to such a folder and may be deleted with all that is in it.
 */
export const projectsFolderOf = ({ homeDir }: Pick<BackupPorts, "homeDir">): string => join(homeDir, "Riziro-Projects");

export function freeProjectFolder(ports: BackupPorts, name: string, taken: readonly (string | undefined)[]): string {
  const folder = projectsFolderOf(ports);
  const plain = portableName(name.replaceAll("/", "_").replace(/^\.+/, "") || "项目");
  for (let count = 1; ; count++) {
    const path = join(folder, count === 1 ? plain : `${plain} ${count}`);
    if (!existsSync(path) && !taken.includes(path)) return path;
  }
}
