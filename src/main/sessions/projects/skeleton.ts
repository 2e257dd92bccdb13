/** What a project's hidden folder holds from the start. Nothing that is there is replaced, and no link is followed. */
import { appendFileSync, lstatSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { errorCode } from "@riziro/session-store/files";
import { PROJECT_FOLDER, projectPath } from "../log-files";
import { ProjectWorkspaceError } from "./error";
import { completeManifest, LARGEST_SHARED_FILE, whyReadOnly, type ProjectManifest } from "./manifest";

/** Conversations and what was set up on this machine are private; all else is meant to be committed. */
const IGNORED = ["/sessions/", "/blobs/", "/mcp.local.json*", "/presets/.lock", "*.tmp", "*.bak", "*.damaged-*"];

const json = (value: object) => `${JSON.stringify(value, null, 2)}\n`;
const entryAt = (path: string) => lstatSync(path, { throwIfNoEntry: false });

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
    ensure(hidden);
    for (const folder of ["memory", "skills"]) ensure(join(hidden, folder));
    ensure(join(hidden, "profile.md"), `# ${name}\n\n项目资料与工作方式约定；Agent 会自动读取本文件。\n`);
    ensure(
      join(hidden, "memory", "MEMORY.md"),
      "# 项目记忆索引\n\n每条一行；详细正文另写成 `.riziro/memory/` 里的文件。\n",
    );
    ensure(join(hidden, "mcp.json"), json({ servers: {} }));
    ensure(join(hidden, "config.json"), "{}\n");
    ensure(join(hidden, ".gitignore"), "# 会话记录和本机设置不进入版本库\n");
    completeGitignore(root);
    if (!entryAt(join(hidden, "agent-presets.json"))) {
      ensure(join(hidden, "presets"));
      const presets = { schema: "riziro.presets/1", disabledGlobalPresetIds: [], disabledWorkspacePresetIds: [] };
      ensure(join(hidden, "presets", "_config.json"), json(presets));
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

export function removeCreated(paths: readonly string[]): void {
  for (const path of paths.toReversed()) rmSync(path, { recursive: true, force: true });
}

/** Adds the lines that it lacks. A line that the person has turned round with "!" is their decision. */
export function completeGitignore(root: string): void {
  const path = join(projectPath(root), ".gitignore");
  if (entryAt(path)) addMissingLines(path, IGNORED);
  ignoreInEveryBranch(root);
}

/**
 * On a branch that knows nothing of Riziro that file is gone, while conversations and keys stay where they are, and the
 * next `git add -A` would publish them. No branch takes away what a repository ignores of its own.
 */
function ignoreInEveryBranch(root: string): void {
  let top = root;
  while (!entryAt(join(top, ".git")) && dirname(top) !== top) top = dirname(top);
  const folders = [join(top, ".git"), join(top, ".git", "info")];
  if (!folders.every((folder) => entryAt(folder)?.isDirectory())) return;
  const lines = IGNORED.map((name) => `**/${PROJECT_FOLDER}${name.startsWith("/") ? "" : "/**/"}${name}`);
  try {
    addMissingLines(join(folders[1]!, "exclude"), lines);
  } catch (error) {
    console.warn(`[Agent 工作区] 无法让仓库忽略会话记录 (${top}):`, error);
  }
}

function addMissingLines(path: string, lines: readonly string[]): void {
  const entry = entryAt(path);
  if (entry && (!entry.isFile() || entry.size > LARGEST_SHARED_FILE)) return;
  const text = entry ? readFileSync(path, "utf8") : "";
  const bare = (line: string) => line.trim().replace(/^!?\/?|\/$/g, "");
  const known = new Set(text.split("\n").map(bare));
  const missing = lines.filter((line) => !known.has(bare(line)));
  if (missing.length > 0) appendFileSync(path, `${/[^\n]$/.test(text) ? "\n" : ""}${missing.join("\n")}\n`);
}
