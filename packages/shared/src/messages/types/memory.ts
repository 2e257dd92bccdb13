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

export interface MemoryArchiveHit extends MemorySearchHit {
  /** Lower is better. */
  score: number;
  matchedTokens: string[];
  mtimeMs?: number;
}

/** A note that a wiki link can name. */
export interface MemoryNote {
  name: string;
  stem: string;
  description?: string;
  relativePath: string;
  absolutePath: string;
  kind: string;
}
