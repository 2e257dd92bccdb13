/**
 * A git repository in a package can name programs that git runs as soon as somebody looks at its state. None of them
 * comes in: hooks cannot be run, and of the configuration only what tells of remotes and branches stays.
 */
import { existsSync } from "node:fs";
import { copyFile, readFile, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { onDisk } from "@riziro/storage/files";

const HARMLESS: readonly [section: RegExp, keys: RegExp][] = [
  [
    /^core$/,
    /^(repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks|autocrlf|eol)$/,
  ],
  [/^extensions$/, /^(objectformat|refstorage|partialclone|worktreeconfig)$/],
  [/^remote /, /^(url|pushurl|fetch|mirror|prune|tagopt|promisor|partialclonefilter)$/],
  [/^branch /, /^(remote|merge|rebase|description|pushremote)$/],
  [/^submodule /, /^(url|active|branch)$/],
  [/^user$/, /^(name|email)$/],
];

const isRepository = (folder: string) =>
  ["HEAD", "objects", "refs"].some((name) => existsSync(onDisk(join(folder, name))));

export const isHook = (folder: string, name: string): boolean =>
  basename(dirname(name)).toLowerCase() === "hooks" && isRepository(join(folder, dirname(dirname(name))));

/** For a link: in the place of a setting or a hook it could lead to a file that nobody has looked through. */
export const armsRepository = (folder: string, name: string): boolean =>
  /(^|\/)\.git(\/|$)/i.test(name) ||
  isHook(folder, name) ||
  (/^(config(\.worktree)?|hooks)$/i.test(basename(name)) && isRepository(join(folder, dirname(name))));

/** Answers those of the files whose settings have lost something. Each lies beside it as it was. */
export async function disarmRepositories(folder: string, names: readonly string[]): Promise<string[]> {
  const changed: string[] = [];
  for (const name of names.filter((one) => /^config(\.worktree)?$/i.test(basename(one)))) {
    const path = join(folder, name);
    if (!isRepository(dirname(path))) continue;
    const text = await readFile(onDisk(path), "utf8");
    const harmless = harmlessSettings(text);
    if (harmless === text) continue;
    await copyFile(onDisk(path), onDisk(`${path}.before-import`));
    await writeFile(onDisk(path), harmless);
    changed.push(name);
  }
  return changed;
}

export function harmlessSettings(text: string): string {
  let allowed: RegExp | undefined;
  let goesOn = false;
  const lines = text.split("\n").filter((line) => {
    const isRest = goesOn;
    goesOn = line.endsWith("\\");
    if (isRest || goesOn) return false;
    if (/^\s*([#;].*)?$/.test(line)) return true;
    const section = /^\s*\[([\w.-]+)(\s+"(?:[^"\\]|\\.)*")?\]\s*$/.exec(line);
    if (section) {
      const name = section[1]!.toLowerCase() + (section[2] ? " " : "");
      allowed = HARMLESS.find(([known]) => known.test(name))?.[1];
      return allowed !== undefined;
    }
    const key = /^\s*([A-Za-z][\w-]*)\s*(=|$)/.exec(line)?.[1]?.toLowerCase();
    // A section that begins in the middle of a line would take the next ones with it.
    if (key === undefined) allowed = undefined;
    return key !== undefined && allowed?.test(key) === true;
  });
  return lines.join("\n");
}
