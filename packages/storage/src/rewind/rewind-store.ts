/** What one session's rewinds need to be undone: contents named by their hash, and the records that name them. */
import { subtle } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { assertSafePathSegment } from "@riziro/shared/paths";
import { atomicWriteFile, errorCode } from "../files";
import { namesIn } from "../files/disk-names";
import type { SessionStorePaths } from "../root";
import { createRecordFolder } from "./record-folder";
import { checkedHash, isHash, RewindStoreError } from "./records";
import type { FileVersion, RewindOperationJournal, RewindRecoveryManifest } from "./records";

/**
 * A content put here outlasts a collection only if a live manifest, an uncommitted journal or
 * retainedRefs names its hash.
 */
export interface RewindStore {
  /** The session's folder; others keep files of their own in it. */
  rootDir: string;
  putVersion(input: { kind: "absent" } | { kind: "file"; content: Uint8Array; mode?: number }): Promise<FileVersion>;
  /** Undefined for an absent file. */
  readVersion(version: FileVersion): Promise<Buffer | undefined>;

  writeManifest(manifest: RewindRecoveryManifest): Promise<void>;
  readManifest(recoveryId: string): Promise<RewindRecoveryManifest | undefined>;
  listManifests(idPrefix?: string): Promise<RewindRecoveryManifest[]>;

  writeJournal(journal: RewindOperationJournal): Promise<void>;
  listJournals(): Promise<RewindOperationJournal[]>;
  removeJournal(operationId: string): Promise<void>;

  /** Only while nobody else writes: an object that no record names yet would go too. */
  collectGarbage(options: {
    /**
     * Compared with createdAt; a manifest made at exactly this time is still kept.
     */
    olderThan: number;
    /**
     * Hashes to keep besides those in the records. A malformed one throws before anything is
     * deleted.
     */
    retainedRefs?: readonly string[];
  }): Promise<{ deletedObjects: number; deletedManifests: number }>;
}

export function createRewindStore({ rewindDir }: Pick<SessionStorePaths, "rewindDir">, sessionId: string): RewindStore {
  const rootDir = join(rewindDir, assertSafePathSegment(sessionId, "sessionId"));
  const objectDir = join(rootDir, "objects");
  // Every path to an object passes this check, so only 64 lowercase hex digits can become a file
  // name.
  const objectPath = (hash: string) => join(objectDir, checkedHash(hash));
  const manifests = createRecordFolder<RewindRecoveryManifest>(
    join(rootDir, "manifests"),
    sessionId,
    "恢复记录 sessionId 不匹配",
  );
  const journals = createRecordFolder<RewindOperationJournal>(
    join(rootDir, "operations"),
    sessionId,
    "操作 journal sessionId 不匹配",
  );

  // The content is hashed again at every read, so a file changed on disk throws instead of being
  // returned.
  async function readObject(hash: string): Promise<Buffer> {
    const content = await readFile(objectPath(hash));
    if ((await hashOf(content)) !== hash) throw mismatch(`内容对象校验失败: ${hash}`);
    return content;
  }

  return {
    rootDir,

    async putVersion(input) {
      if (input.kind === "absent") return { kind: "absent" };
      const { content, mode } = input;
      const hash = await hashOf(content);
      // Equal contents share one object. An empty Buffer is truthy, so an empty file that is
      // already stored counts as known too.
      const known = await readFile(objectPath(hash)).catch(unlessMissing);
      if (!known) await atomicWriteFile(objectPath(hash), content);
      else if (!known.equals(content)) throw mismatch(`内容对象损坏: ${hash}`);
      return {
        kind: "file",
        contentRef: hash,
        sha256: hash,
        size: content.length,
        ...(mode !== undefined && { mode }),
      };
    },

    async readVersion(version) {
      if (version.kind === "absent") return undefined;
      const { contentRef, sha256, size } = version;
      // putVersion sets both to the same hash, so a version in which they differ is refused before
      // the disk is read.
      if (contentRef !== sha256) throw mismatch("内容引用与版本 hash 不一致");
      // Only a missing file turns into undefined here; the mismatch that readObject throws passes
      // through unchanged.
      const content = await readObject(sha256).catch(unlessMissing);
      if (!content) throw new RewindStoreError("OBJECT_MISSING", `内容对象缺失: ${sha256}`);
      // The hash vouches for the content but not for the size that the version claims.
      if (content.length !== size) throw mismatch(`内容对象校验失败: ${sha256}`);
      return content;
    },

    writeManifest: (manifest) => manifests.write(manifest.recoveryId, manifest),
    readManifest: manifests.read,
    listManifests: manifests.list,
    // The file is named after the id inside the record, so the two cannot drift apart.
    writeJournal: (journal) => journals.write(journal.operationId, journal),
    listJournals: () => journals.list(),
    removeJournal: journals.remove,

    async collectGarbage({ olderThan, retainedRefs = [] }) {
      // With olderThan 5, a ready manifest made at 1 is not live and one made at 9 is; an
      // unfinished one is live at any age.
      const isLive = ({ status, createdAt }: RewindRecoveryManifest) =>
        status === "applying" || status === "recovery-required" || createdAt >= olderThan;
      const all = await manifests.list();
      // Committed journals no longer hold their objects, but their files stay until removeJournal.
      const open = (await journals.list()).filter(({ status }) => status !== "committed");
      const named = [...all.filter(isLive), ...open].flatMap(({ refs }) => refs);
      // Refs are not checked when records are read, so they are checked here, before the first
      // deletion.
      const liveRefs = new Set([...named, ...retainedRefs].map(checkedHash));

      // Manifests go before objects. If the run stops in between, what remains is objects without
      // a name, which the next run collects, and not a manifest whose contents are gone.
      const old = all.filter((manifest) => !isLive(manifest));
      for (const { recoveryId } of old) await manifests.remove(recoveryId);
      // Files whose names are no hashes are left alone and not counted.
      const unnamed = (await namesIn(objectDir)).filter((name) => isHash(name) && !liveRefs.has(name));
      for (const hash of unnamed) await rm(objectPath(hash), { force: true });
      return { deletedObjects: unnamed.length, deletedManifests: old.length };
    },
  };
}

/** Off the event loop: contents may be large. */
const hashOf = async (content: Uint8Array) => Buffer.from(await subtle.digest("SHA-256", content)).toString("hex");

const mismatch = (message: string) => new RewindStoreError("OBJECT_HASH_MISMATCH", message);

/**
 * For catch: a missing file becomes undefined, while a refused or failed read is thrown on and not
 * mistaken for absence.
 */
function unlessMissing(error: unknown): undefined {
  if (errorCode(error) !== "ENOENT") throw error;
}
