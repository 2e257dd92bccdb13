/** What the last capture knew of each file, so that unchanged ones are not read again. Losing it only costs time. */
import { readFileSync, rmSync } from "node:fs";
import { isRecord } from "@riziro/shared";
import { atomicWriteFileSync, errorCode } from "../files";
import { isObjectId } from "./object-store";
import type { FileVersion, StoredVersion } from "./records";

/**
 * An entry holds either the blob's id or the reason why its content was skipped, and which of the
 * two keys is present tells the readers below which case they have.
 */
export type ShadowManifestEntry = {
  size: number;
  mtimeMs: number;
  ctimeMs: number;
  ino: number;
  mode: number;
} & ({ sha: string } | { skipped: string });

export interface ManifestRoot {
  rootPath: string;
  /** The tree that holds exactly these files. */
  treeSha: string;
  files: Map<string, ShadowManifestEntry>;
}

/**
 * A missing file gives an empty map without a warning. Any other failure to read or parse, or a
 * wrong overall shape, also deletes the file, while a malformed root is merely left out and the
 * other roots stay.
 */
export function readManifest(path: string): Map<string, ManifestRoot> {
  let stored: unknown;
  try {
    stored = JSON.parse(readFileSync(path, "utf8"));
  } catch (error) {
    if (errorCode(error) === "ENOENT") return new Map();
    return discard(path, `增量清单不可解析，已作废 (${path}): ${(error as Error).message}`);
  }
  if (!isRecord(stored) || stored["schemaVersion"] !== 1 || !isRecord(stored["roots"])) {
    return discard(path, `增量清单形状非法，已作废: ${path}`);
  }
  const roots = new Map<string, ManifestRoot>();
  for (const [rootId, root] of Object.entries(stored["roots"])) {
    // The empty object leaves all three undefined, so the check below passes over a root that is
    // no record.
    const { rootPath, treeSha, files } = isRecord(root) ? root : {};
    if (typeof rootPath !== "string" || !isObjectId(treeSha) || !isRecord(files)) continue;
    const entries = Object.entries(files);
    // With an entry less, the files would no longer be those of the tree.
    if (entries.every(isNamedEntry)) roots.set(rootId, { rootPath, treeSha, files: new Map(entries) });
  }
  return roots;
}

export function writeManifest(path: string, given: Iterable<readonly [string, ManifestRoot]>): void {
  // Maps become plain objects here, because JSON.stringify would write a Map as {}.
  const roots = [...given].map(([rootId, { rootPath, treeSha, files }]) => [
    rootId,
    { rootPath, treeSha, files: Object.fromEntries(files) },
  ]);
  atomicWriteFileSync(path, JSON.stringify({ schemaVersion: 1, roots: Object.fromEntries(roots) as unknown }));
}

function discard(path: string, why: string): Map<string, ManifestRoot> {
  console.warn(`[Shadow Git] ${why}`);
  rmSync(path, { force: true });
  return new Map();
}

/**
 * Number.isFinite does not convert, so "12" or null in a number's place fails the entry, and with
 * it its whole root.
 */
function isNamedEntry(named: [string, unknown]): named is [string, ShadowManifestEntry] {
  const [, entry] = named;
  return (
    isRecord(entry) &&
    ["size", "mtimeMs", "ctimeMs", "ino", "mode"].every((field) => Number.isFinite(entry[field])) &&
    (isObjectId(entry["sha"]) || typeof entry["skipped"] === "string")
  );
}

/**
 * Null stands both for no entry and for a skipped one; versionOf keeps these two apart.
 */
export const storedOf = (entry: ShadowManifestEntry | undefined): StoredVersion | null =>
  entry && "sha" in entry ? { sha: entry.sha, mode: entry.mode } : null;

export const versionOf = (entry: ShadowManifestEntry | undefined): FileVersion =>
  entry && "skipped" in entry ? { skipped: entry.skipped } : storedOf(entry);

/**
 * Two absent entries are equal, one absent is not. With equal ids, modes 0o644 and 0o755 still
 * differ, while a new mtimeMs alone does not count. Skipped entries have no id, so size and
 * mtimeMs decide; a held and a skipped one never match.
 */
export function isSameContent(one: ShadowManifestEntry | undefined, other: ShadowManifestEntry | undefined): boolean {
  if (!one || !other) return one === other;
  if ("sha" in one && "sha" in other) return one.sha === other.sha && one.mode === other.mode;
  return "skipped" in one && "skipped" in other && one.size === other.size && one.mtimeMs === other.mtimeMs;
}
