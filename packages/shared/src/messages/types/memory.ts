export interface MemorySummary {
  indexExists: boolean;
  fileCount: number;
  totalSize: number;
  updatedAt?: number;
}

export interface WorkspaceMemorySummary {
  autoMemory: MemorySummary & {
    directory: string;
    memoryArchivePath?: string;
  };
}

export interface MemorySearchHit {
  relativePath: string;
  content: string;
  /** The place of `content` in the file's text. */
  startIndex: number;
  endIndex: number;
}

/** A workspace's notes lie in two folders. */
export type WorkspaceMemoryKind = "auto-memory" | "memory-archive";

export interface MemoryArchiveHit extends MemorySearchHit {
  kind: WorkspaceMemoryKind;
  path: string;
  /** Lower is better. */
  score: number;
  matchedTokens: string[];
  mtimeMs?: number;
}

/** A note that a wiki link can name. */
export interface MemoryNote {
  name: string;
  /** The file's name without its ending. */
  stem: string;
  description?: string;
  relativePath: string;
  absolutePath: string;
  kind: WorkspaceMemoryKind;
}

export interface ResolvedMemoryNote extends MemoryNote {
  match: "name" | "filename" | "contains";
}

export type MemoryBacklink = Pick<MemoryNote, "relativePath" | "kind" | "name" | "absolutePath">;
