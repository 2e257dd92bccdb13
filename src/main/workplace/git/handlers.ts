/*
 * Answers the page's git messages. Where a message names a path, the session's access is opened
 * first and the path goes through it before git is asked about it. Reading then has the place
 * followed, so that the page hears of later changes, and hands over to `changes`, `changedFiles`
 * or `repositories`. A refused read gives an empty answer or null, while a refused revert throws.
 * A revert ends by reporting the paths it wrote and by dropping the queries that ran meanwhile.
 */
import { dirname, join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import type { GitFileRequest, WorktreeRepo } from "@riziro/shared/messages";
import { isText, openAccess, UnsafePathError } from "./access";
import { createChangedFiles, presentContent, type RepositoryFile } from "./changed-file";
import { NO_CHANGES, type Changes } from "./changes";
import type { GitPorts } from "./ports";
import { type Repositories } from "./repositories";

/**
 * `changes` must be the instance that the file watcher invalidates too, or a reader could join a
 * query that began before a change.
 */
interface HandlerParts {
  repositories: Repositories;
  changes: Changes;
  getWorktreeRepos(workspaceSlug: string): Promise<WorktreeRepo[]>;
}

/** Git would take it for an option. */
const isRevision = (value: unknown) => value == null || value === "" || (isText(value) && !value.startsWith("-"));

/**
 * Access is opened anew for each message that needs it and not kept, so a change in the session's
 * reach counts from the next message on.
 */
export function registerGitHandlers(messages: PageMessages, ports: GitPorts, parts: HandlerParts): void {
  const { repositories, changes, getWorktreeRepos } = parts;
  const changedFiles = createChangedFiles(repositories, changes);
  const accessOf = (sessionId: unknown) => openAccess(ports, repositories, sessionId);
  const isWhole = (input: GitFileRequest) => isText(input?.dirPath) && isText(input.filePath);

  /** For reading, where a refusal is an empty answer. */
  async function fileToRead(message: string, input: GitFileRequest) {
    // The declared type proves nothing at run time, since the input comes from the page. Hence the
    // check, which also bears a missing input.
    if (!isWhole(input)) return void console.warn(`[IPC] ${message} 收到无效参数`);
    // Only an unsafe path turns into an empty answer; other errors go on to the caller.
    return (await accessOf(input.sessionId)).file(input).catch((error: unknown) => {
      if (!(error instanceof UnsafePathError)) throw error;
      return void console.warn(`[git-diff-service] ${message} 拒绝不安全路径:`, input.filePath);
    });
  }

  messages.handle("git:get-unstaged-changes", async (_, dirPath, sessionPath, workspaceFilesPath, extra, sessionId) => {
    const { realInside, isSafe } = await accessOf(sessionId);
    // `dirPath` must stay first: the check below looks at `scopes[0]` alone. The other folders may
    // be out of reach and are then merely left out.
    const given = [dirPath, sessionPath, workspaceFilesPath, ...(Array.isArray(extra) ? extra : [])];
    const scopes = await Promise.all(given.map(realInside));
    if (!scopes[0]) {
      console.warn("[IPC] git:get-unstaged-changes 收到无效的目录路径");
      return NO_CHANGES;
    }
    await ports.files.follow({ sessionId });
    const found = await changes.getUnstagedChanges([...new Set(scopes.filter((scope) => scope !== undefined))]);
    return { ...found, files: found.files.filter(({ gitRoot, filePath }) => isSafe(join(gitRoot, filePath))) };
  });

  messages.handle("git:get-diff-contents", async (_, input) => {
    const file = await fileToRead("git:get-diff-contents", input);
    // A bad base is refused before it can reach a git command line, with the same null as a
    // refused file.
    if (!file || !isRevision(input.baseRef)) return null;
    // Whoever shows them wants to hear when they change.
    await ports.files.follow({ sessionId: input.sessionId }, dirname(join(file.root, file.path)));
    if (file.isInRepository) {
      ports.files.followRepository(file.root);
      return changedFiles.getDiffContents(file, input.baseRef);
    }
    // Without a repository there is nothing to compare with, so the whole text counts as new.
    const { text, omitted } = await presentContent(file);
    return { oldContent: "", newContent: text, ...(omitted && { omitted }) };
  });

  messages.handle("git:revert-file", async (_, input) => {
    if (!isWhole(input)) throw new Error("请求的参数无效");
    const access = await accessOf(input.sessionId);
    const file = await access.file(input);
    if (!file) throw new UnsafePathError(input.filePath);
    if (!file.isInRepository) throw new Error("未找到 Git 仓库");
    // Grows while the revert runs: for a file renamed from `a.ts` to `b.ts` it ends with both. The
    // callback sends the former name through `fileIn`, as it comes from git and not from the
    // checked request.
    const places: RepositoryFile[] = [file];
    await changedFiles.revertFile(file, async (path) => {
      const former = await access.fileIn(file.root, path);
      places.push(former);
      return former;
    });
    for (const { root, path } of places) ports.files.tellPersonWrites(join(root, path));
    // A query that began before the revert would still show the file as changed.
    changes.invalidate(file.root);
  });

  messages.handle("git:list-worktrees", async (_, repoPath, sessionId) => {
    const folder = await (await accessOf(sessionId)).folder(repoPath);
    const root = folder && (await repositories.findGitRoot(folder));
    if (!root) return [];
    // Before they are read: git makes one in several steps, and a half-made one has no branch yet.
    ports.files.followRepository(repositories.sharingWorkTreeOf(root));
    return repositories.listWorktrees(root);
  });
  messages.handle("git:get-worktree-changes", async (_, worktreePath, baseBranch, sessionId) => {
    const folder = await (await accessOf(sessionId)).folder(worktreePath);
    if (!folder || !isRevision(baseBranch)) return NO_CHANGES;
    await ports.files.follow({ sessionId }, folder);
    // An empty or null branch becomes undefined, because only that brings in the default base.
    return changes.getWorktreeChanges(folder, baseBranch || undefined);
  });

  messages.handle("agent:get-worktree-repos", (_, slug) => getWorktreeRepos(slug));
}
