/*
 * Gathers the request names that may be directed to a Core and answers, by a plain set lookup,
 * whether a given name is among them. Two of the sources are tables, of which the keys alone count
 * here; the other three are the literal sets below, exported so that they can also be asked one by
 * one. Their lists are checked against `RequestName` at compile time, so a misspelt name fails the
 * type check.
 */
import type { RequestName } from "../messages/catalog";
import { CORE_DOMAIN_CHANNELS } from "./domain-channels";
import { CORE_RESOURCE_OPERATIONS } from "./resource-operations";

/** Requests for the full content of a session's messages. */
export const CORE_PAYLOAD_CHANNELS = new Set([
  "agent:get-sdk-messages",
  "agent:resolve-message-payload",
] as const satisfies RequestName[]);

/** Requests that name their Core although no table of operations has them: their handlers decide who answers. */
export const CORE_MAINTENANCE_CHANNELS = new Set([
  "storage:get-stats",
  "storage:cleanup",
  "storage:cleanup-temp",
  "storage:session-compaction-preview",
  "storage:session-compaction-apply",
  "storage:session-resolve-blobs",
  "user-profile:get-access-state",
  "user-profile:set-access-password",
  "user-profile:unlock",
  "core-domain:storage-gc-preview",
  "core-domain:storage-gc-prepare",
  "core-domain:storage-gc-purge",
  "migration:getExportPreview",
  "migration:getShareExportPreview",
  "migration:inspectImportFile",
  "migration:export",
  "migration:exportV2",
  "migration:cancelExport",
  "migration:parseImportFile",
  "migration:confirmImport",
] as const satisfies RequestName[]);

/** Every request of Chat mode. */
export const CORE_CHAT_CHANNELS = new Set([
  "chat:list-conversations",
  "chat:create-conversation",
  "chat:get-messages",
  "chat:get-recent-messages",
  "chat:update-title",
  "chat:auto-title",
  "chat:regenerate-title",
  "chat:delete-conversation",
  "chat:update-conversation-model",
  "chat:send-message",
  "chat:submit-request",
  "chat:request-status",
  "chat:stop-generation",
  "chat:delete-message",
  "chat:truncate-messages-from",
  "chat:get-branch",
  "chat:set-active-path",
  "chat:get-branch-tree",
  "chat:fork-branch-at",
  "chat:get-message-content",
  "chat:update-context-dividers",
  "chat:generate-title",
  "chat:save-attachment",
  "chat:read-attachment",
  "chat:copy-image",
  "chat:save-image-as",
  "chat:save-resource-file-as",
  "chat:delete-attachment",
  "chat:open-file-dialog",
  "chat:extract-attachment-text",
  "chat:parse-paper",
  "chat:parse-paper-by-path",
  "chat:estimate-paper-pages",
  "chat:toggle-pin",
  "chat:toggle-archive",
  "chat:search-messages",
  "chat:get-tutorial-content",
  "chat:create-welcome-conversation",
  "chat:get-frp-guide-content",
] as const satisfies RequestName[]);

/**
 * Put together once, when the module loads: a name added to one of the sources afterwards would
 * not be found here. A name that stands in several sources is simply held once. The element type
 * is widened to `string` because a set of literal names would not accept an arbitrary string in
 * `has`.
 */
const SCOPED_NAMES: ReadonlySet<string> = new Set([
  ...Object.keys(CORE_RESOURCE_OPERATIONS),
  ...Object.keys(CORE_DOMAIN_CHANNELS),
  ...CORE_PAYLOAD_CHANNELS,
  ...CORE_MAINTENANCE_CHANNELS,
  ...CORE_CHAT_CHANNELS,
]);

/** Whether a request may go to a Core, and so must say which Core the page meant. */
export function isCoreScopedName(name: string): boolean {
  // The match is exact and minds case: "chat:send-message" gives true, "chat:send" gives false,
  // and an unknown name gives false without an error.
  return SCOPED_NAMES.has(name);
}
