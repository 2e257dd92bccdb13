/** Tells the pages when files have changed behind their back. What is watched follows from what exists and is shown. */
import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join, parse } from "node:path";
import { isWithin, watchFile } from "@riziro/storage/files";
import { gitFolderOf } from "@riziro/storage/git";
import type { FilesPorts } from "../ports";
import { holdsSessionState } from "../reach";
import { canonicalPath, type WorkspaceConfigs } from "../workspace-config";
import { managedRules, projectRules, repositoryRules, sessionRules, workRules, type ChangeRules } from "./change-rules";
import { watchTree, type TreeWatch } from "./watch-tree";

export type Watchers = ReturnType<typeof createWatchers>;

const QUIET_MS = 150;
/** A program that writes without pause must not keep the pages waiting. */
const LONGEST_WAIT_MS = 1000;
const HEAL_AFTER_MS = 5000;
const FOLLOWED_FOLDERS = 16;
const FOLLOWED_REPOSITORIES = 64;
const FOLLOWED_FILES = 16;

function debounced(work: () => void) {
  let timer: NodeJS.Timeout | undefined;
  let due = Infinity;
  return {
    request(): void {
      clearTimeout(timer);
      due = Math.min(due, performance.now() + LONGEST_WAIT_MS);
      timer = setTimeout(run, Math.max(0, Math.min(QUIET_MS, due - performance.now()))).unref();
    },
    cancel: () => clearTimeout(timer),
  };
  function run(): void {
    due = Infinity;
    work();
  }
}

/** Hears of each change at once, by its real path. `isListed`: something has come or gone. */
type Listener = (path: string, isListed: boolean) => void;

