/** Which workspace of a package becomes which one here. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { putInPlace } from "@riziro/storage/files";
import { isProjectThere } from "@riziro/storage/workspaces";
import type { AgentWorkspace, BackupImportOptions, BackupManifest } from "@riziro/shared/messages";
import { isRecord } from "@riziro/shared";
import { PROJECT_FILES } from "../package-names";
import type { BackupPorts } from "../ports";
import { writeJournal, type ImportJournal } from "./journal";
import { freeProjectFolder } from "./project-folder";

export interface PlannedWorkspace {
  sourceId: string;
  sourceSlug: string;
  /** Its folder in the package, with "/" at the end; blank when its resources lie at the top. */
  prefix: string;
  target: AgentWorkspace;
  /** The workspace was created with all the files of its project. */
  hasProjectFiles: boolean;
  /** A project that begins as an empty folder: the person brings its files in another way, and then shows us where. */
  isAway: boolean;
}

export const isWorkspaceThere = ({ rootPath }: AgentWorkspace): boolean =>
  rootPath === undefined || isProjectThere(rootPath);

interface Wish {
  sourceId: string;
  sourceSlug: string;
  prefix: string;
  existing?: AgentWorkspace | undefined;
  newName: string;
  isProject?: boolean | undefined;
}

type PackedWorkspace = Pick<BackupManifest, "workspaceId" | "workspaceSlug" | "workspaceName">;

/**
 * Which ones here the workspaces of a package are, each at most one. Slugs are made from what of a name is Latin, so two
 * computers have the same ones for different things; only that of the first workspace says who it is.
 */
export function counterpartsOf(
  all: readonly AgentWorkspace[],
  packed: readonly PackedWorkspace[],
): (AgentWorkspace | undefined)[] {
  const found = packed.map(
    ({ workspaceId, workspaceSlug }) =>
      all.find(({ id }) => id === workspaceId) ?? all.find(({ slug }) => slug === "default" && slug === workspaceSlug),
  );
  for (const [index, { workspaceName }] of packed.entries()) {
    found[index] ??= all.find((one) => one.name === workspaceName && !found.includes(one));
  }
  return found;
}

/** Two projects can have one name, and here somebody else may have it. */
export function freeNamesFor(packed: readonly PackedWorkspace[], all: readonly AgentWorkspace[]): string[] {
  const taken = new Set(all.map(({ name }) => name));
  return packed.map(({ workspaceName = "" }) => {
    const wanted = checkedName(workspaceName);
    let free = wanted;
    for (let count = 2; taken.has(free); count++) free = `${wanted} ${count}`;
    taken.add(free);
    return free;
  });
}

const wishesOf = ({ sessions }: BackupPorts, { manifest, options }: Pick<ImportJournal, "manifest" | "options">) =>
  manifest.workspaces
    ? wishesForMany(sessions, manifest.workspaces, options)
    : [wishForOne(sessions, manifest, options)];

/** Of the workspaces that the person wants created, those whose names are somebody else's, by their slugs. */
export function namesTaken(ports: BackupPorts, choices: Pick<ImportJournal, "manifest" | "options">): string[] {
  const taken = new Set(ports.sessions.listWorkspaces().map(({ name }) => name));
  return wishesOf(ports, choices).flatMap(({ existing, newName, sourceSlug }) => {
    if (existing) return [];
    if (taken.has(newName)) return [sourceSlug];
    taken.add(newName);
    return [];
  });
}

