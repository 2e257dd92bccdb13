import { push, request } from "./row";
import type { SDKMessage } from "./types/agent-message";
import type {
  BackupExportOptions,
  BackupExportResult,
  BackupImportOptions,
  BackupImportPreview,
  BackupImportResult,
  BackupMode,
  BackupProgress,
  PackedDrafts,
  ShareExportPreview,
} from "./types/backup";
import type {
  CoreStoragePreview,
  SessionCompactionStats,
  StorageCleanupOptions,
  StorageCleanupResult,
  StorageOverview,
} from "./types/storage";

/** What is stored: how much it is, cleaning up, backups and sharing. */
export const storageMessages = {
  "storage:get-stats": request<[], StorageOverview>().servedByCore("domain", "storageOverview").as("getStorageStats"),
  "storage:cleanup": request<[options: StorageCleanupOptions], StorageCleanupResult>()
    .servedByCore("maintenance")
    .as("cleanupStorage"),
  "storage:cleanup-temp": request<[], StorageCleanupResult>().servedByCore("maintenance").as("cleanupTempStorage"),
  "storage:session-compaction-preview": request<[], SessionCompactionStats>()
    .servedByCore("domain", "storageCompactionPreview")
    .as("previewSessionCompaction"),
  "storage:session-compaction-apply": request<[], SessionCompactionStats>()
    .servedByCore("domain", "storageCompactionApply")
    .as("applySessionCompaction"),
  "storage:session-resolve-blobs": request<[message: SDKMessage], SDKMessage>()
    .servedByCore("maintenance")
    .as("resolveSessionMessageBlobs"),

  "migration:getShareExportPreview": request<[], ShareExportPreview>()
    .servedByCore("maintenance")
    .as("migrationGetShareExportPreview"),
  "migration:inspectImportFile": request<[filePath: string], { encrypted: boolean }>()
    .servedByCore("maintenance")
    .as("migrationInspectImportFile"),
  "migration:exportV2": request<[options: BackupExportOptions], BackupExportResult>()
    .servedByCore("maintenance")
    .as("migrationExportV2"),
  "migration:cancelExport": request<[taskId: string], boolean>()
    .servedByCore("maintenance")
    .as("migrationCancelExport"),
  "migration:parseImportFile": request<[filePath: string, passphrase?: string], BackupImportPreview>()
    .servedByCore("maintenance")
    .as("migrationParseImportFile"),
  "migration:confirmImport": request<[options: BackupImportOptions], BackupImportResult>()
    .servedByCore("maintenance")
    .as("migrationConfirmImport"),
  /** Opens the folder in which imports keep what was here before. */
  "migration:show-replaced": request<[], void>().as("migrationShowReplaced"),
  "migration:openFileDialog": request<[], string | null>().as("migrationOpenFileDialog"),
  "migration:saveFileDialog": request<[mode: BackupMode], string | null>().as("migrationSaveFileDialog"),
  "migration:cancelImport": request<[tempDir: string], void>().as("migrationCancelImport"),
  "migration:progress": push<[progress: BackupProgress]>().as("onMigrationProgress"),
  /** The person has opened a package with the system. The page takes its path as soon as it can show it. */
  "migration:open-import-file": push<[]>().as("onMigrationOpenImportFile"),
  "migration:take-import-file": request<[], string | null>().as("migrationTakeImportFile"),
  /** Drafts lie with the pages, so one of them has to take those of a package. */
  "migration:drafts-arrived": push<[]>().as("onMigrationDraftsArrived"),
  "migration:get-drafts": request<[], PackedDrafts | null>().as("migrationGetDrafts"),
  "migration:forget-drafts": request<[], void>().as("migrationForgetDrafts"),

  "core-domain:storage-gc-prepare": request<[], { admissions: number; draftPins: number }>()
    .servedByCore("domain", "storageGcPrepareDeletedChats")
    .as("prepareCoreGc"),
  "core-domain:storage-gc-preview": request<[], CoreStoragePreview>()
    .servedByCore("domain", "storageGcPreview")
    .as("previewCoreGc"),
  "core-domain:storage-gc-purge": request<[revision: string, confirmation: string], StorageCleanupResult>()
    .servedByCore("domain", "storageGcPurge")
    .as("purgeCoreGc"),
};
