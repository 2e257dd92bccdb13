/** A repository's own configuration can make `git status` run any program. Git is asked, for only it knows all its includes. */
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { runProcess } from "@riziro/desktop/processes";
import { namesProgram } from "@riziro/storage/git";

/** With these a stranger can answer for the server. */
const weakensConnection = /^http\.(.*\.)?(ssl.*|curloptresolve)$/is;
/**
 * Switches, what the extension for large files writes into every repository that uses it, and settings in a hidden file,
 * which no agent writes unasked.
 */
const harmlessSetting =
  /^include[^\n]*\n(.*\/)?\.(?!gitignore$)[^/]+$|^(core\.fsmonitor|pager\.\w+)\n(true|false)$|^filter\.[^\n]*\.required\n|^filter\.lfs\.\w+\ngit-lfs (clean -- %f|smudge -- %f|filter-process)$/;

const MAX_REPOSITORIES = 30;

/**
 * The work trees that git would read from this folder, submodules among them. Undefined when one of them names a
 * program, would send the person's login to a stranger, or when that cannot be told.
 */
export async function quietWorkTrees(start: string, callsServer = false): Promise<string[] | undefined> {
  const workTrees: string[] = [];
  const folders = new Set(existsSync(start) ? [start] : []);
  try {
    for (const folder of folders) {
      if (folders.size > MAX_REPOSITORIES) return undefined;
      const [settings, places] = await Promise.all([
        git(folder, "config", "--list", "--show-scope", "-z"),
        git(folder, "rev-parse", "--git-path", "hooks/post-index-change", "--show-toplevel"),
      ]);
      if (settings.exitCode !== 0 || isDangerous(settings.stdout, callsServer)) return undefined;
      // Outside a work tree there is no index that git would refresh, and no submodule.
      if (places.exitCode !== 0) continue;
      const [hook, workTree, ...rest] = places.stdout.split("\n");
      if (!hook || !workTree || rest.length > 1 || existsSync(resolve(folder, hook))) return undefined;
      workTrees.push(workTree);

      const index = await git(folder, "ls-files", "--stage", "-z", "--full-name", ":/");
      if (index.exitCode !== 0) return undefined;
      for (const [, path] of index.stdout.matchAll(/(?:^|\0)160000 [^\t]*\t([^\0]*)/g)) {
        // A name that is no text cannot be looked for.
        if (path!.includes("\ufffd")) return undefined;
        if (existsSync(join(workTree, path!, ".git"))) folders.add(join(workTree, path!));
      }
    }
    return workTrees;
  } catch {
    return undefined;
  }
}

/** Of these files, those that the repository of this folder leaves out: mostly what its programs make. */
export async function ignoredFiles(folder: string, files: readonly string[]): Promise<ReadonlySet<string>> {
  if (files.length === 0) return new Set();
  const words = ["-c", "core.fsmonitor=false", "check-ignore", "-z", "--stdin"];
  const found = await runGit(folder, words, files.join("\0")).catch(() => undefined);
  return new Set(found?.exitCode === 0 ? found.stdout.split("\0") : []);
}

/** As the agent's own git would see the repository, but without a way to any other. */
const runGit = (cwd: string, words: readonly string[], input?: string) =>
  runProcess("git", words, {
    cwd,
    timeoutMs: 10_000,
    env: { ...process.env, GIT_ALLOW_PROTOCOL: "none" },
    ...(input !== undefined && { input }),
  });
const git = (cwd: string, ...words: string[]) => runGit(cwd, words);

/** Undefined outside a repository. */
export async function gitFolderOf(folder: string): Promise<string | undefined> {
  const found = await git(folder, "rev-parse", "--absolute-git-dir");
  return found.exitCode === 0 ? found.stdout.replace(/\n$/, "") : undefined;
}

/** Scope and setting take turns. What the person has set for all repositories is theirs. */
function isDangerous(listed: string, callsServer: boolean): boolean {
  const fields = listed.split("\0");
  return fields.some((setting, index) => {
    if (index % 2 === 0 || !["local", "worktree"].includes(fields[index - 1]!)) return false;
    const name = setting.split("\n", 1)[0]!;
    if (callsServer && weakensConnection.test(name)) return true;
    return namesProgram.test(name) && !harmlessSetting.test(setting);
  });
}
