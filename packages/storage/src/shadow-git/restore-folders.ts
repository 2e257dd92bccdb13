/** Folders that agents have made or removed. Only empty ones go, so nothing of anybody's is lost with them. */
import { mkdirSync, rmdirSync } from "node:fs";
import { join } from "node:path";
import { onDisk } from "../files";
import type { TurnAttribution } from "./records";
import { findPlace } from "./restore-plan";

/** After the turns' files have gone back. `records` oldest first. */
export function restoreFolders(records: readonly TurnAttribution[]): void {
  const wasThere = new Map<string, { rootPath: string; path: string; isNew: boolean }>();
  for (const { roots, folders = [] } of records) {
    for (const { rootId, path, isNew } of folders) {
      const rootPath = roots.find((root) => root.rootId === rootId)?.rootPath;
      const folder = rootPath && join(rootPath, path);
      if (folder && !wasThere.has(folder)) wasThere.set(folder, { rootPath, path, isNew });
    }
  }
  // What is inside a folder stands behind it.
  for (const [folder, { rootPath, path, isNew }] of [...wasThere].sort().reverse()) {
    const place = findPlace(rootPath, path);
    if ("action" in place || place.obstacle) continue;
    try {
      if (!isNew && !place.found) mkdirSync(onDisk(folder), { recursive: true });
      if (isNew && place.found?.isDirectory()) rmdirSync(onDisk(folder));
    } catch {
      // It holds something, or may not be changed.
    }
  }
}
