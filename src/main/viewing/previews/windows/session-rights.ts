/** A preview's own window is there for what one session shows. Its page asks on that one's behalf, and for how it looks. */
import { isRecord } from "@riziro/shared";
import type { NoticeName, RequestName, SynchronousName } from "@riziro/shared/messages";

/** Where each of these says on whose behalf it asks: in a record that names the session, or by the session's id. */
const PLACE_OF_SESSION: { readonly [Name in RequestName]?: number } = {
  "file:resolve-path": 1,
  "file:describe-path": 1,
  "file:resolve-and-read": 1,
  "file:write-text": 2,
  "file:search-candidate": 0,
  "file:resolve-html-preview-path": 1,
  "shell:system-open-file": 2,
  "shell:get-default-app-for-file": 1,
  "file:save-copy": 1,
  "agent:show-attached-in-folder": 1,
  "agent:list-directory": 1,
  "git:get-diff-contents": 0,
  "chat:read-attachment": 1,
  "chat:save-image-as": 2,
  "preview:open-detached": 0,
};

const OF_ANY_WINDOW: ReadonlySet<string> = new Set<RequestName | NoticeName>([
  "attachment:fetch-picture",
  "core-target:list",
  "file:cancel-search",
  "preview:get-detached-data",
  "screenshot:capture",
  "settings:get",
  "settings:get-system-theme",
  "settings:renderer-ready",
  "shell:open-external",
  "shell:scan-editors",
  "skins:get-css",
  "skins:get-list",
  "window:close",
]);

/** What is typed into a file and not saved yet lies there. Only the file's path finds it: there is no list to ask for. */
const OF_EDITED_FILES: ReadonlySet<string> = new Set<RequestName | SynchronousName>([
  "drafts:read",
  "drafts:wants-earlier",
  "drafts:write",
  "drafts:write-sync",
]);

export function mayAskFor(sessionId: string, name: string, args: readonly unknown[]): boolean {
  if (OF_EDITED_FILES.has(name)) return args[0] === "edited-files";
  const place = PLACE_OF_SESSION[name as RequestName];
  if (place === undefined) return OF_ANY_WINDOW.has(name);
  const asking = args[place];
  if (!isRecord(asking)) return asking === sessionId;
  return asking.sessionId === sessionId && asking.workspaceSlug === undefined;
}
