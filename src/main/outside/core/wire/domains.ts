/** What a Core does with the person's data: search, memory, visualizations, worktrees, storage. */
import type { ServedName, VisualizationRef } from "@riziro/shared/messages";
import { savingOver } from "./memory-files";
import type { WireForms } from "./form";

/**
 * The Core takes these three as separate arguments in exactly this order. Whatever else the
 * reference holds stays behind.
 */
const idsOfVisualization = ({ sessionId, id, revision }: VisualizationRef) => [sessionId, id, revision];

/**
 * A number is how many leading arguments a page's request passes on: with 2, a third argument
 * would stay on this desktop, and with 0 nothing goes along. For `savingOver` the last number
 * counts the arguments that name the file instead. With 2 and the arguments `w, f, new, old`, `w`
 * and `f` name it, `new` is written and `old` is compared here without being sent. `satisfies`
 * checks the entries yet keeps their exact names, so that joining them with the other forms into
 * `WireForms<ServedName>` still shows the compiler a name that nobody answers.
 */
export const domainForms = {
  "agent:restore-active-streams": "here",
  "agent:create-handoff-session": 1,
  "agent:move-session-to-workspace": 1,
  "agent:migrate-chat-to-agent": 2,
  "agent:get-navigation-index": 1,
  "agent:search-messages": 1,
  "agent:search-session-references": 1,
  "agent:get-workspace-memory-summary": 1,
  "agent:read-workspace-profile": 1,
  "agent:write-workspace-profile": {
    answer: savingOver("getWorkspaceProfileContent", "saveWorkspaceProfileContent", 1),
  },
  "agent:list-workspace-auto-memory-files": 1,
  "agent:read-workspace-auto-memory-file": 2,
  "agent:write-workspace-auto-memory-file": {
    answer: savingOver("readWorkspaceAutoMemoryFile", "writeWorkspaceAutoMemoryFile", 2),
  },
  "agent:list-workspace-memory-archive-files": 1,
  "agent:read-workspace-memory-archive-file": 2,
  "agent:write-workspace-memory-archive-file": {
    answer: savingOver("readWorkspaceMemoryArchiveFile", "writeWorkspaceMemoryArchiveFile", 2),
  },
  "agent:search-memory-archive": 3,
  "agent:get-global-memory-summary": 0,
  "agent:list-global-memory-files": 0,
  "agent:read-global-memory-file": 1,
  "agent:write-global-memory-file": { answer: savingOver("readGlobalMemoryFile", "writeGlobalMemoryFile", 1) },
  "agent:delete-global-memory-file": 1,
  "agent:search-global-memory": 2,
  "visualization:list": 1,
  "visualization:read": { operation: (shown) => ["readVisualization", idsOfVisualization(shown)] },
  "visualization:view-state": { operation: (shown) => ["readVisualizationViewState", idsOfVisualization(shown)] },
  "visualization:save-view-state": {
    // `state` is taken out first and put behind the ids, so the Core gets `[sessionId, id,
    // revision, state]`.
    operation: ({ state, ...shown }) => ["saveVisualizationViewState", [...idsOfVisualization(shown), state]],
  },
  "visualization:export": "here",
  "storage:get-stats": 0,
  "storage:session-compaction-preview": 0,
  "storage:session-compaction-apply": 0,
  "core-domain:storage-gc-prepare": 0,
  "core-domain:storage-gc-preview": 0,
  "core-domain:storage-gc-purge": 2,
  "agent:get-worktree-repos": 1,
  "agent:add-worktree-repo": 2,
  "agent:remove-worktree-repo": 2,
  "storage:cleanup": "here",
  "storage:cleanup-temp": "here",
  "storage:session-resolve-blobs": "here",
  "migration:getShareExportPreview": "here",
  "migration:inspectImportFile": "here",
  "migration:exportV2": "here",
  "migration:cancelExport": "here",
  "migration:parseImportFile": "here",
  "migration:confirmImport": "here",
} satisfies Partial<WireForms<ServedName>>;
