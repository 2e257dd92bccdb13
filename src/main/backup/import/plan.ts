/** Which workspace of a package becomes which one here. */
import type { AgentWorkspace, BackupImportOptions, BackupManifest } from "@riziro/shared/messages";
import { isRecord } from "@riziro/shared";
import type { BackupPorts } from "../ports";

export interface PlannedWorkspace {
  /**
   * Blank when a package of one workspace does not tell its id; `renamedIds` then leaves it out.
   */
  sourceId: string;
  sourceSlug: string;
  /** Its folder in the package, with "/" at the end; blank when its resources lie at the top. */
  prefix: string;
  target: AgentWorkspace;
}

/**
 * Without `existing`, a workspace called `newName` is to be created; with it, `newName` goes
 * unused.
 */
interface Wish {
  sourceId: string;
  sourceSlug: string;
  prefix: string;
  existing?: AgentWorkspace | undefined;
  newName: string;
}

/** What is to be created must be possible before anything is changed. */
export async function planWorkspaces(
  { sessions }: BackupPorts,
  manifest: BackupManifest,
  options: BackupImportOptions,
): Promise<PlannedWorkspace[]> {
  const wishes = manifest.workspaces
    ? wishesForMany(sessions, manifest.workspaces, options)
    : [wishForOne(sessions, manifest, options)];
  // Names planned here count as well as those that exist: of two wishes for a new "Notes", the
  // second throws before either is created.
  const taken = new Set(sessions.listWorkspaces().map(({ name }) => name));
  for (const { existing, newName } of wishes) {
    if (existing) continue;
    if (taken.has(newName)) throw new Error(`工作区名称「${newName}」已存在`);
    taken.add(newName);
  }
  const planned: PlannedWorkspace[] = [];
  for (const { existing, newName, ...source } of wishes) {
    const former = { id: source.sourceId, slug: source.sourceSlug };
    planned.push({ ...source, target: existing ?? (await sessions.createWorkspace(newName, former)) });
  }
  return planned;
}

function wishesForMany(
  sessions: BackupPorts["sessions"],
  packed: NonNullable<BackupManifest["workspaces"]>,
  { workspaceMappings }: BackupImportOptions,
): Wish[] {
  const all = sessions.listWorkspaces();
  // An id found anywhere in the list goes before a slug, even if the workspace with that slug
  // stands earlier.
  const localOf = (id: string, slug: string) =>
    all.find((workspace) => workspace.id === id) ?? all.find((workspace) => workspace.slug === slug);
  // An empty list of mappings counts as none: each packed workspace is then merged into its match
  // here, or created when there is no match.
  const mappings: NonNullable<BackupImportOptions["workspaceMappings"]> =
    workspaceMappings && workspaceMappings.length > 0
      ? workspaceMappings
      : packed.map(({ workspaceId, workspaceSlug: sourceSlug }) => ({
          sourceSlug,
          action: localOf(workspaceId, sourceSlug) ? "merge" : "create",
        }));
  // A slug that the package lacks, a skipped one and a merge without a target drop out silently,
  // so the plan can be shorter than the mappings.
  return mappings.flatMap(({ sourceSlug, action, targetWorkspaceId, newWorkspaceName }) => {
    const source = packed.find(({ workspaceSlug }) => workspaceSlug === sourceSlug);
    if (!source || action === "skip") return [];
    const wish = {
      sourceId: source.workspaceId,
      sourceSlug,
      prefix: `workspaces/${sourceSlug}/`,
      newName: checkedName(newWorkspaceName?.trim() || source.workspaceName || sourceSlug),
    };
    if (action === "create") return [wish];
    // A target that was named but is not there does not fall back to a match by id or slug.
    const existing = targetWorkspaceId
      ? all.find(({ id }) => id === targetWorkspaceId)
      : localOf(source.workspaceId, sourceSlug);
    return existing ? [{ ...wish, existing }] : [];
  });
}

function wishForOne(
  sessions: BackupPorts["sessions"],
  { workspaceId = "", workspaceSlug = "", workspaceName = "" }: BackupManifest,
  { createNewWorkspace, newWorkspaceName, targetWorkspaceId }: BackupImportOptions,
): Wish {
  const all = sessions.listWorkspaces();
  const wish = { sourceId: workspaceId, sourceSlug: workspaceSlug, prefix: "" };
  const newName = checkedName(newWorkspaceName?.trim() || workspaceName);
  if (createNewWorkspace) return { ...wish, newName };
  // Only when no target was named does the slug decide, and after it the first workspace in the
  // list. A named one that is gone leads to the error below, unlike in `wishesForMany`.
  const existing = targetWorkspaceId
    ? all.find(({ id }) => id === targetWorkspaceId)
    : (all.find(({ slug }) => slug === workspaceSlug) ?? all[0]);
  if (!existing) throw new Error("无法确定目标工作区");
  return { ...wish, newName, existing };
}

/**
 * Runs of control and direction signs become one space before trimming, so "\n\t" ends up blank
 * and gets the default name, while "a\n\tb" becomes "a b". Names are compared in this final form.
 */
const checkedName = (name: string): string =>
  name
    .replace(/[\p{Cc}\p{Bidi_Control}]+/gu, " ")
    .trim()
    .slice(0, 100) || "导入的工作区";

/** A document of the package in which the workspaces are called what they are called here. */
export function renamedIds(plan: readonly PlannedWorkspace[]): ReadonlyMap<string, string> {
  // When two mappings share a source, the later target wins.
  return new Map(plan.filter(({ sourceId }) => sourceId).map(({ sourceId, target }) => [sourceId, target.id]));
}

/**
 * Anything malformed counts as empty: no record, no array under that name, or entries that are not
 * records.
 */
export const recordsIn = (document: unknown, list: string): Record<string, unknown>[] => {
  const records = isRecord(document) ? document[list] : undefined;
  return Array.isArray(records) ? records.filter(isRecord) : [];
};
