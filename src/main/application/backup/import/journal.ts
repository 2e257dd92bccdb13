/**
 * What an import is about to do stands beside its unpacked package, so that the next start can go on with it. Nothing in
 * the package itself says that an import has begun.
 */
import { readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { atomicWriteFile, flushFolder } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { BackupImportOptions, BackupManifest } from "@riziro/shared/messages";
import { readJson } from "./read-json";

/** How the folders of unpacked packages are called. */
export const UNPACKED = "riziro-import-";

export interface ImportJournal {
  manifest: BackupManifest;
  options: BackupImportOptions;
  /** By their slugs in the package, the workspaces that it creates. */
  created: [slug: string, { id: string; rootPath?: string; isAway?: boolean }][];
}

const pathOf = (folder: string) => `${folder}.json`;

export const writeJournal = (folder: string, journal: ImportJournal): Promise<void> =>
  atomicWriteFile(pathOf(folder), JSON.stringify(journal));

/** What is left without its journal was never agreed to, or is done. */
export async function removeImport(folder: string): Promise<void> {
  await rm(pathOf(folder), { force: true });
  // Or after a power cut it would begin once more, over what the person has changed since.
  await flushFolder(dirname(folder));
  await rm(folder, { recursive: true, force: true });
}

/** The imports that were cut off. */
export async function unfinishedImports(importsDir: string): Promise<[folder: string, ImportJournal][]> {
  const unfinished: [string, ImportJournal][] = [];
  for (const name of await namesIn(importsDir)) {
    const folder = join(importsDir, name);
    const journal = name.startsWith(UNPACKED) && !name.endsWith(".json") && (await readJson(pathOf(folder)));
    if (isRecord(journal)) unfinished.push([folder, journal as unknown as ImportJournal]);
  }
  return unfinished;
}

/** What the last run has left of packages that nobody decided about. */
export async function removeUndecidedImports(importsDir: string): Promise<void> {
  const unfinished = await unfinishedImports(importsDir);
  const kept = new Set(unfinished.flatMap(([folder]) => [folder, pathOf(folder)]));
  for (const name of await namesIn(importsDir)) {
    const path = join(importsDir, name);
    if (!kept.has(path)) await rm(path, { recursive: true, force: true });
  }
}

const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);
