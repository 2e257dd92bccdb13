/*
 * Tries the rewind store on real files in temporary folders. The cases damage objects by hand,
 * offer records that must be refused, and collect garbage among records of different age and
 * status. Every store is opened for the session "s" in a new folder, so no case sees the files of
 * another.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createRewindStore, type RewindRecoveryManifest } from ".";

function open() {
  const rewindDir = mkdtempSync(join(tmpdir(), "riziro-rewind-"));
  onTestFinished(() => rmSync(rewindDir, { recursive: true }));
  const store = createRewindStore({ rewindDir }, "s");
  async function put(text: string) {
    const version = await store.putVersion({ kind: "file", content: Buffer.from(text) });
    // Also narrows the type, so that the tests can use the hash without asking again.
    if (version.kind === "absent") throw new Error("nothing was stored");
    return version;
  }
  return { store, put };
}

const manifest = (recoveryId: string, fields: Partial<RewindRecoveryManifest> = {}): RewindRecoveryManifest => ({
  recoveryId,
  sessionId: "s",
  status: "ready",
  createdAt: 1,
  refs: [],
  metadata: {},
  ...fields,
});

test("a damaged or missing object is reported, and never written over", async () => {
  const { store, put } = open();
  const version = await put("内容");
  const path = join(store.rootDir, "objects", version.sha256);
  expect(String(await store.readVersion(version))).toBe("内容");
  // The text takes six bytes in UTF-8, so a size of 7 is refused although the content matches its
  // hash.
  await expect(store.readVersion({ ...version, size: 7 })).rejects.toThrow("内容对象校验失败");
  // This text has six bytes as well, so the size alone could not give the damage away.
  writeFileSync(path, "别的");
  await expect(put("内容")).rejects.toThrow("内容对象损坏");
  await expect(store.readVersion(version)).rejects.toThrow("内容对象校验失败");
  rmSync(path);
  await expect(store.readVersion(version)).rejects.toMatchObject({ code: "OBJECT_MISSING" });
});

// The long id is one character over the limit of 160, and the hash has the right length but
// capital letters.
test.for([
  ["INVALID_ID", manifest("../x")],
  ["INVALID_ID", manifest("x".repeat(161))],
  ["INVALID_HASH", manifest("x", { refs: ["A".repeat(64)] })],
  ["SESSION_MISMATCH", manifest("x", { sessionId: "other" })],
] as const)("a record is refused with %s", async ([code, refused]) => {
  await expect(open().store.writeManifest(refused)).rejects.toMatchObject({ code });
});

test("garbage is what is old, finished and named by nobody", async () => {
  const { store, put } = open();
  const refsOf = async (text: string) => [(await put(text)).contentRef];
  await store.writeManifest(manifest("old", { refs: await refsOf("old") }));
  await store.writeManifest(manifest("new", { refs: await refsOf("new"), createdAt: 9 }));
  await store.writeManifest(manifest("open", { refs: await refsOf("open"), status: "recovery-required" }));
  const journal = { operationId: "j", sessionId: "s", phase: "applying", createdAt: 1, updatedAt: 1 };
  await store.writeJournal({ ...journal, status: "started", refs: await refsOf("journal") });
  // A torn manifest is set aside during the listing; it neither stops the collection nor counts
  // among the deleted manifests.
  writeFileSync(join(store.rootDir, "manifests", "torn.json"), "{");

  // This object is stored before the collection starts, and no record names it; only retainedRefs
  // keeps it.
  const collected = await store.collectGarbage({ olderThan: 5, retainedRefs: await refsOf("retained") });
  // Five objects were stored. Only "old" is ready, made at 1 and thus before 5, so its manifest
  // and its object go and four objects remain.
  expect(collected).toEqual({ deletedObjects: 1, deletedManifests: 1 });
  expect((await store.listManifests()).map(({ recoveryId }) => recoveryId)).toEqual(["new", "open"]);
  expect(readdirSync(join(store.rootDir, "objects"))).toHaveLength(4);
});
