/*
 * Connects the messages of a page about files with the parts that answer them. Most groups of
 * messages register themselves and get the same `reach` from here, so one set of rules decides
 * what a page may touch. The remaining ones are answered here: the workspace search is passed on,
 * and two messages read a whole folder through `readFolderUpload`. One of these takes its folder
 * from a dialog, the other from a path that the page names.
 */
import type { PageMessages } from "@riziro/desktop";
import { realPathOf } from "@riziro/session-store/files";
import { registerAttachedPaths } from "./attached-paths";
import { readFolderUpload } from "./folder-upload";
import { registerOpening } from "./opening";
import { registerOperations } from "./operations";
import type { PathFinder } from "./path-finder";
import type { FilesPorts } from "./ports";
import { refuse, type Reach } from "./reach";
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
}

export function registerFileHandlers(messages: PageMessages, ports: FilesPorts, parts: HandlerParts): void {
  const { reach, find, findMoved, configs, watchers, workspaceFiles, follow } = parts;
  registerAttachedPaths(messages, ports, { reach, configs, changed: watchers.attachedChanged });
  registerOperations(messages, ports, { reach, follow, changed: watchers.report });
  registerOpening(messages, ports, reach, find);
  registerTextFiles(messages, { reach, find, findMoved, follow });
  registerCandidateSearch(messages, reach);
  messages.handle("agent:search-workspace-files", (_, ...request) => workspaceFiles.search(...request));

  messages.handle("agent:select-and-upload-folder", async ({ window }) => {
    const [path] = await ports.desktop.dialogs.openFiles({ window, title: "选择要上传的文件夹", directories: true });
    // A cancelled dialog gives no path and answers null. The folder was picked by the person, so
    // it need not be in reach, but its entries still go through the safety check.
    return path ? readFolderUpload(await realPathOf(path), await reach.safetyCheck()) : null;
  });
  messages.handle("agent:read-directory-recursive", async (_, path) => {
    const { realInside, isSafe } = await reach.work();
    // This path comes from the page, so it must lie inside the reach; otherwise `refuse` takes
    // over.
    return readFolderUpload((await realInside(path)) ?? refuse(path), isSafe);
  });
}
