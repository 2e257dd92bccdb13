/*
 * Connects the page's file messages to the code that answers them, in one call made with parts
 * that already exist. Nothing is kept here: the handlers work on the same reach, watchers and
 * workspace search, so what one of them changes or follows is known to the others. Renames, moves
 * and removals are reported to the watchers and to those who listen for the person's writes, while
 * a saved text is passed from here to those listeners alone.
 */
import type { PageMessages } from "@riziro/desktop";
import { registerAttachedPaths } from "./attached-paths";
import { registerOpening } from "./opening";
import { registerOperations } from "./operations";
import type { PathFinder } from "./path-finder";
import type { FilesPorts } from "./ports";
import type { Reach } from "./reach";
import { registerCandidateSearch } from "./search/file-candidates";
import type { WorkspaceFileSearch } from "./search/workspace-files";
import { registerTextFiles } from "./text-files";
import type { Watchers } from "./watching";
import type { WorkspaceConfigs } from "./workspace-config";

interface HandlerParts {
  reach: Reach;
  find: PathFinder;
  findMoved: PathFinder;
  configs: WorkspaceConfigs;
  watchers: Watchers;
  workspaceFiles: WorkspaceFileSearch;
  follow(access: unknown, ...folders: string[]): Promise<void>;
  tellPersonWrites(path: string): void;
}

export function registerFileHandlers(messages: PageMessages, ports: FilesPorts, parts: HandlerParts): void {
  const { reach, find, findMoved, configs, watchers, workspaceFiles, follow, tellPersonWrites } = parts;
  // The comma runs both calls, the watchers first. No second argument goes along, so listeners do
  // not take this for a command that may have written anywhere in the folder.
  const changed = (path: string) => (watchers.report(path), tellPersonWrites(path));
  registerAttachedPaths(messages, ports, { reach, configs, changed: watchers.attachedChanged });
  registerOperations(messages, ports, { reach, follow, changed });
  registerOpening(messages, ports, reach, find);
  registerTextFiles(messages, {
    reach,
    find,
    findMoved,
    follow,
    followFile: watchers.followFile,
    saved: tellPersonWrites,
  });
  registerCandidateSearch(messages, reach);
  messages.handle("agent:search-workspace-files", (_, ...request) => workspaceFiles.search(...request));
}
