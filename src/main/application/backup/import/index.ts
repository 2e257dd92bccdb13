/**
 * Applies a package that was unpacked and shown. Each thing is merged with what is here by whoever owns it, whole or not at
 * all, and one that is here already is passed over: an import that was cut off goes on at the next start.
 */
import { existsSync } from "node:fs";
import { lstat, mkdir, stat } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import {
  atomicWriteFileSync,
  copyEntry,
  flushAll,
  flushPlaces,
  isDiskFull,
  isWithin,
  realpath,
} from "@riziro/storage/files";
import { rootPlaces } from "@riziro/storage/root";
import { nameSome } from "@riziro/shared";
import type { BackupImportOptions, BackupImportResult, BackupManifest } from "@riziro/shared/messages";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { MergeContext } from "../interface";
import {
  ALLOWED_PRESETS,
  DRAFTS_LABEL,
  holdsDocument,
  packedNameOf,
  PROJECT_FILES,
  PROJECT_FILES_LABEL,
} from "../package-names";
import type { BackupPorts } from "../ports";
import { mapTexts, withSealedSecrets } from "../secrets";
import { namesInFolder, workspaceParts } from "../workspace-parts";
import { attachedPathsIn, pathMapper } from "./attached-paths";
import { restoreDrafts } from "./drafts";
import { removeImport, unfinishedImports, type ImportJournal } from "./journal";
import { mergeFiles, type MergeOptions } from "./merge-files";
import { isWorkspaceThere, planWorkspaces, renamedIds, renamedSlugs, type PlannedWorkspace } from "./plan";
import { refillEmptied } from "./refill-emptied";
import { ifLost, restoreConversations, restoreSessions, restoreTexts } from "./sessions";
import { readJson } from "./read-json";

/** Where the person finds what a package has otherwise than this computer. */
const FROM_PACKAGE = "包里的版本";
/**
 * Past this many files, or above the size below, a differing file is named in the warning but not
 * copied. The 500th is still copied and the 501st is not; a file of exactly 10485760 bytes is.
 * Files too large to copy count towards the 500 too.
 */
const MOST_SET_ASIDE = 500;
const LARGEST_SET_ASIDE = 10 * 1024 * 1024;
const DISK_FULL = "磁盘已满，导入没有完成。已经导入的内容都是完整的；腾出空间后再导入一次，会接着补齐。";

export function importPackage(
  ports: BackupPorts,
  folder: string,
  manifest: BackupManifest,
  options: BackupImportOptions,
  signal: AbortSignal,
): Promise<BackupImportResult> {
  // A new import has created no workspaces yet; one that goes on brings its list from the journal
  // on the disk.
  return applyPackage(ports, folder, { manifest, options, created: [] }, signal);
}

/**
 * Flushes the package, merges it, flushes what was put in place, and only then removes the package
 * with its journal. Removed any sooner, a power cut could take the only copy of files that had not
 * reached the disk.
 */
async function applyPackage(
  ports: BackupPorts,
  folder: string,
  journal: ImportJournal,
  signal: AbortSignal,
): Promise<BackupImportResult> {
  try {
    // From here on its files are the person's: most of them only move.
    await flushAll(folder);
    const result = await restore(ports, folder, journal, signal);
    await flushPlaces();
    return result;
  } catch (error) {
    throw isDiskFull(error) ? new Error(DISK_FULL, { cause: error }) : error;
  } finally {
    // An abort leaves folder and journal for settleImports at the next start. Any other failure
    // removes them, so that import has to be asked for anew. An error in the removal itself is
    // dropped, or it would hide the result or the first error.
    if (!signal.aborted) await removeImport(folder).catch(() => {});
  }
}

