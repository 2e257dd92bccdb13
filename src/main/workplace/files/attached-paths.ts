/** Folders and files outside that the person hands to one session, or to all of a workspace. */
import { stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { realpath } from "@riziro/storage/files";
import type { PageMessages } from "@riziro/desktop";
import type { FilesPorts } from "./ports";
import { isAbsolutePath, type Reach } from "./reach";
import { isWorktreeRepo, KIND_OF, type PathList, type WorkspaceConfigs } from "./workspace-config";

interface AttachedPathsParts {
  reach: Reach;
  configs: WorkspaceConfigs;
  changed(): void;
}

/** What is kept is the real path: a link could be turned to something that the person never chose. */
export async function attachable(reach: Reach, path: unknown, list: PathList): Promise<string> {
  if (!isAbsolutePath(path)) throw new Error("无效的文件路径");
  // Links are resolved before the safety check, so a link is judged by its target and not by the
  // harmless place where it lies. A path that cannot be resolved ends as the same error as a
  // missing one.
  const real = await realpath(path).catch(() => undefined);
  if (!real) throw new Error(`文件不存在: ${path}`);
  if (!(await reach.safetyCheck())(real)) throw new Error(`不能附加系统或凭据所在的位置: ${path}`);
  const found = await stat(real);
  if (KIND_OF[list] === "directory" && !found.isDirectory()) throw new Error(`不是目录: ${path}`);
  if (KIND_OF[list] === "file" && !found.isFile()) throw new Error(`不是文件: ${path}`);
  return real;
}

export function registerAttachedPaths(messages: PageMessages, ports: FilesPorts, parts: AttachedPathsParts): void {
  const { sessions, desktop } = ports;
  const { reach, configs, changed } = parts;
  const { knownWorkspace } = reach;

  // Reads the session's list and hands over the changed one without an await in between, so two
  // calls that overlap do not work from the same old list. That is why attach finishes its checks
  // on the disk before it comes here.
  function changeSession(sessionId: string, list: PathList, change: (paths: string[]) => string[]): string[] {
    const session = sessions.getSession(sessionId);
    if (!session) throw new Error(`Agent 会话不存在: ${sessionId}`);
    // Attaching something twice keeps its first position: A, B and again A gives A, B.
    const paths = [...new Set(change(session[list] ?? []))];
    // An emptied list is stored as undefined, while the caller still receives an empty array.
    sessions.updateSession(sessionId, { [list]: paths.length > 0 ? paths : undefined }, { touchUpdatedAt: false });
    changed();
    return paths;
  }

  async function attach(list: PathList, sessionId: string, path: string) {
    const real = await attachable(reach, path, list);
    return changeSession(sessionId, list, (paths) => [...paths, real]);
  }
  // Compares the text as it is and does not look at the disk, so a folder that has since been
  // deleted can still be detached. The path must therefore be the stored one, which is the
  // resolved path that attach returned; any other leaves the list as it was.
  const detach = (list: PathList, sessionId: string, path: string) =>
    changeSession(sessionId, list, (paths) => paths.filter((other) => other !== path));

  async function attachToAll(list: PathList, slug: string, path: string) {
    // Comes first, so that a refused path leaves the workspace's shared files and configuration
    // untouched.
    const real = await attachable(reach, path, list);
    const workspace = knownWorkspace(slug);
    ports.prepareSharedFiles(workspace);
    configs.attach(workspace, list, real);
    changed();
    return configs.read(workspace)[list];
  }
  function detachFromAll(list: PathList, slug: string, path: string) {
    // Only the form is tested here: asking for the real path would make entries impossible to
    // remove once their target is gone.
    if (!isAbsolutePath(path)) throw new Error("无效的文件路径");
    configs.detach(knownWorkspace(slug), list, path);
    changed();
    return configs.read(knownWorkspace(slug))[list];
  }

  async function addRepo(slug: string, given: unknown): Promise<void> {
    if (!isWorktreeRepo(given)) throw new Error("仓库信息不完整");
    const repoPath = await attachable(reach, given.repoPath, "attachedDirectories");
    // A linked worktree has a file there.
    if (!(await stat(join(repoPath, ".git")).catch(() => undefined))) throw new Error(`不是 Git 仓库: ${repoPath}`);
    const { name, worktreesPath, priority } = given;
    // Built anew from four fields, so anything else the page sent does not reach the
    // configuration. The stored repoPath is the resolved one, and priority is left out entirely
    // unless it is a number.
    const repo = { name, repoPath, worktreesPath, ...(typeof priority === "number" && { priority }) };
    configs.addRepo(knownWorkspace(slug), repo);
    changed();
  }
  function removeRepo(slug: string, repoPath: unknown): void {
    if (!isAbsolutePath(repoPath)) throw new Error("无效的文件路径");
    configs.removeRepo(knownWorkspace(slug), repoPath);
    changed();
  }

  const { handle } = messages;
  const [folders, files] = ["attachedDirectories", "attachedFiles"] as const;
  // A message without input reaches attachable as an undefined path and is refused there, before
  // any session is looked up.
  handle("agent:attach-directory", (_, input) => attach(folders, input?.sessionId, input?.directoryPath));
  handle("agent:detach-directory", (_, input) => detach(folders, input?.sessionId, input?.directoryPath));
  handle("agent:attach-file", (_, input) => attach(files, input?.sessionId, input?.filePath));
  handle("agent:detach-file", (_, input) => detach(files, input?.sessionId, input?.filePath));
  handle("agent:attach-workspace-directory", (_, input) =>
    attachToAll(folders, input?.workspaceSlug, input?.directoryPath),
  );
  handle("agent:detach-workspace-directory", (_, input) =>
    detachFromAll(folders, input?.workspaceSlug, input?.directoryPath),
  );
  handle("agent:attach-workspace-file", (_, input) => attachToAll(files, input?.workspaceSlug, input?.filePath));
  handle("agent:detach-workspace-file", (_, input) => detachFromAll(files, input?.workspaceSlug, input?.filePath));
  handle("agent:add-worktree-repo", (_, slug, repo) => addRepo(slug, repo));
  handle("agent:remove-worktree-repo", (_, slug, repoPath) => removeRepo(slug, repoPath));
  handle("agent:get-workspace-directories", (_, slug) => configs.read(knownWorkspace(slug))[folders]);
  handle("agent:get-workspace-attached-files", (_, slug) => configs.read(knownWorkspace(slug))[files]);
  handle("agent:get-workspace-files-path", (_, slug) => ports.prepareSharedFiles(knownWorkspace(slug)));

  handle("agent:open-folder-dialog", async ({ window }, options) => {
    const title = typeof options?.title === "string" ? options.title : "选择文件夹";
    // A relative or missing start folder is dropped and does not stop the dialog from opening.
    const startIn = isAbsolutePath(options?.startIn) ? options.startIn : undefined;
    const [path] = await desktop.dialogs.openFiles({ window, title, startIn, directories: true });
    // Null tells the page that nothing was chosen. The choice is only reported here; attaching it
    // takes a message of its own, with the checks that belong to it.
    return path ? { path, name: basename(path) } : null;
  });

  handle("agent:check-paths-type", async (_, given) => {
    const paths = Array.isArray(given) ? given.filter(isAbsolutePath) : [];
    // Results keep the order of the paths, so the index joins the two lists below. For /a, /gone
    // and /b.txt, where the second does not exist, directories holds /a and files holds /b.txt;
    // what cannot be read appears in neither. Input that is no array gives two empty lists.
    const found = await Promise.all(paths.map((path) => stat(path).catch(() => undefined)));
    return {
      directories: paths.filter((_, index) => found[index]?.isDirectory()),
      files: paths.filter((_, index) => found[index]?.isFile()),
    };
  });
}
