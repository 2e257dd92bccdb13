/** The Skill folders of the workspaces, and what each workspace has decided about the global Skills. */
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { assertSafePathSegment, isSafePathSegment } from "@riziro/shared/paths";
import {
  isReplaced,
  type GlobalSkillOverride,
  type StoredGlobalSkill,
  type WorkspaceSkillCopy,
  type WorkspaceSkillOverrides,
} from "@riziro/shared/skills";
import { createJsonDocument, errorCode, isReplacementName, isWithin, realpathSync, type JsonDocument } from "../files";
import { isProjectThere } from "../workspaces";
import { holdsFile, lookInto, type FolderLook } from "./folder-look";
import { describeSkill, hasSkillText, SKILL_FILE } from "./skill-files";
import { identifySkill } from "./source-mark";

export interface WorkspaceSkillPlaces {
  active: string;
  inactive: string;
  /** What comes with a project leads nowhere outside of it. Elsewhere the person's own links count like folders. */
  linksWithin?: string | undefined;
  /** On this machine also for a project: what others switch off for themselves stays on here. */
  overridesPath: string;
}

interface WorkspaceSkillsOptions {
  listWorkspaces(): readonly AgentWorkspace[];
  /**
   * Throws for a workspace that nobody knows, and unless it `mayBeAway`, for a lost disk; its folders do so when they are
   * read and a link lies in the way.
   */
  placesOf(workspaceSlug: string, mayBeAway?: boolean): WorkspaceSkillPlaces;
  /** The global Skills that are not on where a workspace has said nothing of them. */
  defaults?(): ReadonlyMap<string, GlobalSkillOverride>;
}

/** One Skill folder as it is found on the disk. */
export interface FoundSkillFolder {
  slug: string;
  path: string;
  isActive: boolean;
  /** It lies elsewhere. */
  isLink?: true;
  /** Of the moment in which it was found. */
  look?: FolderLook;
}

export type WorkspaceSkills = ReturnType<typeof createWorkspaceSkills>;

/** All reading is done at once, so that no move or replacement of a folder is seen halfway. */
export function createWorkspaceSkills({ listWorkspaces, placesOf, defaults }: WorkspaceSkillsOptions) {
  const documents = new Map<string, JsonDocument<WorkspaceSkillOverrides>>();

  function documentOf(workspaceSlug: string, mayBeAway = false): JsonDocument<WorkspaceSkillOverrides> {
    const { overridesPath: path } = placesOf(workspaceSlug, mayBeAway);
    const document = documents.get(path) ?? createJsonDocument({ path, initial: noOverrides, parse: parseOverrides });
    documents.set(path, document);
    return document;
  }

  /** Those whose Skills are looked after. */
  const listSkillWorkspaceSlugs = (): string[] =>
    listWorkspaces()
      .filter(({ slug, storageMode, rootPath }) => {
        const isAway = storageMode === "project" && !isProjectThere(rootPath);
        return isSafePathSegment(slug) && !isAway;
      })
      .map(({ slug }) => slug);

  /** Active ones first. An unsafe name fails it all, so that nothing is silently passed over. */
  function skillFoldersOf(workspaceSlug: string): FoundSkillFolder[] {
    const { active, inactive, linksWithin } = placesOf(assertSafePathSegment(workspaceSlug, "workspaceSlug"));
    return [active, inactive].flatMap((folder) =>
      foldersIn(folder, linksWithin).flatMap(({ slug, isLink }) => {
        const path = join(folder, slug);
        assertUsableName(slug, path);
        const look = lookIfReadable(path);
        const isSkill = look ? holdsFile(look, SKILL_FILE) : hasSkillText(path);
        return isSkill
          ? [{ slug, path, isActive: folder === active, ...(isLink && { isLink }), ...(look && { look }) }]
          : [];
      }),
    );
  }

  const listWorkspaceSkillCopies = (workspaceSlug: string, includeInactive = false): WorkspaceSkillCopy[] =>
    skillFoldersOf(workspaceSlug)
      .filter(({ isActive }) => isActive || includeInactive)
      .map((folder) => workspaceCopyOf(folder));

  /** A global Skill whose copy is gone is in force again, unless it waits for the person. */
  function readWorkspaceSkillOverrides(workspaceSlug: string): WorkspaceSkillOverrides {
    const document = documentOf(workspaceSlug);
    const stored = document.read().value;
    const unsaid = defaults?.() ?? new Map<string, GlobalSkillOverride>();
    const value = unsaid.size > 0 ? withDefaults(stored, unsaid) : stored;
    let folders: FoundSkillFolder[] | undefined;
    let isRepaired = false;
    const repaired = Object.entries(value.globalSkills).map(([skillId, override]) => {
      if (!isReplaced(override)) return [skillId, override] as const;
      const { replacementWorkspaceSkillSlug: slug, replacementWorkspaceSkillId: id } = override;
      folders ??= skillFoldersOf(workspaceSlug);
      const copy = folders.find((folder) => {
        if (!id && folder.slug !== slug) return false;
        const { sourceSkillId, workspaceSkillId } = identifySkill(folder.path);
        return sourceSkillId === skillId && (!id || workspaceSkillId === id);
      });
      if (copy && id) return [skillId, override] as const;
      isRepaired = true;
      const now: GlobalSkillOverride = copy
        ? { ...override, replacementWorkspaceSkillId: identifySkill(copy.path).workspaceSkillId }
        : { enabled: unsaid.get(skillId) !== AWAITS_PERSON, updatedAt: new Date().toISOString() };
      return [skillId, now] as const;
    });
    if (!isRepaired) return value;
    const overrides: WorkspaceSkillOverrides = { schemaVersion: 1, globalSkills: Object.fromEntries(repaired) };
    document.write(overrides);
    return overrides;
  }

  /** Undefined also for a workspace with a folder that cannot be used: it keeps no other one from a decision. */
  function repairedIfThere(workspaceSlug: string): WorkspaceSkillOverrides | undefined {
    try {
      return readWorkspaceSkillOverrides(workspaceSlug);
    } catch {
      return undefined;
    }
  }

  /**
   * Says what is in force of a global Skill in each workspace there is, also in projects whose disk is not connected. Where
   * nothing is said, its record decides.
   */
  function decideEverywhere(
    skillId: string,
    decide: (
      workspaceSlug: string,
      decided: Partial<WorkspaceSkillOverrides["globalSkills"]>,
    ) => GlobalSkillOverride | undefined,
  ): void {
    for (const { slug } of listWorkspaces().filter((workspace) => isSafePathSegment(workspace.slug))) {
      const document = documentOf(slug, true);
      const { globalSkills } = repairedIfThere(slug) ?? document.read().value;
      const decision = decide(slug, globalSkills);
      if (decision) document.write({ schemaVersion: 1, globalSkills: { ...globalSkills, [skillId]: decision } });
    }
  }

  return {
    listSkillWorkspaceSlugs,
    decideEverywhere,
    skillFoldersOf,
    listWorkspaceSkillCopies,
    readWorkspaceSkillOverrides,
    writeWorkspaceSkillOverrides: (workspaceSlug: string, overrides: WorkspaceSkillOverrides): void =>
      documentOf(workspaceSlug).write(overrides),
  };
}

