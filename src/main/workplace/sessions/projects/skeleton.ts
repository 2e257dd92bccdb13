/** What a project's hidden folder holds from the start. Nothing that is there is replaced, and no link is followed. */
import { appendFileSync, lstatSync, mkdirSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { errorCode, flushAll, flushFolder, hasContent, readPlainFileSync } from "@riziro/storage/files";
import { gitFolderOf } from "@riziro/storage/git";
import { PROJECT_FOLDER, projectPath } from "../log-files";
import { ProjectWorkspaceError } from "./error";
import { completeManifest, LARGEST_SHARED_FILE, whyReadOnly, type ProjectManifest } from "./manifest";

/** Conversations and what was set up on this machine are private; all else is meant to be committed. */
const IGNORED = ["/sessions/", "/blobs/", "/mcp.local.json*", "/presets/.lock", "*.tmp", "*.bak", "*.damaged-*"];

const json = (value: object) => `${JSON.stringify(value, null, 2)}\n`;
const entryAt = (path: string) => lstatSync(path, { throwIfNoEntry: false });

const PRESETS = "presets/_config.json";
/** What stands in our documents at first. */
const DOCUMENTS = {
  "mcp.json": json({ servers: {} }),
  "config.json": "{}\n",
  [PRESETS]: json({ schema: "riziro.presets/1", disabledGlobalPresetIds: [], disabledWorkspacePresetIds: [] }),
};
const TEXTS = ["profile.md", "memory/MEMORY.md", ".gitignore", "riziro.json"];
/** Conversations, and their long texts. */
const UNCLEANED = ["sessions", "blobs"];

/** Tells what it has created; when it fails, nothing of that stays. */
export function ensureProjectSkeleton(
  root: string,
  { name, version, manifest }: { name: string; version: string; manifest: ProjectManifest | undefined },
): string[] {
  const hidden = join(root, PROJECT_FOLDER);
  const created: string[] = [];

  function ensure(path: string, content?: string): void {
    if (!entryAt(dirname(path))?.isDirectory() || entryAt(path)) return;
    if (content === undefined) mkdirSync(path);
    else writeFileSync(path, content, { flag: "wx" });
    created.push(path);
  }

  try {
    refillDocuments(root, name, version);
    ensure(hidden);
    for (const folder of ["memory", "skills"]) ensure(join(hidden, folder));
    ensure(join(hidden, "profile.md"), `# ${name}\n\n项目资料与工作方式约定；Agent 会自动读取本文件。\n`);
    ensure(
      join(hidden, "memory", "MEMORY.md"),
      "# 项目记忆索引\n\n每条一行；详细正文另写成 `.riziro/memory/` 里的文件。\n",
    );
    ensure(join(hidden, ".gitignore"), "# 会话记录和本机设置不进入版本库\n");
    keepFromGit(root);
    const isOfEarlierVersion = entryAt(join(hidden, "agent-presets.json")) !== undefined;
    if (!isOfEarlierVersion) ensure(join(hidden, "presets"));
    for (const [file, text] of Object.entries(DOCUMENTS)) {
      if (file !== PRESETS || !isOfEarlierVersion) ensure(join(hidden, file), text);
    }
    if (!whyReadOnly(manifest)) completeManifest(root, manifest, name, version);
    if (!manifest) created.push(join(hidden, "riziro.json"));
    return created;
  } catch (cause) {
    removeCreated(created);
    if (!["EACCES", "EPERM", "EROFS"].includes(errorCode(cause) ?? "")) throw cause;
    throw new ProjectWorkspaceError("path-not-writable", `项目目录不可写，无法补齐 .riziro 骨架：${hidden}`, { cause });
  }
}

/**
 * What a power cut has left without a single byte says nothing that anybody could miss, and would be refused for ever.
 * What is missing stays so: git takes these files away too.
 */
export function refillDocuments(root: string, name: string, version: string): void {
  const hidden = join(root, PROJECT_FOLDER);
  const isEmptied = (path: string) =>
    [hidden, dirname(path)].every((folder) => entryAt(folder)?.isDirectory()) &&
    entryAt(path)?.isFile() === true &&
    !hasContent(path);
  for (const [file, text] of Object.entries(DOCUMENTS)) {
    if (isEmptied(join(hidden, file))) writeFileSync(join(hidden, file), text);
  }
  if (isEmptied(join(hidden, "riziro.json"))) completeManifest(root, undefined, name, version);
}

/** Whoever opens a project has it also after a power cut. */
export async function flushSkeleton(root: string): Promise<void> {
  const heads = UNCLEANED.map((name) => `${name}/.git/HEAD`);
  await flushAll(...[...Object.keys(DOCUMENTS), ...TEXTS, ...heads].map((file) => join(root, PROJECT_FOLDER, file)));
  await flushFolder(root);
}

export function removeCreated(paths: readonly string[]): void {
  for (const path of paths.toReversed()) rmSync(path, { recursive: true, force: true });
}

/**
 * Conversations stay out of the repository, and are not cleared away with what it ignores. A line of `.gitignore` that
 * the person has turned round with "!" is their decision.
 */
export function keepFromGit(root: string): void {
  const path = join(projectPath(root), ".gitignore");
  if (entryAt(path)) addMissingLines(path, IGNORED);
  ignoreInEveryBranch(root);
  const text = sharedTextAt(path) ?? "";
  for (const name of UNCLEANED) {
    // Git refuses to add a folder that looks like a repository without commits.
    if (!new RegExp(`^!/?${name}/?\\s*$`, "m").test(text)) keepFromCleaning(root, name);
  }
}

/** `git clean -fdx` passes over repositories, so the folder looks like one. */
function keepFromCleaning(root: string, name: string): void {
  try {
    const repository = projectPath(root, name, ".git");
    if (hasContent(join(repository, "HEAD")) || !entryAt(projectPath(root))) return;
    for (const folder of ["objects", "refs"]) mkdirSync(join(repository, folder), { recursive: true });
    writeFileSync(join(repository, "HEAD"), "ref: refs/heads/none\n");
  } catch (error) {
    console.warn(`[Agent 工作区] 无法防止会话记录被 git clean 清掉 (${root}):`, error);
  }
}

/** Git has laid our files aside, with a stash or for a branch that does not know them, and cannot put them over others. */
export const isLaidAside = (root: string): boolean =>
  repositoryAround(root) !== undefined && !entryAt(join(root, PROJECT_FOLDER, "riziro.json"));

function repositoryAround(root: string): string | undefined {
  for (let top = root; ; top = dirname(top)) {
    if (entryAt(join(top, ".git"))) return join(top, ".git");
    if (dirname(top) === top) return undefined;
  }
}

/** Of a linked worktree it is that of the main one. Both must say so: either of them alone could name any folder. */
function ownFolderOf(repository: string | undefined): string | undefined {
  const entry = repository === undefined ? undefined : entryAt(repository);
  if (!entry?.isFile()) return entry?.isDirectory() ? repository : undefined;
  try {
    const linked = realpathSync(gitFolderOf(repository!));
    const main = dirname(dirname(linked));
    const back = readPlainFileSync(join(linked, "gitdir"), LARGEST_SHARED_FILE).toString().trim();
    const isLinked =
      basename(dirname(linked)) === "worktrees" && realpathSync(resolve(linked, back)) === realpathSync(repository!);
    return isLinked ? main : undefined;
  } catch {
    return undefined; // a submodule, or a worktree whose repository is away
  }
}

/**
 * On a branch that knows nothing of Riziro that file is gone, while conversations and keys stay where they are, and the
 * next `git add -A` would publish them. No branch takes away what a repository ignores of its own.
 */
export function ignoreInEveryBranch(root: string): void {
  const folder = ownFolderOf(repositoryAround(root));
  if (!folder || !entryAt(join(folder, "HEAD"))) return;
  const info = join(folder, "info");
  const lines = IGNORED.map((name) => `**/${PROJECT_FOLDER}${name.startsWith("/") ? "" : "/**/"}${name}`);
  try {
    // Not every program that makes repositories makes this folder too.
    if (!entryAt(info)) mkdirSync(info);
    if (entryAt(info)!.isDirectory()) addMissingLines(join(info, "exclude"), lines);
  } catch (error) {
    console.warn(`[Agent 工作区] 无法让仓库忽略会话记录 (${root}):`, error);
  }
}

/** Undefined for what is no file of the project's own, or too large. */
function sharedTextAt(path: string): string | undefined {
  try {
    return readPlainFileSync(path, LARGEST_SHARED_FILE).toString();
  } catch (error) {
    return errorCode(error) === "ENOENT" ? "" : undefined;
  }
}

function addMissingLines(path: string, lines: readonly string[]): void {
  const text = sharedTextAt(path);
  if (text === undefined) return;
  const bare = (line: string) => line.trim().replace(/^!?\/?|\/$/g, "");
  const known = new Set(text.split("\n").map(bare));
  const missing = lines.filter((line) => !known.has(bare(line)));
  if (missing.length > 0) appendFileSync(path, `${/[^\n]$/.test(text) ? "\n" : ""}${missing.join("\n")}\n`);
}
