/** Listing, renaming, moving and removing, as the file panel asks for it. Nothing ever takes the place of what is there. */
import { lstat, readdir, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { removePatiently } from "@riziro/desktop/files";
import type { PageMessages } from "@riziro/desktop";
import { errorCode, folded, isWithin, moveEntry, realPathOf } from "@riziro/storage/files";
import type { DirectoryEntry } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { FilesPorts } from "./ports";
import { holdsSessionState, isSessionState, refuse, type Reach } from "./reach";
import { SKIPPED_FILES } from "./skipped-names";

/** More would keep the disk busy for sizes that nobody scrolls to. */
const MEASURED_ENTRIES = 1000;
/**
 * Digits are compared as numbers, so "2.md" comes before "10.md".
 */
const byName = new Intl.Collator("zh-CN", { numeric: true });

/** Folders first, and behind all others what agents and programs keep for themselves. */
const rankOf = ({ name, isDirectory }: DirectoryEntry) => (name.startsWith(".") ? 2 : 0) + (isDirectory ? 0 : 1);

/**
 * Reads the real folder but builds each entry's path from `shownAs`, so the page gets paths in the
 * form in which it asked.
 */
async function listFolder(real: string, shownAs: string): Promise<DirectoryEntry[]> {
  // The fixed names are hidden in any folder, those of session state only where
  // `holdsSessionState` says so for this one.
  const isHidden = (name: string) =>
    SKIPPED_FILES.has(name) ||
    name === ".git" ||
    name === ".riziro" ||
    (holdsSessionState(real) && isSessionState(name));
  const listing = (await readdir(real, { withFileTypes: true })).filter(({ name }) => !isHidden(name));
  const entries = await Promise.all(
    listing.map(async (entry, index): Promise<DirectoryEntry> => {
      // A link is always looked at, as only its target tells whether it acts as a folder. Regular
      // files are measured up to index 999, counted in reading order with folders and links
      // included, before the sorting.
      const isLookedAt = entry.isSymbolicLink() || (entry.isFile() && index < MEASURED_ENTRIES);
      const found = isLookedAt ? await stat(join(real, entry.name)).catch(() => undefined) : undefined;
      // A link whose target is gone has no `found` and is listed as a file. A link to a file gets
      // no size, because `entry.isFile()` is false for the link itself.
      return {
        name: entry.name,
        path: join(shownAs, entry.name),
        isDirectory: (found ?? entry).isDirectory(),
        ...(found && entry.isFile() && { size: found.size }),
      };
    }),
  );
  // For example "docs" as a folder ranks 0, "a.md" 1, the folder ".cache" 2 and the file ".env" 3;
  // names decide only within a rank.
  return entries.sort((a, b) => rankOf(a) - rankOf(b) || byName.compare(a.name, b.name));
}

async function moveToFreeName(from: string, to: string): Promise<void> {
  // `lstat` sees links themselves, so even a broken link at the target counts as taken. A missing
  // source rejects here, before anything is moved.
  const [source, taken] = await Promise.all([lstat(from), lstat(to).catch(() => undefined)]);
  // On most desktops' disks a name in other capitals is the entry itself.
  const isItself = folded(from) === folded(to) && taken?.ino === source.ino;
  if (taken && !isItself) throw new Error(`已有名为“${basename(to)}”的文件或文件夹`);
  await moveEntry(from, to);
}

interface OperationsParts {
  reach: Reach;
  /** A page shows files on behalf of this session. */
  follow(access: unknown): Promise<void>;
  /** Something has come or gone at this real path. */
  changed(path: string): void;
}

export function registerOperations(messages: PageMessages, { desktop }: FilesPorts, parts: OperationsParts): void {
  const { reach, follow, changed } = parts;

  // Wraps only the work on the disk. Refusals from `reach` are thrown before it and reach the page
  // in their own words; what fails in here is reworded by `describeBusyFileError`, with the
  // original kept as the cause.
  async function attempt(verb: string, paths: [string, ...string[]], work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      console.warn(`[IPC] ${verb}失败:`, paths[0], error);
      const message = await describeBusyFileError(error, verb, paths[0], desktop.system.programsHolding);
      throw new Error(message, { cause: error });
    } finally {
      // Reported after a failure as well, since a folder may have been removed or moved in part
      // before the error.
      paths.forEach(changed);
    }
  }

  async function list(path: string, access?: unknown): Promise<DirectoryEntry[]> {
    const real = (await reach.shownPath(path)) ?? refuse(path);
    await follow(access);
    return listFolder(real, path).catch((error) => {
      throw new Error(errorCode(error) === "ENOENT" ? "文件或文件夹已不存在" : "无法读取该目录", { cause: error });
    });
  }

  async function renameEntry(path: string, name: string, access?: unknown): Promise<void> {
    const from = await reach.changeableEntry(path, access);
    // The name must be a single segment, so a rename stays in its folder. The target is checked
    // like the source, because a permitted folder can still hold names that may not be changed.
    const to = await reach.changeableEntry(join(dirname(from), assertSafePathSegment(name, "名称")), access);
    if (to !== from) await attempt("重命名", [from, to], () => moveToFreeName(from, to));
  }

  async function move(path: string, folder: string, access?: unknown): Promise<void> {
    const from = await reach.changeableEntry(path, access);
    // The type is only a promise of the page; `join` would answer another value with a technical
    // error.
    if (typeof folder !== "string") refuse(folder);
    const to = await reach.changeableEntry(join(folder, basename(from)), access);
    if (to === from) return;
    // Moving "/w/a" into "/w/a/b" would make "/w/a/b/a", whose parent lies within "/w/a". The
    // parent's real path is compared, so a link that leads back into the folder is caught too.
    if (isWithin(from, await realPathOf(dirname(to)))) throw new Error("不能把文件夹移到它自己里面");
    await attempt("移动", [from, to], () => moveToFreeName(from, to));
  }

  async function remove(path: string, access?: unknown): Promise<void> {
    const entry = await reach.changeableEntry(path, access);
    await attempt("删除", [entry], () => removePatiently(entry, { force: false }));
  }

  async function trash(path: string, access?: unknown): Promise<void> {
    const entry = await reach.changeableEntry(path, access);
    await attempt("移到回收站", [entry], () => desktop.system.moveToTrash(entry));
  }

  messages.handle("agent:list-directory", (_, path, access) => list(path, access));
  messages.handle("agent:rename-attached-file", (_, path, name, access) => renameEntry(path, name, access));
  messages.handle("agent:move-attached-file", (_, path, folder, access) => move(path, folder, access));
  messages.handle("agent:delete-attached-file", (_, path, access) => remove(path, access));
  messages.handle("agent:move-attached-to-trash", (_, path, access) => trash(path, access));
}