export function workspaceCopyOf(
  { slug, path, look }: FoundSkillFolder,
  mark = identifySkill(path, look),
): WorkspaceSkillCopy {
  const { name, version } = describeSkill(path, look);
  const { workspaceSkillId, sourceSkillId, sourceSkillType, sourceVersion, copiedAt } = mark;
  const { replacementForSkillId, sourceStatus } = mark;
  return {
    workspaceSkillId,
    slug,
    name,
    version,
    path,
    scope: "workspace",
    actualSource: "workspace",
    ...(sourceSkillId && { sourceSkillId }),
    ...(sourceSkillType && { sourceSkillType }),
    ...(sourceVersion && { sourceVersion }),
    ...(copiedAt && { copiedAt }),
    ...(replacementForSkillId && { replacementForSkillId }),
    ...(sourceStatus && { sourceStatus }),
  };
}

/** A folder may let its files be used, and not be listed. */
function lookIfReadable(folder: string): FolderLook | undefined {
  try {
    return lookInto(folder);
  } catch {
    return undefined;
  }
}

/** Such a folder keeps agents from all Skills of the workspace, so the person has to learn which one it is. */
function assertUsableName(slug: string, path: string): void {
  try {
    assertSafePathSegment(slug, "workspace Skill slug");
  } catch (error) {
    throw new Error(`${(error as Error).message}。请给这个文件夹改名: ${path}`, { cause: error });
  }
}

/** Without those that are only there while another one is being replaced. */
function foldersIn(folder: string, linksWithin: string | undefined): { slug: string; isLink?: true }[] {
  try {
    return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
      if (isReplacementName(entry.name)) return [];
      if (entry.isDirectory()) return [{ slug: entry.name }];
      const isLinked = entry.isSymbolicLink() && leadsToFolder(join(folder, entry.name), linksWithin);
      return isLinked ? [{ slug: entry.name, isLink: true as const }] : [];
    });
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}

function leadsToFolder(link: string, linksWithin: string | undefined): boolean {
  try {
    const isWithinReach = linksWithin === undefined || isWithin(realpathSync(linksWithin), realpathSync(link));
    return isWithinReach && statSync(link).isDirectory();
  } catch {
    return false; // it leads nowhere
  }
}

export const AWAITS_PERSON: GlobalSkillOverride = { enabled: false, disabledReason: "awaits-person" };
const NOT_CHOSEN: GlobalSkillOverride = { enabled: false };

/** What holds for these global Skills where a workspace has said nothing. One that is not named is on. */
export const unsaidStates = (
  skills: readonly Pick<StoredGlobalSkill, "skillId" | "awaitsPerson" | "onlyWhereChosen">[],
): ReadonlyMap<string, GlobalSkillOverride> =>
  new Map(
    skills.flatMap(({ skillId, awaitsPerson, onlyWhereChosen }) =>
      awaitsPerson || onlyWhereChosen ? [[skillId, awaitsPerson ? AWAITS_PERSON : NOT_CHOSEN]] : [],
    ),
  );

const withDefaults = (
  { globalSkills }: WorkspaceSkillOverrides,
  defaults: ReadonlyMap<string, GlobalSkillOverride>,
): WorkspaceSkillOverrides => ({
  schemaVersion: 1,
  globalSkills: { ...Object.fromEntries(defaults), ...globalSkills },
});

const noOverrides = (): WorkspaceSkillOverrides => ({ schemaVersion: 1, globalSkills: {} });

function parseOverrides(stored: unknown): WorkspaceSkillOverrides {
  if (!isRecord(stored) || !isRecord(stored.globalSkills)) throw new Error("no Skill overrides");
  const entries = Object.entries(stored.globalSkills).filter(
    ([, override]) => isRecord(override) && typeof override.enabled === "boolean",
  );
  return { schemaVersion: 1, globalSkills: Object.fromEntries(entries) as Record<string, GlobalSkillOverride> };
}
