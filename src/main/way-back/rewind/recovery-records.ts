/** What is written down before a rewind touches anything, so that it can be undone and is found after a crash. */
import type { FileVersion, RewindRecoveryManifest, RewindStore } from "@riziro/storage/rewind";
import type { RewindPlan, RewindResult, RewindUndoResult } from "@riziro/shared/messages";
import { isRecord } from "@riziro/shared";
import type { AbandonedOperation } from "../../workplace/git";
import type { SessionPatch } from "../../workplace/sessions";
import type { FilePlace } from "./file-port";
import type { RewindFolder } from "./folders";

/** All windows are one caller: a session moves between them, and none outlives the program. */
export type RewindCaller = "window" | "debug";

export interface RewindFileAction extends FilePlace {
  before: FileVersion;
  /** As the rewind left it. */
  afterRevision?: string;
}

interface RecoveryMetadata {
  planId: string;
  plan: RewindPlan;
  callerKey: RewindCaller;
  workspaceId?: string | null | undefined;
  /** Where the session worked. A project may be relocated to a copy. */
  cwd: string;
  /** Absent when one of the files could not be saved. */
  fileActions?: RewindFileAction[] | undefined;
  /** Those that it makes or removes; in older records absent. */
  folders?: RewindFolder[];
  /** What it has called off in git. */
  abandoned?: AbandonedOperation[];
  /** The fields of the session's record that the rewind changes, as they were. */
  recordFields: SessionPatch;
  messageVersion?: FileVersion | undefined;
  /** The file in which the runtime keeps its own memory of the session. */
  transcript?: { path: string; version: FileVersion } | undefined;

  /** The digest of the log as the rewind left it. Absent when the program ended in between. */
  appliedRevision?: string | undefined;
  /** How the log ended when this was written. It tells without much reading whether the session has gone on. */
  logEnd?: string;
  result?: RewindResult;
  undoBegun?: boolean;
  undone?: RewindUndoResult;
}

export type Recovery = RewindRecoveryManifest<RecoveryMetadata>;

export const RECOVERY_PREFIX = "rewind-";

export async function readRecovery(store: RewindStore, recoveryId: string): Promise<Recovery | undefined> {
  const stored = recoveryId.startsWith(RECOVERY_PREFIX) ? await store.readManifest(recoveryId) : undefined;
  return stored && recoveryFrom(stored)[0];
}

/** Earlier versions noted less. What cannot be understood must not hide the others. */
function recoveryFrom(stored: RewindRecoveryManifest): Recovery[] {
  const { metadata } = stored as Recovery;
  if (!isRecord(metadata) || !isRecord(metadata.plan)) return [];
  const plan = { ...metadata.plan, prompts: metadata.plan.prompts ?? [] };
  return [{ ...stored, metadata: { ...metadata, plan } }];
}

/** The newest first. One that is only "ready" has changed nothing. */
export async function listRecoveries(store: RewindStore): Promise<Recovery[]> {
  const all = (await store.listManifests(RECOVERY_PREFIX)).flatMap(recoveryFrom);
  return all.filter(({ status }) => status !== "ready").sort((a, b) => b.createdAt - a.createdAt);
}

/**
 * A journal lies beside the record for exactly as long as the work goes on, so the next start need read no record to
 * learn that none was cut off.
 */
export async function writeRecovery(
  store: RewindStore,
  before: Recovery,
  status: Recovery["status"],
  news: Partial<RecoveryMetadata> = {},
): Promise<Recovery> {
  const recovery = { ...before, status, metadata: { ...before.metadata, ...news } };
  const { recoveryId: operationId, sessionId, createdAt, refs } = recovery;
  if (status === "applying") {
    const phase = recovery.metadata.undoBegun ? "undoing" : status;
    await store.writeJournal({
      operationId,
      sessionId,
      status: "started",
      phase,
      createdAt,
      updatedAt: Date.now(),
      refs,
    });
  }
  await store.writeManifest(recovery);
  if (status !== "applying") await store.removeJournal(operationId);
  return recovery;
}