const REFUSED_CODES = new Set<string | undefined>(["EPERM", "EACCES"]);
/**
 * Refusals are included because a file that another program holds may be reported as one; they are
 * told apart further down.
 */
const BUSY_CODES = new Set<string | undefined>(["EBUSY", "ENOTEMPTY", ...REFUSED_CODES]);

/** Why an operation on a file has failed, with the programs that hold it where the system tells them. */
async function describeBusyFileError(
  error: unknown,
  verb: string,
  path: string,
  programsHolding: (path: string) => Promise<string[]>,
): Promise<string> {
  // The error may name an entry deep inside the folder that was asked for, and that is the one to
  // ask about. Without a path of its own the requested one stands in.
  const { message, path: ownPath = path } = error as NodeJS.ErrnoException;
  const code = errorCode(error);
  if (code === "ENOENT") return "文件或文件夹已不存在";
  if (code === "ECANCELED") return "操作被中止";
  // Without a code it is one of our own sentences.
  if (!BUSY_CODES.has(code)) return code ? `无法${verb}` : `无法${verb}：${message}`;
  // A failed query counts as no names, so the person still gets a sentence about the original
  // error. The set drops a program that is named twice.
  const names = [...new Set(await programsHolding(ownPath).catch(() => []))];
  if (names.length > 0) return `文件或文件夹正被 ${names.join("、")} 占用，请先关闭后再${verb}`;
  // Only Windows refuses a folder also because something in it is open.
  const mayBeHeld = process.platform === "win32" && (await stat(ownPath).catch(() => undefined))?.isDirectory();
  // EACCES on Linux with no program named ends here. EBUSY, or EPERM for a folder on Windows,
  // falls through to the general sentence.
  if (REFUSED_CODES.has(code) && !mayBeHeld) return `没有权限，无法${verb}`;
  return "文件或文件夹正被其他程序占用，请先关闭占用它的程序后重试";
}
