/** The projects that lie in the folders which a session was given, so that "this repository" can be told from the others. */
import { readdir } from "node:fs/promises";
import { basename, join, resolve, sep } from "node:path";
import { isRecord } from "@riziro/shared";
import { readPlainFile } from "@riziro/storage/files";
import { sharedGitFolderOf } from "@riziro/storage/git";

export interface ProjectCandidate {
  rootPath: string;
  type: "obsidian-vault" | "git-repository" | "node-project" | "python-project";
  name: string;
  packageName?: string | undefined;
  gitRemote?: string | undefined;
  /** The innermost repository around a project that is none itself. */
  repositoryRoot?: string | undefined;
}

const MAX_VISITS = 300;
const MAX_DEPTH = 3;
const MAX_FILE_BYTES = 256 * 1024;
const skipped = /^(\..*|node_modules|dist|build|out|target|vendor|venv|__pycache__|coverage|Library)$/;

export async function scanProjectCandidates(directories: readonly string[]): Promise<ProjectCandidate[]> {
  const found = new Map<string, ProjectCandidate>();
  let visits = 0;

  for (const directory of directories) {
    const own: ProjectCandidate[] = [];
    // Level by level, so that one deep folder does not use the visits up.
    const waiting = [{ folder: resolve(directory), depth: 0 }];
    for (const { folder, depth } of waiting) {
      if (depth > 0 && (visits >= MAX_VISITS || found.has(folder))) continue;
      visits++;
      const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
      const candidate = await detectProjectCandidate(folder, new Set(entries.map(({ name }) => name)));
      if (candidate) own.push(candidate);
      const below =
        depth < MAX_DEPTH ? entries.filter((entry) => entry.isDirectory() && !skipped.test(entry.name)) : [];
      const names = below.map(({ name }) => name).sort((one, other) => one.localeCompare(other));
      waiting.push(...names.slice(0, MAX_VISITS).map((name) => ({ folder: join(folder, name), depth: depth + 1 })));
    }
    own.sort((one, other) => one.rootPath.localeCompare(other.rootPath));
    for (const candidate of own) if (!found.has(candidate.rootPath)) found.set(candidate.rootPath, candidate);
  }

  const candidates = [...found.values()];
  const innermostFirst = candidates
    .filter(({ type }) => type === "git-repository")
    .map(({ rootPath }) => rootPath)
    .sort((one, other) => other.length - one.length);
  return candidates.map((candidate) =>
    candidate.type === "git-repository"
      ? candidate
      : { ...candidate, repositoryRoot: innermostFirst.find((root) => candidate.rootPath.startsWith(root + sep)) },
  );
}

async function detectProjectCandidate(
  folder: string,
  names: ReadonlySet<string>,
): Promise<ProjectCandidate | undefined> {
  const manifest = names.has("package.json") ? await readManifest(folder) : {};
  const types = [
    ["obsidian-vault", names.has(".obsidian")],
    ["git-repository", names.has(".git")],
    ["node-project", isMeaningfulPackageJson(manifest)],
    ["python-project", names.has("pyproject.toml") || names.has("requirements.txt")],
  ] as const;
  const type = types.find(([, holds]) => holds)?.[0];
  if (!type) return undefined;
  const packageName = filledText(manifest.name);
  const gitRemote = names.has(".git") ? await readGitOriginUrl(folder) : undefined;
  return { rootPath: folder, type, name: packageName ?? basename(folder), packageName, gitRemote };
}

const filledText = (value: unknown) => (typeof value === "string" && value.trim().slice(0, 214)) || undefined;

function isMeaningfulPackageJson({ name, version, main, scripts, workspaces }: Record<string, unknown>): boolean {
  if ([name, version, main].some(filledText)) return true;
  return isRecord(scripts) ? Object.keys(scripts).length > 0 : Array.isArray(workspaces) || isRecord(workspaces);
}

/** Empty for anything but a small, ordinary file: a pipe would never end. */
const readSmallFile = (path: string): Promise<string> =>
  readPlainFile(path, MAX_FILE_BYTES, { followsLinks: true }).then(String, () => "");

async function readManifest(folder: string): Promise<Record<string, unknown>> {
  try {
    const manifest: unknown = JSON.parse(await readSmallFile(join(folder, "package.json")));
    return isRecord(manifest) ? manifest : {};
  } catch {
    return {};
  }
}

async function readGitOriginUrl(folder: string): Promise<string | undefined> {
  const settings = await readSmallFile(join(sharedGitFolderOf(join(folder, ".git")), "config"));
  const origin = settings.split(/^[ \t]*(?=\[)/m).find((section) => section.startsWith('[remote "origin"]'));
  // People keep tokens in such addresses, and this one goes to the model's provider.
  return /^[ \t]*url[ \t]*=(.+)$/m
    .exec(origin ?? "")?.[1]
    ?.trim()
    .replace(/(?<=^https?:\/\/)[^/]*@/i, "");
}
