/** One file of a repository: what it was, what it is, and the way back to the last commit. */
import { readFile, readlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import { renamePatiently } from "@riziro/storage/files";
import { encodingOfText, type TextEncoding } from "@riziro/shared/text-encoding";
import type { DiffContents } from "@riziro/shared/messages";
import type { Changes } from "./changes";
import { entryAt, type Repositories } from "./repositories";

/** No link lies on the way from `root` to the file, which may be one itself. `path` has forward slashes. */
export interface RepositoryFile {
  root: string;
  path: string;
}

interface Content extends Pick<DiffContents, "omitted" | "isGone"> {
  text: string;
  encoding?: TextEncoding;
}

const MAX_TEXT_BYTES = 2 * 1024 * 1024;
const TOO_LARGE: Content = { text: "", omitted: "too-large" };

function contentOf(bytes: Buffer): Content {
  const encoding = encodingOfText(bytes);
  if (!encoding) return { text: "", omitted: "binary" };
  return { text: new TextDecoder(encoding, { ignoreBOM: true }).decode(bytes), encoding };
}

/** Git for Windows stores others than it writes to the disk. */
const withPlainLineEnds = (text: string) => text.replaceAll("\r\n", "\n");

function sameWords(before: Content, now: Content, isSame: boolean): DiffContents["omitted"] {
  if (before.text === "" || !isSame) return undefined;
  if (before.encoding !== now.encoding) return "encoding";
  return before.text === now.text ? undefined : "line-ends";
}

/** As git sees it: a link holds its goal's name. */
export async function presentContent({ root, path }: RepositoryFile): Promise<Content> {
  const file = join(root, path);
  const found = await entryAt(file);
  if (found?.isSymbolicLink()) return { text: await readlink(file) };
  if (!found?.isFile()) return { text: "", isGone: true };
  if (found.size <= MAX_TEXT_BYTES) return contentOf(await readFile(file));
  console.warn("[git-diff-service] 文件超过大小上限，跳过读取:", file, found.size);
  return TOO_LARGE;
}

/** As git writes it. */
const submoduleAt = (commit: string): Content => ({ text: `Subproject commit ${commit}\n` });

const reasonOf = (stderr: string) =>
  /index\.lock'?: File exists/.test(stderr)
    ? "另一个 Git 命令正在运行，请稍后重试。如果没有，它的锁文件 .git/index.lock 是残留的，可以删除"
    : stderr.trim().split("\n")[0];

export function createChangedFiles({ run, ask }: Repositories, changes: Changes) {
  async function storedIn(commit: string, { root, path }: RepositoryFile) {
    const listed = await ask(root, "ls-tree", "-z", "--long", commit, "--", path);
    const [, type, id, size] = /^\d+ (\w+) (\w+) +(\S+)\t/.exec(listed ?? "") ?? [];
    return id ? { type, id, size: Number(size) } : undefined;
  }

  async function storedContent(commit: string, file: RepositoryFile): Promise<Content | undefined> {
    const stored = await storedIn(commit, file);
    if (stored?.type === "commit") return submoduleAt(stored.id);
    if (stored?.type !== "blob") return undefined;
    if (stored.size > MAX_TEXT_BYTES) return TOO_LARGE;
    const blob = await run(file.root, ["cat-file", "blob", stored.id]);
    if (!blob?.ok) throw new Error(`无法读取已提交的内容: ${file.path}`);
    return contentOf(blob.stdoutBytes);
  }

  async function presentSubmodule({ root, path }: RepositoryFile): Promise<Content | undefined> {
    const folder = join(root, path);
    if (!(await entryAt(join(folder, ".git")))) return undefined;
    const commit = await ask(folder, "rev-parse", "--verify", "HEAD");
    return commit ? submoduleAt(commit.trim()) : undefined;
  }

  async function getDiffContents(file: RepositoryFile, base?: string): Promise<DiffContents> {
    const { root } = file;
    const commit = (base && (await changes.forkPointOf(root, base))) || "HEAD";
    async function underFormerName(): Promise<Content | undefined> {
      const changed = [
        ...(await changes.changesOf(root)).files,
        ...(base ? await changes.committedSince(root, base) : []),
      ];
      const path = changed.find(({ filePath, renamedFrom }) => filePath === file.path && renamedFrom)?.renamedFrom;
      return path ? storedContent(commit, { root, path }) : undefined;
    }
    const before = (await storedContent(commit, file)) ?? (await underFormerName()) ?? { text: "" };
    const now = (await presentSubmodule(file)) ?? (await presentContent(file));
    const [oldContent, newContent] = [withPlainLineEnds(before.text), withPlainLineEnds(now.text)];
    const omitted = before.omitted ?? now.omitted ?? sameWords(before, now, oldContent === newContent);
    if (!omitted) return { oldContent, newContent };
    return { oldContent: "", newContent: "", omitted, ...(now.isGone && { isGone: true }) };
  }

  /** Git clears its way without a word: a folder in the file's place, or a file in the place of one of its folders. */
  async function assertRestorable({ root, path }: RepositoryFile): Promise<void> {
    if ((await entryAt(join(root, path)))?.isDirectory())
      throw new Error(`还原失败: ${path} 现在是文件夹，还原会删除其中的内容`);
    for (let folder = dirname(path); folder !== "."; folder = dirname(folder)) {
      if ((await entryAt(join(root, folder)))?.isDirectory() === false) {
        throw new Error(`还原失败: ${folder} 现在不是文件夹，还原会删除它`);
      }
    }
    // Without its filter the file would come back as it is stored: encrypted, or a mere pointer.
    const filter = (await ask(root, "check-attr", "-z", "filter", "--", path))?.split("\0")[2];
    const scopes = await ask(
      root,
      "config",
      "-z",
      "--show-scope",
      "--name-only",
      "--get-regexp",
      String.raw`^filter\.`,
    );
    const named = [...(scopes ?? "").matchAll(/([^\0]+)\0filter\.([^\0]+)\.(?:smudge|process)\0|[^\0]+\0[^\0]+\0/g)];
    if (named.some(([, scope, name]) => name && name === filter && scope !== "global" && scope !== "system")) {
      throw new Error(`还原失败: ${path} 需要运行仓库自己配置的过滤程序，请在终端中还原`);
    }
  }

  /** Git calls such a file deleted, and has no copy of what the person has written in it since. */
  async function isOnlyOnDisk({ root, path }: RepositoryFile): Promise<boolean> {
    return (await entryAt(join(root, path))) !== undefined && !(await ask(root, "ls-files", "-z", "--", path));
  }

  async function change(root: string, args: string[]): Promise<void> {
    const result = await run(root, args);
    if (result?.ok) return;
    console.error("[git-diff-service] git 命令失败:", args.join(" "), result?.stderr.trim());
    throw new Error(`还原失败: git ${args.join(" ")}（${reasonOf(result?.stderr ?? "未找到 Git")}）`);
  }

  /**
   * What the last commit lacks has no other copy, so it only leaves the index and stays on the disk. `locate` finds the
   * name that a renamed file had, if the caller may write there.
   */
  async function revertFile(file: RepositoryFile, locate: (path: string) => Promise<RepositoryFile>): Promise<void> {
    const { root, path } = file;
    const restore = async (target: RepositoryFile) => {
      await assertRestorable(target);
      if (await isOnlyOnDisk(target)) return change(root, ["restore", "--staged", "--", target.path]);
      await change(root, ["restore", "--staged", "--worktree", "--", target.path]);
    };
    const stored = await storedIn("HEAD", file);
    if (stored?.type === "blob") return restore(file);
    if (stored?.type === "commit") throw new Error(`还原失败: ${path} 是子模块，请在终端中切回原来的提交`);

    changes.invalidate(root);
    const changed = (await changes.changesOf(root)).files.find(({ filePath }) => filePath === path);
    if (!changed?.isNew && !changed?.renamedFrom) throw new Error(`还原失败: ${path} 没有已提交的版本`);
    if (changed.renamedFrom) {
      const former = await locate(changed.renamedFrom);
      // What has been written in it since stays.
      if (changed.hasOnlyNewCase) {
        renamePatiently(join(root, path), join(root, former.path));
        return change(root, ["restore", "--staged", "--", path, former.path]);
      }
      if (await entryAt(join(root, former.path))) throw new Error(`还原失败: ${former.path} 处已有别的文件`);
      await restore(former);
    }
    await change(root, ["update-index", "--force-remove", "--", path]);
  }

  return { getDiffContents, revertFile };
}
