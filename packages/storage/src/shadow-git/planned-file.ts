/** What taking turns back makes of one file. */
import type { Stats } from "node:fs";
import type { ExplainedOutcome as Outcome, ShadowRestoreEntry, StoredVersion, TurnFileChange } from "./records";

/** By their absolute paths. */
export type ChangedFiles = Map<string, { rootPath: string | undefined; changes: TurnFileChange[] }>;

export interface PlannedFile {
  entry: ShadowRestoreEntry;
  /** For a file that is to be written or removed. */
  work?: {
    rootPath: string;
    /** The file that the plan was made for. */
    found: Stats | undefined;
    foundSha: string | undefined;
    wanted: StoredVersion | null;
    /** The file goes back only a part of the way. */
    isPartial: boolean;
    obstacle: Obstacle | undefined;
    /** The folder that came with the file, inside its root. */
    newFolder: string | undefined;
  };
}

/** What has to be removed before a file can come back. */
export interface Obstacle {
  files: string[];
  /** Why it cannot while they stay. */
  otherwise: Outcome;
}

export const LAST_COPY = "里面有原来的内容，别处已经没有了";

export const skip = (reason: (Outcome & { action: "skip" })["reason"], detail?: string): Outcome => ({
  action: "skip",
  reason,
  ...(detail && { detail }),
});
export const keep = (reason: (Outcome & { action: "keep-current" })["reason"], detail?: string): Outcome => ({
  action: "keep-current",
  reason,
  ...(detail && { detail }),
});

export const allStepsOf = ({ steps = [], stepsWithDoubtful = [] }: TurnFileChange) => [...steps, ...stepsWithDoubtful];