/** An import that the last run could not finish goes on. */
export async function settleImports(ports: BackupPorts, signal: AbortSignal): Promise<void> {
  for (const [folder, journal] of await unfinishedImports(ports.layout.importsDir)) {
    console.info("[数据迁移] 上次的导入没有完成，现在继续");
    // One that fails is logged, and the next still has its turn.
    await applyPackage(ports, folder, journal, signal).catch((error: unknown) =>
      console.error("[数据迁移] 未完成的导入没能继续:", error),
    );
  }
}

/**
 * The helpers below share the two sets: attempt, keep and the merges fill them as they go, and the
 * result is made from them at the end. Being sets, they name a label or a warning once, however
 * many workspaces gave it.
 */
async function restore(
  ports: BackupPorts,
  folder: string,
  journal: ImportJournal,
  signal: AbortSignal,
): Promise<BackupImportResult> {
  const { layout, carried } = ports;
  const { manifest, options } = journal;
  const warnings = new Set<string>();
  const restored = new Set<string>();
  const warn = (text: string) => void warnings.add(text);
  const isPersonal = manifest.mode === "personal";
  const has = (component: BackupManifest["components"][number]) => manifest.components.includes(component);
  const overwrites = options.conflictResolution === "overwrite";
  const mapPath = pathMapper(options.pathMappings, ports.homeDir, manifest, warn);

  // One folder for each run, named by its start, with ":" and "." turned into "-" as Windows
  // allows no colon in a name. It is made only when something is put in it, so its existence later
  // answers hasReplaced.
  const replaced = join(layout.replacedDir, new Date().toISOString().replaceAll(/[:.]/g, "-"));
  // What lies under the config folder keeps its relative path; anything else goes under projects
  // by its full path, so /home/a/x.md becomes projects/home/a/x.md and files of the same name do
  // not meet.
  const nameAside = (path: string) =>
    isWithin(layout.configDir, path) ? relative(layout.configDir, path) : join("projects", relative("/", path));
  async function copyAside(path: string, name: string): Promise<void> {
    await mkdir(dirname(join(replaced, name)), { recursive: true, mode: 0o700 });
    await copyEntry(path, join(replaced, name));
  }
  async function keep(path: string): Promise<void> {
    if (!existsSync(path)) return;
    await copyAside(path, nameAside(path));
    // The caller overwrites the original as soon as this returns, so the copy must be on the disk
    // by then.
    await flushAll(join(replaced, nameAside(path)));
  }
  const leftOut: string[] = [];
  const merge: Omit<MergeOptions, "root"> = {
    keep,
    warn,
    isReplaceable: ports.isStarterFile,
    async leaveOut(source, place) {
      leftOut.push(place);
      if (leftOut.length > MOST_SET_ASIDE || (await stat(source)).size > LARGEST_SET_ASIDE) return false;
      await copyAside(source, join(FROM_PACKAGE, nameAside(place)));
      return true;
    },
    assertGoingOn: () => signal.throwIfAborted(),
  };

  const changedElsewhere = new Set<string>();
  const plan = await planWorkspaces(ports, folder, journal);
  const renamed = renamedIds(plan);
  if (plan.some(({ hasProjectFiles }) => hasProjectFiles)) restored.add(PROJECT_FILES_LABEL);
  const context: MergeContext = {
    renamed,
    renamedSlugs: renamedSlugs(plan),
    keep,
    keepText: (name, text) => atomicWriteFileSync(join(replaced, assertSafePathSegment(name, "文件名")), text),
    warn,
    // Merges nothing, only collects names for the warning at the end. A missing time counts as 0:
    // packed 200 against 100 here is named, equal times are not.
    keepOwn(own, packed) {
      for (const { id, updatedAt = 0 } of packed) {
        const same = own.find((one) => one.id === id);
        if (same && updatedAt > (same.updatedAt ?? 0)) changedElsewhere.add(`「${same.name}」`);
      }
    },
    // ownForm is declared further down; that works because beside is not called before the
    // documents are merged.
    beside: async (name) =>
      ownForm(await readJson(join(folder, `personal/config/${assertSafePathSegment(name, "文件名")}`))),
  };
  /** With this computer's keys, and what the workspaces are called here. */
  const ownForm = (packed: unknown) =>
    withSealedSecrets(
      mapTexts(packed, (text) => renamed.get(text) ?? text),
      ports.secrets,
    );

  async function mergeDocuments(wanted: (one: (typeof carried.documents)[number]) => boolean): Promise<void> {
    for (const document of carried.documents.filter(wanted)) {
      const {
        place,
        packedAs = packedNameOf(place),
        merge: mergeDocument,
        withoutKeys = (stored) => stored,
      } = document;
      // Folders and copied files are handed over as a path, so neither the key removal nor ownForm
      // touches them; the rest come as parsed JSON.
      const isPath = document.isFolder || document.copyTo;
      const path = join(folder, packedAs);
      if (!holdsDocument(manifest, packedAs) || !existsSync(path)) continue;
      await attempt(place.label, async () => {
        const stored = isPath ? undefined : await readJson(path);
        if (!isPath && stored === undefined) throw new Error("文件已损坏");
        // A colleague's would send what is asked here to where they like.
        const given = isPersonal ? stored : withoutKeys(stored);
        if (await mergeDocument(isPath ? path : ownForm(given), context)) restored.add(place.label);
      });
    }
  }

  /** What fails keeps nothing else from coming. */
  async function attempt(label: string, work: () => Promise<void>): Promise<void> {
    signal.throwIfAborted();
    try {
      await work();
    } catch (error) {
      // An abort that surfaces as an error of the work must not end as a warning: the import would
      // run on as if done, and its package would be removed.
      signal.throwIfAborted();
      if (isDiskFull(error)) throw error;
      warn(`未恢复「${label}」: ${(error as Error).message}`);
    }
  }

  // Sessions are bound to presets and channels, and goals to sessions.
  await mergeDocuments(({ needsSessions }) => !needsSessions);
  for (const planned of plan) await restoreWorkspace(planned);
  // Has to come before the sessions: restoreDrafts passes over ids that are here already, and
  // after restoreSessions the new ones would be among them.
  const hasDrafts = isPersonal && (await restoreDrafts(ports, folder));
  if (hasDrafts) restored.add(DRAFTS_LABEL);
  const restoring = { folder, plan, mapPath, merge, isOwn: isPersonal };
  if (has("sessions")) {
    if ((await restoreTexts(ports, folder, merge)) > 0) restored.add("会话原文");
    if ((await restoreSessions(ports, restoring)) > 0) restored.add("Agent 会话");
    if ((await restoreConversations(ports, restoring, renamed)) > 0) restored.add("聊天对话");
  }
  // Told only now, when the sessions that the drafts belong to have been restored.
  if (hasDrafts) ports.draftsArrived();
  await mergeDocuments(({ needsSessions }) => needsSessions === true);
  if (isPersonal) {
    for (const place of Object.values(rootPlaces).filter(({ kind }) => kind === "own")) {
      const [source, path] = [join(folder, packedNameOf(place)), join(layout.configDir, place.path)];
      // Some people keep it elsewhere, and link it.
      const isLinked = (await lstat(path).catch(() => undefined))?.isSymbolicLink();
      const target = isLinked ? await realpath(path).catch(() => path) : path;
      // mergeFiles lets nothing leave its root, and a linked file may lie outside the config
      // folder. A link to /data/notes.md therefore gets /data as its root. If the link leads
      // nowhere, target is the link's own path.
      const root = isLinked ? dirname(target) : layout.configDir;
      if ((await mergeFiles(source, target, { ...merge, root })) === 0) continue;
      restored.add(place.label);
      if (place === rootPlaces.scratchPadPath) ports.notesChanged();
    }
  }

  if (changedElsewhere.size > 0) {
    const all = nameSome([...changedElsewhere], "个");
    warn(`包里有后来改过的${all}，保留了这里的。要用包里的，先删除这里的，再导入一次。`);
  }
  if (leftOut.length > 0) {
    // leaveOut does not flush each copy, since the file here stays untouched; once for all is
    // enough before the person is told of them.
    await flushAll(replaced);
    const all = nameSome(
      leftOut.map((path) => basename(path)),
      "个文件",
    );
    warn(`这里和包里不一样的，保留了这里的：${all}。包里的（大文件除外）另存在“${FROM_PACKAGE}”文件夹里。`);
  }

  async function restoreWorkspace(planned: PlannedWorkspace): Promise<void> {
    const { target, prefix, sourceSlug, hasProjectFiles, isAway } = planned;
    if (!isWorkspaceThere(target)) {
      warn(`项目「${target.name}」的文件夹不在原处，它的内容没有导入。${ifLost(isPersonal)}`);
      return;
    }
    const unpacked = join(folder, prefix);
    // In a project that has just come nothing is anybody's but the package's.
    const options = hasProjectFiles ? { overwrites: true, keep: async () => {}, warn } : { overwrites, keep, warn };
    if (isAway) warn(`项目「${target.name}」的文件不在包里。取回它的文件夹后，在它的菜单里选择“重新定位”。`);
    for (const { label, merge: mergeData } of carried.workspaceData) {
      await attempt(label, async () => {
        const names = await mergeData(target, unpacked, options);
        if (names.length === 0) return;
        restored.add(label);
        warn(`「${target.name}」里导入的 ${label} 需要你确认后再启用: ${names.join("、")}`);
      });
    }
    const config = await readJson(join(unpacked, "config/workspace-config.json"));
    for (const list of ["attachedDirectories", "attachedFiles"] as const) {
      // mapPath gives one path or none, so those dropped or not found here vanish from the list.
      for (const path of attachedPathsIn(config, list).flatMap(mapPath)) {
        await ports.attachPath(target, list, path).catch((error: Error) => warn(`没能附加 ${path}: ${error.message}`));
      }
    }
    // A share ends here: approvals, project files and the workspace's other parts come from a
    // personal backup alone.
    if (!isPersonal) return;
    // The person's own presets go on as before, and those that still waited for them go on waiting.
    const allowed = hasProjectFiles ? await readJson(join(unpacked, ALLOWED_PRESETS)) : undefined;
    for (const value of Array.isArray(allowed) ? allowed : []) {
      if (typeof value === "string") ports.sessions.approvals.approve(target, { kind: "preset", value });
    }
    const storage = ports.sessions.storageOf(target);
    const projectFiles = join(folder, "workspaces", sourceSlug, PROJECT_FILES);
    // Only for a project that keeps its storage in its own folder and was here before; one whose
    // files came with the package needs no refilling.
    if (storage.mode === "project" && !hasProjectFiles && existsSync(projectFiles)) {
      const refilling = { root: storage.rootPath, assertGoingOn: merge.assertGoingOn };
      await attempt(PROJECT_FILES_LABEL, async () => {
        if ((await refillEmptied(projectFiles, storage.rootPath, refilling)) > 0) restored.add(PROJECT_FILES_LABEL);
      });
    }
    const parts = workspaceParts(storage, sourceSlug, namesInFolder(join(folder, `workspaces/${sourceSlug}/others`)));
    for (const { name, path, section } of parts) {
      // The parts lie either in the project's storage or in its runtime folder, and each is held
      // to the one it belongs to.
      const root = isWithin(storage.rootPath, path) ? storage.rootPath : storage.runtimeDir;
      if ((await mergeFiles(join(folder, name), path, { ...merge, root })) > 0) restored.add(section);
    }
  }

  // Success here means that the import ran to its end; what could not be restored stands in the
  // warnings. Empty sets leave their fields out.
  return {
    success: true,
    ...(warnings.size > 0 && { warnings: [...warnings] }),
    ...(restored.size > 0 && { restored: [...restored] }),
    ...(existsSync(replaced) && { hasReplaced: true as const }),
  };
}
