import { push, request } from "./row";

export const storageMessages = {
  "storage:get-stats": request().scoped("getStorageStats"),
  "storage:cleanup": request<[options?: unknown]>().scoped("cleanupStorage"),
  "storage:cleanup-temp": request().scoped("cleanupTempStorage"),
  "storage:session-compaction-preview": request().scoped("previewSessionCompaction"),
  "storage:session-compaction-apply": request().scoped("applySessionCompaction"),
  "storage:session-resolve-blobs": request<[message: unknown]>().scoped("resolveSessionMessageBlobs"),

  "migration:getExportPreview": request<[workspaceId?: string]>().scoped("migrationGetExportPreview"),
  "migration:getShareExportPreview": request().scoped("migrationGetShareExportPreview"),
  "migration:inspectImportFile": request<[filePath: string]>().scoped("migrationInspectImportFile"),
  "migration:export": request<[options?: unknown]>().scoped("migrationExport"),
  "migration:exportV2": request<[options?: unknown]>().scoped("migrationExportV2"),
  "migration:cancelExport": request<[taskId: string]>().scoped("migrationCancelExport"),
  "migration:parseImportFile": request<[filePath: string, passphrase?: string]>().scoped("migrationParseImportFile"),
  "migration:confirmImport": request<[options?: unknown]>().scoped("migrationConfirmImport"),
  "migration:openFileDialog": request().as("migrationOpenFileDialog"),
  "migration:saveFileDialog": request<[mode: unknown]>().as("migrationSaveFileDialog"),
  "migration:cancelImport": request<[tempDir: string]>().as("migrationCancelImport"),
  "migration:progress": push<[payload: unknown]>().as("onMigrationProgress"),
  "migration:open-import-file": push<[payload: unknown]>().as("onMigrationOpenImportFile"),

  "core-domain:workspace-vcs-status": request<unknown[]>(),
  "core-domain:workspace-vcs-diff": request<unknown[]>(),
  "core-domain:storage-gc-prepare": request().scoped("prepareCoreGc"),
  "core-domain:storage-gc-preview": request().scoped("previewCoreGc"),
  "core-domain:storage-gc-quarantine": request<unknown[]>(),
  "core-domain:storage-gc-purge": request<[revision: unknown, confirmation: unknown]>().scoped("purgeCoreGc"),
};
