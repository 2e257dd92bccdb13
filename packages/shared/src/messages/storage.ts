import { push, request } from "./row";
import type { SDKMessage } from "./types/agent-message";
import type {
  BackupExportOptions,
  BackupExportPreview,
  BackupExportResult,
  BackupImportOptions,
  BackupImportPreview,
  BackupImportResult,
  BackupMode,
  BackupProgress,
  ShareExportPreview,
} from "./types/backup";
import type {
  CoreStoragePreview,
  SessionCompactionStats,
  StorageCategoryStats,
  StorageCleanupOptions,
  StorageCleanupResult,
} from "./types/storage";

/** What is stored: how much it is, cleaning up, backups and sharing. */
export const storageMessages = {
  "storage:get-stats": request<[], { categories: StorageCategoryStats[]; totalBytes: number }>().scoped(
    "getStorageStats",
  ),
  "storage:cleanup": request<[options: StorageCleanupOptions], StorageCleanupResult>().scoped("cleanupStorage"),
  "storage:cleanup-temp": request<[], StorageCleanupResult>().scoped("cleanupTempStorage"),
  "storage:session-compaction-preview": request<[], SessionCompactionStats>().scoped("previewSessionCompaction"),
  "storage:session-compaction-apply": request<[], SessionCompactionStats>().scoped("applySessionCompaction"),
  "storage:session-resolve-blobs": request<[message: SDKMessage], SDKMessage>().scoped("resolveSessionMessageBlobs"),

  "migration:getExportPreview": request<[workspaceId?: string], BackupExportPreview>().scoped(
    "migrationGetExportPreview",
  ),
  "migration:getShareExportPreview": request<[], ShareExportPreview>().scoped("migrationGetShareExportPreview"),
  "migration:inspectImportFile": request<[filePath: string], { encrypted: boolean }>().scoped(
    "migrationInspectImportFile",
  ),
  "migration:export": request<[options: BackupExportOptions], BackupExportResult>().scoped("migrationExport"),
  "migration:exportV2": request<[options: BackupExportOptions], BackupExportResult>().scoped("migrationExportV2"),
  "migration:cancelExport": request<[taskId: string], boolean>().scoped("migrationCancelExport"),
  "migration:parseImportFile": request<[filePath: string, passphrase?: string], BackupImportPreview>().scoped(
    "migrationParseImportFile",
  ),
  "migration:confirmImport": request<[options: BackupImportOptions], BackupImportResult>().scoped(
    "migrationConfirmImport",
  ),
  "migration:openFileDialog": request<[], string | null>().as("migrationOpenFileDialog"),
  "migration:saveFileDialog": request<[mode: BackupMode], string | null>().as("migrationSaveFileDialog"),
  "migration:cancelImport": request<[tempDir: string], void>().as("migrationCancelImport"),
  "migration:progress": push<[progress: BackupProgress]>().as("onMigrationProgress"),
  "migration:open-import-file": push<[payload: unknown]>().as("onMigrationOpenImportFile"),

  "core-domain:workspace-vcs-status": request<unknown[]>(),
  "core-domain:workspace-vcs-diff": request<unknown[]>(),
  "core-domain:storage-gc-prepare": request<[], { admissions: unknown; draftPins: unknown }>().scoped("prepareCoreGc"),
  "core-domain:storage-gc-preview": request<[], CoreStoragePreview>().scoped("previewCoreGc"),
  "core-domain:storage-gc-quarantine": request<unknown[]>(),
  "core-domain:storage-gc-purge": request<[revision: string, confirmation: string], StorageCleanupResult>().scoped(
    "purgeCoreGc",
  ),
};