/** What is to be created must be possible before anything is changed. */
export async function planWorkspaces(
  ports: BackupPorts,
  folder: string,
  journal: ImportJournal,
): Promise<PlannedWorkspace[]> {
  const { sessions } = ports;
  const { manifest } = journal;
  const wishes = wishesOf(ports, journal);
  const projectFilesOf = (slug: string) => join(folder, "workspaces", slug, PROJECT_FILES);
  const created = new Map(journal.created);
  const taken = new Set(sessions.listWorkspaces().map(({ name }) => name));
  for (const { existing, newName, sourceId, sourceSlug, isProject } of wishes) {
    if (existing || created.has(sourceSlug)) continue;
    if (taken.has(newName)) throw new Error(`工作区名称「${newName}」已存在`);
    taken.add(newName);
    const id = sourceId && !sessions.getWorkspace(sourceId) ? sourceId : randomUUID();
    const hasFiles = existsSync(projectFilesOf(sourceSlug));
    const places = [...created.values()].map(({ rootPath }) => rootPath);
    created.set(sourceSlug, {
      id,
      ...(manifest.mode === "personal" &&
        (isProject || hasFiles) && { rootPath: freeProjectFolder(ports, newName, places), isAway: !hasFiles }),
    });
  }
  await writeJournal(folder, { ...journal, created: [...created] });

  async function create({ sourceSlug: slug, newName }: Wish): Promise<AgentWorkspace> {
    const { id, rootPath, isAway } = created.get(slug)!;
    const there = sessions.getWorkspace(id);
    if (there) return there;
    if (!rootPath) return sessions.createWorkspace(newName, { id, slug });
    if (isAway) await mkdir(rootPath, { recursive: true });
    else if (!existsSync(rootPath)) await putInPlace(projectFilesOf(slug), rootPath);
    return (await sessions.adoptProject(rootPath, newName, { id, slug })).workspace;
  }
  const planned: PlannedWorkspace[] = [];
  for (const wish of wishes) {
    const { sourceId, sourceSlug, prefix, existing } = wish;
    const { rootPath, isAway = false } = (!existing && created.get(sourceSlug)) || {};
    const hasProjectFiles = rootPath !== undefined && !isAway;
    planned.push({ sourceId, sourceSlug, prefix, target: existing ?? (await create(wish)), hasProjectFiles, isAway });
  }
  return planned;
}

function wishesForMany(
  sessions: BackupPorts["sessions"],
  packed: NonNullable<BackupManifest["workspaces"]>,
  { workspaceMappings }: BackupImportOptions,
): Wish[] {
  const all = sessions.listWorkspaces();
  const [counterparts, freeNames] = [counterpartsOf(all, packed), freeNamesFor(packed, all)];
  const mappings: NonNullable<BackupImportOptions["workspaceMappings"]> =
    workspaceMappings && workspaceMappings.length > 0
      ? workspaceMappings
      : packed.map(({ workspaceSlug: sourceSlug }, index) => ({
          sourceSlug,
          action: counterparts[index] ? "merge" : "create",
        }));
  return mappings.flatMap(({ sourceSlug, action, targetWorkspaceId, newWorkspaceName }) => {
    const index = packed.findIndex(({ workspaceSlug }) => workspaceSlug === sourceSlug);
    const source = packed[index];
    if (!source || action === "skip") return [];
    const wish = {
      sourceId: source.workspaceId,
      sourceSlug,
      prefix: `workspaces/${sourceSlug}/`,
      newName: newWorkspaceName?.trim() ? checkedName(newWorkspaceName) : freeNames[index]!,
      isProject: source.isProject,
    };
    if (action === "create") return [wish];
    const existing = targetWorkspaceId ? all.find(({ id }) => id === targetWorkspaceId) : counterparts[index];
    return existing ? [{ ...wish, existing }] : [];
  });
}

function wishForOne(
  sessions: BackupPorts["sessions"],
  { workspaceId = "", workspaceSlug = "", workspaceName = "" }: PackedWorkspace,
  { createNewWorkspace, newWorkspaceName, targetWorkspaceId }: BackupImportOptions,
): Wish {
  const all = sessions.listWorkspaces();
  const wish = { sourceId: workspaceId, sourceSlug: workspaceSlug, prefix: "" };
  const newName = checkedName(newWorkspaceName?.trim() || workspaceName);
  if (createNewWorkspace) return { ...wish, newName };
  const existing = targetWorkspaceId
    ? all.find(({ id }) => id === targetWorkspaceId)
    : (counterpartsOf(all, [{ workspaceId, workspaceSlug, workspaceName }])[0] ?? all[0]);
  if (!existing) throw new Error("无法确定目标工作区");
  return { ...wish, newName, existing };
}

const checkedName = (name: string): string =>
  name
    .replace(/[\p{Cc}\p{Bidi_Control}]+/gu, " ")
    .trim()
    .slice(0, 100) || "导入的工作区";

/** A document of the package in which the workspaces are called what they are called here. */
export function renamedIds(plan: readonly PlannedWorkspace[]): ReadonlyMap<string, string> {
  return new Map(plan.filter(({ sourceId }) => sourceId).map(({ sourceId, target }) => [sourceId, target.id]));
}

export const renamedSlugs = (plan: readonly PlannedWorkspace[]): ReadonlyMap<string, string> =>
  new Map(plan.map(({ sourceSlug, target }) => [sourceSlug, target.slug]));

export const recordsIn = (document: unknown, list: string): Record<string, unknown>[] => {
  const records = isRecord(document) ? document[list] : undefined;
  return Array.isArray(records) ? records.filter(isRecord) : [];
};
