import { atom } from "jotai";

/** What a preview tab shows. A tab whose record is gone says so. */
export interface FilePreviewState {
  /** As it was asked for: absolute, or relative to a base directory. */
  readonly filePath: string;
  readonly dirPath?: string;
  /** Of the file's repository; in it changes are compared. */
  readonly gitRoot?: string;
  /** The file itself, not its changes. */
  readonly previewOnly: boolean;
  readonly readOnly: boolean;
  /** Where a relative path may be found. */
  readonly basePaths?: readonly string[];
  /** What changes are compared with; the repository's head when absent. */
  readonly baseRef?: string;
  /** Where the text that is meant stands, counted from 1: the view begins there. */
  readonly line?: number;
  /** Set when an agent opened the file and waits until the viewer shows this very revision ("sha256:…"). */
  readonly previewRequestId?: string;
  readonly previewRevision?: string;
  /** Of a chat's file, or of one on a Core as an agent has shown it. */
  readonly isCopy?: true;
}

/** The agent has had its answer, or has waited for what is gone. */
export function withoutRequest({ previewRequestId: _, previewRevision: __, ...preview }: FilePreviewState) {
  return preview;
}

/** By the id of the preview's tab. */
export const filePreviewStatesAtom = atom<ReadonlyMap<string, FilePreviewState>>(new Map());

/** Of what previews were asked for, the paths that turned out to be folders. */
export const previewedFoldersAtom = atom<ReadonlySet<string>>(new Set<string>());

/** The deck that an agent has opened last, anew each time. It is drawn also where nobody sees it: the agent looks at it. */
export const awaitedPreviewAtom = atom<{ readonly tabId: string } | null>(null);

/** What was opened last, by session: the way back to it once its tab has been closed. */
export const lastPreviewsAtom = atom<ReadonlyMap<string, FilePreviewState>>(new Map());

/**
 * The files that a preview in a window of its own has shown; the last one is there now. Null in every other window: a
 * file that is clicked opens in the window that shows it.
 */
export const detachedPreviewsAtom = atom<readonly FilePreviewState[] | null>(null);

/** Counted up by session, so that its previews read their files again. */
export const sessionFileRefreshCountersAtom = atom<ReadonlyMap<string, number>>(new Map());
