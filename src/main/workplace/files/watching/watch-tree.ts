/**
 * Watches a folder and all below it. On Linux Node's own recursion reads the whole tree on the event loop and spares
 * no folder, so there each folder gets a watcher of its own.
 */
import { watch, type FSWatcher } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join, relative, resolve, sep } from "node:path";
import { errorCode, isWithin } from "@riziro/storage/files";

interface TreeListener {
  /** Paths begin below the root and have forward slashes. What a folder holds is watched unless this says so. */
  skipsFolder(path: string): boolean;
  /** `isListed`: something has come or gone, and not only got other content. An empty path: anything may have. */
  changed(path: string, isListed: boolean): void;
  /** The watch has ended. */
  failed(error: Error): void;
}

export interface TreeWatch {
  /** From when on, by `performance.now()`, no change has gone unnoticed; infinite while that is not so. */
  readonly completeSince: number;
  close(): void;
}

/** All programs of a user share the system's supply of watches. */
const MAX_FOLDERS = 5000;

/**
 * Windows lets nobody rename a folder while one in it is watched; the watched one itself may get another name. So the data
 * in a project is watched from the project's own folder there, and what lies in a watched folder from that one.
 */
export function watchedFrom(root: string, watched: Iterable<string>, platform = process.platform): string {
  const steps = root.split(sep);
  const own = steps.findIndex((step) => step === ".riziro" || step === ".git");
  const project = resolve(steps.slice(0, own).join(sep) + sep);
  const top = platform === "win32" && own > 0 && project !== homedir() ? project : root;
  return [...watched].find((folder) => isWithin(folder, top)) ?? top;
}

interface Hearer {
  hear(event: string, name: string | null): void;
  fail(error: Error): void;
}

const whole = new Map<string, { watcher: FSWatcher; hearers: Set<Hearer> }>();

/** Watches a folder with all below it, once for everybody who wants to know of something there. */
function watchWhole(folder: string, hearer: Hearer): Pick<FSWatcher, "close"> {
  let shared = whole.get(folder);
  if (!shared) {
    const hearers = new Set<Hearer>();
    const watcher = watch(folder, { persistent: false, recursive: true }, (event, name) => {
      for (const { hear } of hearers) hear(event, name);
    });
    watcher.on("error", (error) => {
      whole.delete(folder);
      for (const { fail } of hearers) fail(error);
      watcher.close();
    });
    whole.set(folder, (shared = { watcher, hearers }));
  }
  const { watcher, hearers } = shared;
  hearers.add(hearer);
  return {
    close() {
      if (!hearers.delete(hearer) || hearers.size > 0) return;
      watcher.close();
      if (whole.get(folder) === shared) whole.delete(folder);
    },
  };
}

export function watchTree(root: string, listener: TreeListener): TreeWatch {
  const watchers = new Map<string, Pick<FSWatcher, "close">>();
  const isRecursive = process.platform !== "linux";
  let completeSince = Infinity;
  let hasGaps = false;
  let isClosed = false;
  const below = (folder: string, name: string) => (folder ? `${folder}/${name}` : name);

  function close(): void {
    isClosed = true;
    for (const watcher of watchers.values()) watcher.close();
    watchers.clear();
  }

  function fail(error: Error): void {
    if (isClosed) return;
    close();
    listener.failed(error);
  }

  const top = isRecursive ? watchedFrom(root, whole.keys()) : root;
  const prefix = top === root ? "" : `${relative(top, root).replaceAll(sep, "/")}/`;

  function open(folder: string): void {
    function hear(event: string, name: string | null): void {
      // Windows gives no name when more has changed at once than it keeps for us, as while packages are installed.
      if (name === null) return listener.changed("", true);
      const found = below(folder, name.replaceAll(sep, "/"));
      if (!`${found}/`.startsWith(prefix)) return;
      const path = found.slice(prefix.length);
      const steps = path.split("/");
      if (isRecursive && steps.some((_, end) => end > 0 && listener.skipsFolder(steps.slice(0, end).join("/")))) return;
      listener.changed(path, event === "rename");
      if (event === "rename" && !isRecursive) void settle(path);
    }
    const place = join(top, folder);
    const watcher = isRecursive
      ? watchWhole(place, { hear, fail })
      : watch(place, { persistent: false }, hear).on("error", fail);
    watchers.set(folder, watcher);
  }

  /** What has this name now may be another folder than the one that was watched. */
  async function settle(path: string): Promise<void> {
    if (watchers.has(path)) {
      for (const [folder, watcher] of watchers) {
        if (folder !== path && !folder.startsWith(`${path}/`)) continue;
        watcher.close();
        watchers.delete(folder);
      }
    }
    const found = await lstat(join(root, path)).catch(() => undefined);
    if (!found && root.endsWith(sep + path) && !(await lstat(root).catch(() => undefined))) {
      return fail(new Error("目录已不存在"));
    }
    if (!found?.isDirectory() || !(await cover([path])) || isClosed) return;
    // The folder may have been filled before it was watched.
    listener.changed(path, true);
  }

  /** True when any of the folders is watched now. */
  async function cover(folders: string[]): Promise<boolean> {
    let isAny = false;
    for (const folder of folders) {
      if (isClosed) break;
      if (watchers.has(folder) || listener.skipsFolder(folder)) continue;
      try {
        if (watchers.size >= MAX_FOLDERS) throw new Error("文件夹太多");
        open(folder);
        isAny = true;
        folders.push(...(await foldersIn(folder)));
      } catch (error) {
        if (["ENOENT", "ENOTDIR", "EACCES"].includes(errorCode(error) ?? "")) continue;
        if (!hasGaps) console.warn("[工作区监听] 更深的目录不再监听:", root, error);
        hasGaps = true;
        break;
      }
    }
    return isAny;
  }

  async function foldersIn(folder: string): Promise<string[]> {
    const entries = await readdir(join(root, folder), { withFileTypes: true });
    return entries.flatMap((entry) => (entry.isDirectory() ? below(folder, entry.name) : []));
  }

  open("");
  (isRecursive ? Promise.resolve() : foldersIn("").then(cover)).then(() => (completeSince = performance.now()), fail);
  return {
    get completeSince() {
      return hasGaps || isClosed ? Infinity : completeSince;
    },
    close,
  };
}
