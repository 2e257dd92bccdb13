import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { HostProcess } from "./host-process";

/** What has been written and neither sent nor saved yet, as far as it lies on the disk. */
export const keptDrafts = ({ home }: Pick<HostProcess, "home">): string =>
  readdirSync(path.join(home, ".riziro/drafts"), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith(".json"))
    .map((entry) => readFileSync(path.join(entry.parentPath, entry.name), "utf8"))
    .join("\n");
