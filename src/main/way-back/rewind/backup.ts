/** Saves all that a rewind is going to change, and puts it back. */
import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { anySpelling, atomicWriteFile } from "@riziro/storage/files";
import type { RewindStore } from "@riziro/storage/rewind";
import { sideBySide } from "@riziro/storage/work";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RewindPlan, RewindPlanItem } from "@riziro/shared/messages";
import type { SessionPatch } from "../../workplace/sessions";
import {
  checkFile,
  currentRevision,
  filesInTheWay,
  inspectFile,
  revisionText,
  swapFile,
  type FilePlace,
} from "./file-port";
import { foldersBefore, putBackFolders } from "./folders";
import type { RewindPorts } from "./ports";
import { RewindError } from "./rewind-error";
import { RECOVERY_PREFIX, type Recovery, type RewindCaller, type RewindFileAction } from "./recovery-records";
import { jsonPiecesOf, type SessionView } from "./session-view";

const RUNTIME_FIELDS = ["sdkSessionId", "piSessionFile"] as const;

/** Each file waits for the disk, and few are in memory at a time. */
const FILES_AT_ONCE = 16;

/** Names every field, so that as a patch it also removes those that were absent. */
const fieldsOf = (record: SessionPatch, fields: readonly (keyof SessionPatch)[]): SessionPatch =>
  Object.fromEntries(fields.map((field) => [field, record[field]]));

/** The next turn begins a new session of the runtime, which is told what the log holds. */
const NO_RUNTIME_MEMORY = fieldsOf({}, RUNTIME_FIELDS);

const touched = (files: readonly RewindPlanItem[] = []) => files.filter(({ action }) => action !== "keep");
const filePlaceOf = ({ path, relativePath }: RewindPlanItem): FilePlace => ({
  rootPath: path.slice(0, -relativePath.length),
  relativePath,
});
function touchedPlaces(files: readonly RewindPlanItem[] = []): FilePlace[] {
  const namesakes = Map.groupBy(files, ({ path }) => anySpelling(path));
  return touched(files).map((item) => ({
    ...filePlaceOf(item),
    ...(namesakes.get(anySpelling(item.path))!.length > 1 && { hasNamesake: true }),
  }));
}

export async function canSaveFiles(files: readonly RewindPlanItem[] | undefined): Promise<boolean> {
  const checks = await Promise.allSettled(touchedPlaces(files).map(checkFile));
  return checks.every(({ status }) => status === "fulfilled");
}

export async function backUp(
  ports: RewindPorts,
  store: RewindStore,
  { record, messages }: SessionView,
  plan: RewindPlan,
  callerKey: RewindCaller,
): Promise<Recovery> {
  const { sessions, conversations } = ports;
  const save = (content: Buffer) => store.putVersion({ kind: "file", content });
  const places = touchedPlaces(plan.files);
  const fileActions = plan.capability.supportsUndo ? await saveFiles(store, places) : undefined;
  const messageVersion = plan.conversation && (await save(await buffer(jsonPiecesOf(messages))));
  const path = plan.conversation && (await conversations.transcriptFileOf(record.id));
  const transcript = path ? { path, version: await save(await readFile(path)) } : undefined;
  const versions = [messageVersion, transcript?.version, ...(fileActions ?? []).map(({ before }) => before)];
  return {
    recoveryId: RECOVERY_PREFIX + randomUUID(),
    sessionId: record.id,
    status: "ready",
    createdAt: Date.now(),
    refs: versions.flatMap((version) => (version?.kind === "file" ? [version.contentRef] : [])),
    metadata: {
      planId: plan.planId,
      plan,
      callerKey,
      workspaceId: record.workspaceId,
      cwd: sessions.foldersOf(record.id).cwd,
      fileActions,
      ...(fileActions && { folders: await foldersBefore(ports, plan, places) }),
      messageVersion,
      transcript,
      recordFields: fieldsOf(record, RUNTIME_FIELDS),
    },
  };
}

function saveFiles(store: RewindStore, places: readonly FilePlace[]): Promise<RewindFileAction[]> {
  return sideBySide(places, FILES_AT_ONCE, async (place) => {
    const file = await inspectFile(place);
    return { ...place, before: await store.putVersion(file ? { kind: "file", ...file } : { kind: "absent" }) };
  });
}

/**
 * Goes by the restore's own word: a look at the files would take what somebody has just saved for the rewind's work,
 * which an undo replaces. Undefined when the rewind has written a file that was not saved.
 */
