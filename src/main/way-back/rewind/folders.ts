/** A rewind also makes and removes folders. Its undo leaves them as they were before it. */
import { mkdir, rmdir } from "node:fs/promises";
import { join, posix } from "node:path";
import { onDisk } from "@riziro/storage/files";
import { sideBySide } from "@riziro/storage/work";
import type { RewindPlan } from "@riziro/shared/messages";
import { checkFile, type FilePlace } from "./file-port";
import type { RewindPorts } from "./ports";
import { recordedTurns } from "./turn-files";

export interface RewindFolder extends FilePlace {
  wasThere: boolean;
}

const AT_ONCE = 16;

/** All that a rewind of these turns can make or remove: the folders around its files, and those that commands have. */
export async function foldersBefore(
  ports: RewindPorts,
  { sessionId, shadowTurns = [] }: RewindPlan,
  files: readonly FilePlace[],
): Promise<RewindFolder[]> {
  const turns = await recordedTurns(ports, sessionId, shadowTurns);
  const ofCommands = turns.flatMap(({ roots, folders = [] }) =>
    folders.flatMap(({ rootId, path: relativePath }) => {
      const rootPath = roots.find((root) => root.rootId === rootId)?.rootPath;
      return rootPath ? { rootPath, relativePath } : [];
    }),
  );
  const places = new Map<string, FilePlace>();
  for (const { rootPath, relativePath } of [...files.map(folderOf), ...ofCommands]) {
    for (let path = relativePath; path !== "."; path = posix.dirname(path)) {
      const key = join(rootPath, path);
      if (places.has(key)) break;
      places.set(key, { rootPath, relativePath: path });
    }
  }
  const found = await sideBySide([...places.values()], AT_ONCE, async (place) => {
    const wasThere = await isThere(place);
    return wasThere === undefined ? [] : { ...place, wasThere };
  });
  return found.flat();
}

const folderOf = ({ rootPath, relativePath }: FilePlace): FilePlace => ({
  rootPath,
  relativePath: posix.dirname(relativePath.replaceAll("\\", "/")),
});

/** Undefined where something else stands, or nobody may look. */
async function isThere(place: FilePlace): Promise<boolean | undefined> {
  const found = await checkFile(place).catch(() => undefined);
  if (!found || found.mode !== undefined) return undefined;
  return found.obstacle === found.path;
}

/** Only what the rewind has made or removed: the person may do so, too, before the undo. */
export async function changedFolders(folders: readonly RewindFolder[]): Promise<RewindFolder[]> {
  const areThere = await sideBySide(folders, AT_ONCE, isThere);
  return folders.filter(({ wasThere }, place) => areThere[place] !== wasThere);
}

/** After the files. Only empty ones go. */
export async function putBackFolders(folders: readonly RewindFolder[]): Promise<void> {
  // What is inside a folder comes before it.
  const inOrder = folders.toSorted((one, other) => other.relativePath.length - one.relativePath.length);
  for (const place of inOrder) {
    const path = join(place.rootPath, place.relativePath);
    const isNow = await isThere(place);
    if (isNow === undefined || isNow === place.wasThere) continue;
    await (isNow ? rmdir(onDisk(path)) : mkdir(onDisk(path), { recursive: true })).catch(() => {});
  }
}
