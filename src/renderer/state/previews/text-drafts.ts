/**
 * What people have changed in previewed files and not saved. It outlasts tab, window and program, and is there when the
 * file is opened again.
 */
import { parseCoreSessionId } from "@riziro/shared/core-target";
import { useSyncExternalStore } from "react";
import { afterMove, legibleName, pathBelow, withSystemSlashes, type PathMove } from "../../lib/paths";
import { toast } from "../../lib/toast";
import { openKeptDrafts } from "../drafts/kept-drafts";

export interface TextDraft {
  /** The file as it was when somebody began to change it. */
  readonly basedOn: string;
  readonly text: string;
  /** The person knows that it waits. */
  readonly isTold?: true;
}

/** A long text is not written with every letter, and a very long one less often. */
const gatheringMs = (draft: TextDraft | undefined) => 300 + (draft ? draft.text.length / 5_000 : 0);

/** A file as the host finds it: which machine it lies on is said by the session for which it is asked. */
export interface DraftedFile {
  readonly filePath: string;
  readonly sessionId?: string | undefined;
}

const kept = openKeptDrafts<TextDraft>("edited-files", "未保存的文件修改");
const drafts = new Map<string, TextDraft>();
const followers = new Set<() => void>();
const waiting = new Map<string, number>();

/** The same path on another machine is another file. */
function keyOf({ filePath, sessionId = "" }: DraftedFile): string {
  const core = parseCoreSessionId(sessionId);
  const path = withSystemSlashes(filePath);
  return core ? `core:${encodeURIComponent(core.coreId)}:${path}` : path;
}

function write(key: string, draft = drafts.get(key)): void {
  clearTimeout(waiting.get(key));
  waiting.delete(key);
  kept.write([[key, draft ?? null]]);
}
window.addEventListener("riziro:closing", () => {
  for (const key of waiting.keys()) write(key);
});

/**
 * All windows have the same text of a file, and it is gone everywhere when one saves it or gives it up. What was typed here
 * since is newer, and reaches the others next. Returns the end of it.
 */
export const followDrafts = (): (() => void) =>
  kept.follow((changes) => {
    for (const [key, draft] of changes) if (!waiting.has(key)) put(key, draft ?? undefined);
  });

/** A file can be open in several sessions: all follow the one draft. Returns the end of it. */
export function followDraftsHere(changed: () => void): () => void {
  followers.add(changed);
  return () => void followers.delete(changed);
}

function put(key: string, draft: TextDraft | undefined): void {
  if (draft) drafts.set(key, draft);
  else drafts.delete(key);
  for (const changed of followers) changed();
}

export const draftOf = (file: DraftedFile): TextDraft | undefined => drafts.get(keyOf(file));

/** Whether the file, or one in that folder, has changes that are in no file yet. */
export function useHasDraft(place: DraftedFile, isDirectory = false): boolean {
  const key = keyOf(place);
  return useSyncExternalStore(followDraftsHere, () =>
    isDirectory ? [...drafts.keys()].some((each) => pathBelow(key, each) !== undefined) : drafts.has(key),
  );
}

/** Of an earlier window or start. */
export async function findDraft(file: DraftedFile): Promise<TextDraft | undefined> {
  const key = keyOf(file);
  const stored = await kept.read(key);
  if (stored && !drafts.has(key) && !waiting.has(key)) put(key, stored);
  return drafts.get(key);
}

/** The file has this text by now. Whoever has saved it tells the host, and may have gone on writing. */
export const dropDraftHere = (file: DraftedFile): void => put(keyOf(file), undefined);

export const keepDraft = (file: DraftedFile, draft: TextDraft | undefined): void => keep(keyOf(file), draft);

function keep(key: string, draft: TextDraft | undefined): void {
  put(key, draft);
  // Not later with each letter: somebody may type for minutes without a pause.
  if (waiting.has(key)) return;
  waiting.set(
    key,
    window.setTimeout(() => write(key), gatheringMs(draft)),
  );
}

/** A file that was renamed or moved keeps what waits for it. Where other text waits at its new place, both stay. */
export async function moveDrafts({ from, to }: PathMove, sessionId: string): Promise<void> {
  const move = { from: keyOf({ filePath: from, sessionId }), to: keyOf({ filePath: to, sessionId }) };
  const stored = [...(await kept.readAll())].filter(([key]) => !waiting.has(key));
  const all = new Map([...stored, ...drafts]);
  for (const [key, draft] of all) {
    const next = afterMove(move, key);
    if (all.has(next)) continue;
    if (drafts.has(key)) {
      put(key, undefined);
      put(next, draft);
    }
    write(next, draft);
    write(key);
  }
}

/** For files whose previews have been closed: nothing is lost, and nothing is in the file either. */
export const tellOfDrafts = (files: readonly DraftedFile[]): void => tellOf(files.map(keyOf));

function tellOf(keys: readonly string[]): void {
  const told = keys.filter((key) => drafts.has(key));
  if (told.length === 0) return;
  toast.info(`“${told.map(legibleName).join("”、“")}”的修改还没保存`, {
    description: "已经留着，再打开这个文件就能接着改。",
  });
  for (const key of told) {
    put(key, { ...drafts.get(key)!, isTold: true });
    // At once: somebody may go on in another window.
    write(key);
  }
}

/** Previews do not come back with a new start, so nothing else would remind of them. `owner` is who serves the window. */
export async function tellOfEarlierDrafts(owner: string): Promise<void> {
  const stored = [...(await kept.readAll())].filter(([key]) => !drafts.has(key) && !waiting.has(key));
  // Where files are listed, these have a mark.
  for (const [key, draft] of stored) put(key, draft);
  tellOf(stored.flatMap(([key, draft]) => (!draft.isTold && ownerOf(key) === owner ? [key] : [])));
}

function ownerOf(key: string): string {
  const core = parseCoreSessionId(key);
  return core ? `core:${core.coreId}` : "local";
}