export function withAfterRevisions({ metadata }: Recovery, done: readonly RewindPlanItem[] | undefined) {
  const keyOf = ({ rootPath, relativePath }: FilePlace) => rootPath + relativePath;
  const saved = new Map(metadata.fileActions?.map((action) => [keyOf(action), action]));
  const actions: RewindFileAction[] = [];
  for (const item of touched(done)) {
    const action = saved.get(keyOf(filePlaceOf(item)));
    // Somebody may have written to it after it was saved, and an undo would drop that.
    if (!action || revisionText(action.before) !== item.currentRevision) return undefined;
    actions.push({ ...action, afterRevision: item.afterRevision! });
  }
  return actions;
}

/** The rewind has brought it back, so an undo removes it. */
const isNew = ({ before }: RewindFileAction) => before.kind === "absent";

/** The files that an undo writes, and those that stay because somebody has changed them since. */
export async function compareFiles({ metadata }: Recovery) {
  const actions = metadata.fileActions ?? [];
  const revisions = await sideBySide(actions, FILES_AT_ONCE, (action) =>
    currentRevision(action).catch(() => "unreadable"),
  );
  const asLeft = actions.filter(({ afterRevision }, place) => revisions[place] === afterRevision);
  const going = new Set(asLeft.flatMap((action) => (isNew(action) ? join(action.rootPath, action.relativePath) : [])));
  const areFree = await sideBySide(asLeft, FILES_AT_ONCE, async (action) => {
    const inTheWay = isNew(action) ? [] : await filesInTheWay(action);
    return inTheWay.every((path) => going.has(path));
  });
  const pending = asLeft.filter((_, place) => areFree[place]);
  const changed = actions.filter(
    (action, place) => !pending.includes(action) && revisions[place] !== revisionText(action.before),
  );
  return { pending, changedFiles: changed.map(({ relativePath }) => relativePath) };
}

/** Looks at everything and writes nothing. What it returns does the writing. */
export async function preparePutBack(
  { sessions, repositories, notePersonsWork }: RewindPorts,
  store: RewindStore,
  recovery: Recovery,
  { isFilesOnly }: { isFilesOnly: boolean },
) {
  const { sessionId } = recovery;
  const { transcript, recordFields, abandoned = [], folders = [], plan, result } = recovery.metadata;
  const messageVersion = isFilesOnly ? undefined : recovery.metadata.messageVersion;
  const { pending, changedFiles } = await compareFiles(recovery);
  await sideBySide(pending, FILES_AT_ONCE, async ({ before }) => void (await store.readVersion(before)));
  const log = messageVersion && (await store.readVersion(messageVersion));
  const messages = log && (JSON.parse(log.toString()) as SDKMessage[]);
  const memory = transcript && (await store.readVersion(transcript.version));

  /** Answers which files somebody has changed since: they stay as they are. */
  return async function putBack(): Promise<string[]> {
    const { going = [], coming = [] } = Object.groupBy(pending, (action) => (isNew(action) ? "going" : "coming"));
    // A file may stand where a folder has to be, and the other way round.
    for (const actions of [going, coming]) {
      await sideBySide(actions, FILES_AT_ONCE, async ({ before, afterRevision, ...place }) => {
        const content = await store.readVersion(before);
        const mode = (before.kind === "file" ? before.mode : undefined) ?? 0o600;
        try {
          await swapFile(place, content && { content, mode }, afterRevision!);
          notePersonsWork(join(place.rootPath, place.relativePath));
        } catch (error) {
          // Somebody has only just changed it, and it stays like one that was changed before.
          if (!(error instanceof RewindError && error.code === "CAS_MISMATCH")) throw error;
          changedFiles.push(place.relativePath);
        }
      });
    }
    await putBackFolders(folders);
    for (const operation of abandoned) await repositories.resumeOperation(operation);
    // Where a file stays as it is, or the rewind has left one, this may be all that is left of what was in it.
    const isAllAsBefore = changedFiles.length === 0 && !result?.items?.some(({ action }) => action === "keep");
    if (isAllAsBefore) for (const stash of plan.stashes ?? []) await repositories.dropStash(stash);
    if (!messages) return changedFiles;
    const change = (patch: SessionPatch) => sessions.updateSession(sessionId, patch, { touchUpdatedAt: false });
    // In this order the runtime never remembers something else than the log holds, wherever this is cut off.
    change(NO_RUNTIME_MEMORY);
    if (memory) await atomicWriteFile(transcript.path, memory);
    await sessions.replaceMessages(sessionId, messages);
    change(fieldsOf(recordFields, RUNTIME_FIELDS));
    return changedFiles;
  };
}