export function createWatchers(ports: FilesPorts, configs: WorkspaceConfigs, heard: Listener) {
  const { layout, sessions, desktop } = ports;
  const watches = new Map<string, { watch: TreeWatch; rules: ChangeRules }>();
  /** What pages have looked at, latest last. */
  const followed = new Map<string, ChangeRules>();
  /** The repositories that pages have looked at, by the folders of their own data. */
  const repositories = new Map<string, ChangeRules>();
  /** Files that pages have looked at where nobody works, with the ends of their watches. */
  const files = new Map<string, () => void>();
  let state: "waiting" | "started" | "stopped" = "waiting";
  /** Whose watches have ended by themselves: a disk may be away for a moment or a day. */
  const lost = new Set<string>();
  let healing: NodeJS.Timeout | undefined;
  let endIndexWatch: (() => void) | undefined;

  const notices = {
    files: debounced(() => desktop.messages.sendToAll("agent:workspace-files-changed")),
    capabilities: debounced(() => desktop.messages.sendToAll("agent:capabilities-changed")),
    workspaces: debounced(() => desktop.messages.sendToAll("agent-workspaces:changed")),
    configuration: debounced(() => {
      attachedChanged();
      // The configuration may name something new, which waits for approval.
      notices.capabilities.request();
    }),
  };

  function wanted(): Map<string, ChangeRules> {
    const folders = new Map([...repositories, ...followed]);
    if (state !== "started") return folders;
    for (const workspace of sessions.listWorkspaces()) {
      for (const folder of configs.read(workspace).attachedDirectories) folders.set(canonicalPath(folder), workRules);
      const { mode, rootPath, configDir } = ports.storageOf(workspace);
      if (mode === "project" && isWithin(rootPath, canonicalPath(configDir))) folders.set(configDir, projectRules);
    }
    return folders.set(canonicalPath(layout.agentWorkspacesDir), managedRules);
  }

  function open(folder: string, rules: ChangeRules): void {
    try {
      const watch = watchTree(folder, {
        skipsFolder: rules.skipsFolder,
        changed(path, isListed) {
          const meaning = rules.meaningOf(path);
          if (meaning === "nothing") return;
          heard(rules.standsFor ?? join(folder, path), isListed && !rules.standsFor);
          notices[meaning].request();
        },
        failed(error) {
          console.warn(`${rules.logTag} 运行时错误，将尝试自愈重启:`, folder, error);
          watches.delete(folder);
          lost.add(folder);
          // A whole project may be away now.
          notices.workspaces.request();
          lookForLostLater();
        },
      });
      watches.set(folder, { watch, rules });
      console.info(`${rules.logTag} 已启动:`, folder);
    } catch (error) {
      console.warn(`${rules.logTag} 启动失败:`, folder, error);
    }
  }

  function lookForLostLater(): void {
    clearTimeout(healing);
    if (lost.size > 0 && state !== "stopped") healing = setTimeout(() => void lookForLost(), HEAL_AFTER_MS).unref();
  }

  /** Nobody tells when a disk is back. One that does not answer must not hold up the host. */
  async function lookForLost(): Promise<void> {
    const found = [...lost].map(async (folder) => ((await stat(folder).catch(() => undefined)) ? folder : []));
    const back = (await Promise.all(found)).flat();
    for (const folder of back) lost.delete(folder);
    if (back.length > 0 && state !== "stopped") {
      attachedChanged();
      notices.workspaces.request();
    }
    lookForLostLater();
  }

  function synchronize(): void {
    let folders = new Map<string, ChangeRules>();
    try {
      if (state !== "stopped") folders = wanted();
    } catch (error) {
      return console.warn("[项目监听] 解析工作区清单失败，保留现有监听:", error);
    }
    for (const [folder, { watch, rules }] of watches) {
      if (folders.get(folder) === rules) continue;
      watch.close();
      watches.delete(folder);
      console.info(`${rules.logTag} 已停止:`, folder);
    }
    for (const [folder, rules] of folders) if (!watches.has(folder) && existsSync(folder)) open(folder, rules);
    for (const folder of lost) if (!folders.has(folder)) lost.delete(folder);
    followDisks();
  }

  const followDisks = () => desktop.system.followDisksOf([...watches.keys(), ...files.keys()], letGo);

  /** A disk is to be taken out. What is still there a moment later is watched again. */
  function letGo(): void {
    const home = parse(layout.configDir).root;
    for (const [folder, { watch }] of watches) {
      if (parse(folder).root === home) continue;
      watch.close();
      watches.delete(folder);
      lost.add(folder);
    }
    for (const path of files.keys()) {
      if (parse(path).root === home) continue;
      leaveFile(path);
      lost.add(path);
    }
    lookForLostLater();
  }

  function leaveFile(path: string): void {
    files.get(path)?.();
    files.delete(path);
  }

  function followLatest(all: Map<string, ChangeRules>, latest: Map<string, ChangeRules>, most: number): void {
    for (const [folder, rules] of latest) {
      all.delete(folder);
      all.set(folder, rules);
    }
    for (const folder of [...all.keys()].slice(0, -most)) all.delete(folder);
    if ([...latest.keys()].some((folder) => !watches.has(folder))) synchronize();
  }

  function attachedChanged(): void {
    synchronize();
    if (state !== "stopped") notices.files.request();
  }

  return {
    attachedChanged,
    /** We have made something come or go, perhaps where nothing is watched. */
    report(path: string): void {
      heard(path, true);
      notices.files.request();
    },
    /** A page shows these real folders, or searches them. */
    follow(folders: readonly string[]): void {
      const rulesOf = (folder: string) => (holdsSessionState(folder) ? sessionRules : workRules);
      followLatest(followed, new Map(folders.map((folder) => [folder, rulesOf(folder)])), FOLLOWED_FOLDERS);
    },
    /** A page shows this file from elsewhere. Around it may lie all that the person has, which is not watched for it. */
    followFile(path: string): void {
      if (state === "stopped") return;
      const end = files.get(path);
      files.delete(path);
      if (end) return void files.set(path, end);
      const failed = (error: unknown) => {
        files.delete(path);
        console.warn("[文件监听] 不再监听:", path, error);
      };
      try {
        files.set(path, watchFile(path, { changed: notices.files.request, failed }));
      } catch (error) {
        failed(error);
      }
      for (const earlier of [...files.keys()].slice(0, -FOLLOWED_FILES)) leaveFile(earlier);
      followDisks();
    },
    /** A page shows what has changed since the last commit in this real folder. */
    followRepository(workTree: string): void {
      const folder = gitFolderOf(join(workTree, ".git"));
      const rules = repositories.get(folder) ?? repositoryRules(workTree);
      followLatest(repositories, new Map([[folder, rules]]), FOLLOWED_REPOSITORIES);
    },
    /** From when on every change in this folder has been reported; infinite when that is not so. */
    watchedSince(folder: string): number {
      const { watch, rules } = watches.get(folder) ?? {};
      return watch && (rules === workRules || rules === sessionRules) ? watch.completeSince : Infinity;
    },
    start(): void {
      if (state !== "waiting") return;
      state = "started";
      synchronize();
      endIndexWatch = watchFile(layout.agentWorkspacesIndexPath, {
        changed: synchronize,
        failed: (error) => console.warn("[项目监听] 索引监听运行时错误，移除监听器:", error),
      });
    },
    stop(): void {
      state = "stopped";
      endIndexWatch?.();
      for (const path of files.keys()) leaveFile(path);
      clearTimeout(healing);
      synchronize();
      for (const notice of Object.values(notices)) notice.cancel();
    },
  };
}
