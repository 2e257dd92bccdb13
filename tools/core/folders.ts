/** What a Core tells of the folders of its machine, for a person who looks for the place of a project. */
import { existsSync } from "node:fs";
import { mkdir, readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import path from "node:path";
import type {
  CoreDirectoryEntry,
  CoreDirectoryState,
  CoreFileSystemOverview,
  CoreProjectPlan,
} from "@riziro/shared/messages";

async function probe(place: string): Promise<CoreDirectoryState> {
  // A place that cannot be looked at, for instance because it is missing, counts as no directory
  // instead of throwing.
  const isDirectory = (await stat(place).catch(() => undefined))?.isDirectory() ?? false;
  // `readdir` would throw on a file, so it is asked of directories alone. A file is thus told as
  // existing, no directory and not empty.
  const empty = isDirectory && (await readdir(place)).length === 0;
  return { exists: existsSync(place), isDirectory, empty };
}

const operations = {
  "agent:core-fs-overview": async (): Promise<CoreFileSystemOverview> => ({
    platform: process.platform,
    homePath: homedir(),
    roots: [path.parse(homedir()).root],
  }),
  "agent:core-fs-list": async (folder: string, includeFiles: boolean): Promise<CoreDirectoryEntry[]> =>
    (await readdir(folder, { withFileTypes: true }))
      .filter((entry) => !entry.name.startsWith(".") && (includeFiles || entry.isDirectory()))
      .map((entry) => ({ name: entry.name, path: path.join(folder, entry.name), isDirectory: entry.isDirectory() })),
  "agent:core-fs-probe": probe,
  // Looks without making anything: `/home/a` and `b` give the target `/home/a/b`. Both places are
  // probed because the plain `mkdir` of `agent:core-fs-create-dir` fails on a missing base as well
  // as on a target that exists.
  async "agent:core-fs-plan"({ basePath, projectName }: { basePath: string; projectName: string }) {
    const targetPath = path.join(basePath, projectName);
    const [base, target] = [await probe(basePath), await probe(targetPath)];
    const { exists: baseExists, isDirectory: baseIsDirectory } = base;
    return { targetPath, target, baseExists, baseIsDirectory } satisfies CoreProjectPlan;
  },
  "agent:core-fs-create-dir": async ({ path: place }: { path: string }) => void (await mkdir(place)),
};

/**
 * The names come in as text. The type admits `undefined`, so a caller has to check that there is
 * such an operation before calling it.
 */
export const folderOperations = operations as unknown as Readonly<
  Record<string, ((...args: unknown[]) => Promise<unknown>) | undefined>
>;
