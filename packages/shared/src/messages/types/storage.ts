export interface StorageCategoryStats {
  label: string;
  key: string;
  bytes: number;
  count: number;
  /** Data that belongs to no session or workspace any more. */
  hasOrphans: boolean;
  orphanBytes: number;
  orphanCount: number;
  archivedBytes?: number;
  archivedCount?: number;
  archivedSessions?: number;
  /** Of projects in which no agent has worked for `UNUSED_HISTORY_DAYS`. */
  unusedBytes?: number;
  unusedCount?: number;
}

export interface StorageOverview {
  categories: StorageCategoryStats[];
  totalBytes: number;
  /** The conversations of archived sessions that still have one. */
  archived?: ArchivedRoom[];
  /** Why nobody can tell what is no longer needed. Until then no leftovers are found, and none removed. */
  blocked?: string;
}

export interface ArchivedRoom {
  archivedAt: number;
  bytes: number;
}

export interface StorageCleanupOptions {
  categories: string[];
  orphansOnly: boolean;
  includeArchivedSessions?: boolean;
  /** 0 is never. */
  archivedBeforeDays: number;
}

export interface StorageCleanupResult {
  freedBytes: number;
  deletedCount: number;
  errors: string[];
}

export interface SessionCompactionStats {
  scannedFiles: number;
  rewrittenFiles: number;
  rewrittenLines: number;
  charsBefore: number;
  charsAfter: number;
  blobRefs?: number;
  blobCount?: number;
  blobBytes?: number;
  skippedFiles: number;
  errors?: unknown[];
}

/** What a Core could delete for good. */
export interface CoreStoragePreview {
  complete: boolean;
  eligibleCount: number;
  eligibleBytes: number;
  revision: string;
  /** Why it is not complete. */
  blockers: string[];
}
