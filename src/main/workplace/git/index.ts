/** The person's own repositories, as the file panel shows them. Only reverts and rewinds ever write to one. */
import { basename } from "node:path";
import { realpath } from "@riziro/storage/files";
import type { PageMessages } from "@riziro/desktop";
import type { WorktreeRepo } from "@riziro/shared/messages";
import { createChanges } from "./changes";
import { registerGitHandlers } from "./handlers";
import type { GitPorts } from "./ports";
import { createRepositories } from "./repositories";

export type { AbandonedOperation } from "./open-operations";
export { createRepositoryWayBack, type RepositoryWayBack } from "./way-back";

/**
 * Stands in for a missing priority. Attached repositories have 1, so configured ones without a
 * number come after them.
 */
const LOWEST_PRIORITY = 99;

/**
 * Builds one `repositories` and one `changes` for all handlers and ties them to the watcher: a new
 * query has its root followed, and a reported change drops the queries it touches.
 */
export function createGitChanges(ports: GitPorts) {
  const repositories = createRepositories(ports.git);
  const changes = createChanges(repositories, ports.files.followRepository);
  ports.files.onChanged(changes.invalidate);

  /** The repositories in the workspace's attached folders, and those that its configuration lists. */
  async function getWorktreeRepos(slug: string): Promise<WorktreeRepo[]> {
    const { attachedDirectories, worktreeRepos } = ports.files.worktreeSourcesOf(slug);
    const repos = new Map<string, WorktreeRepo>();
    // A path that cannot be resolved, such as a deleted folder, becomes undefined and is skipped
    // instead of failing the whole list.
    const realOf = (path: string) => realpath(path).catch(() => undefined);
    for (const folder of await Promise.all(attachedDirectories.map(realOf))) {
      for (const repoPath of folder ? await repositories.findGitRoots(folder) : []) {
        repos.set(repoPath, { name: basename(repoPath), repoPath, worktreesPath: "", priority: 1 });
      }
    }
    // Real paths are the keys, so a repository reached through a link is not listed twice. An
    // attached one wins over its configured entry.
    for (const repo of worktreeRepos) {
      const real = await realOf(repo.repoPath);
      if (real && !repos.has(real)) repos.set(real, repo);
    }
    // The sort is stable: equal priorities keep the order in which they were found.
    return [...repos.values()].sort((a, b) => (a.priority ?? LOWEST_PRIORITY) - (b.priority ?? LOWEST_PRIORITY));
  }

  return {
    registerHandlers: (messages: PageMessages) =>
      registerGitHandlers(messages, ports, { repositories, changes, getWorktreeRepos }),
  };
}
