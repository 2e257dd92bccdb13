/** What all of this feature stands on: where Skills lie, who may use them, and one change at a time. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { Dialogs } from "@riziro/desktop";
import { resolveWithoutLinks, settleReplacements } from "@riziro/storage/files";
import type { ConfigLayout } from "@riziro/storage/root";
import {
  createGlobalSkills,
  createWorkspaceSkills,
  workspaceCopyOf,
  identifySkill,
  resolveInsideDirectory,
  unsaidStates,
  type FoundSkillFolder,
  type GlobalSkill,
  type IdentifiedSkillMark,
  type WorkspaceSkillPlaces,
} from "@riziro/storage/skills";
import { createKeyedQueue } from "@riziro/storage/work";
import { assertWorkspaceThere, type WorkspaceStorage } from "@riziro/storage/workspaces";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { assertSafePathSegment, toSlugKey } from "@riziro/shared/paths";
import type { GlobalSkillOverride, WorkspaceSkillCopy } from "@riziro/shared/skills";
import type { Sessions } from "../../../workplace/sessions";
import { createSkillApprovals } from "./approvals";

export interface SkillsPorts {
  layout: Pick<
    ConfigLayout,
    | "globalSkillsDir"
    | "defaultSkillsDir"
    | "defaultSkillsHistoryDir"
    | "skillMigrationPath"
    | "dismissedSkillRemindersPath"
  >;
  /** The Skills that ship with the program. */
  builtinDirectory: string;
  /** Of the thread that looks at their folders. */
  threadProgram: string;
  sessions: Pick<Sessions, "listWorkspaces" | "approvals"> & {
    storageOf(workspace: AgentWorkspace): WorkspaceStorage;
  };
  dialogs: Pick<Dialogs, "openFiles" | "showMessage">;
  /** Every window must load them again. */
  skillsChanged(): void;
}

export type SkillStore = ReturnType<typeof createSkillStore>;

export interface WorkspaceSkillFolder extends FoundSkillFolder {
  mark: IdentifiedSkillMark;
  copy: WorkspaceSkillCopy;
}

export function createSkillStore(ports: SkillsPorts) {
  const { layout, sessions, skillsChanged } = ports;

  function workspaceOf(slug: string): AgentWorkspace {
    assertSafePathSegment(slug, "workspaceSlug");
    const workspace = sessions.listWorkspaces().find((other) => other.slug === slug);
    if (!workspace) throw new Error(`Agent 工作区不存在: ${slug}`);
    return workspace;
  }

  /** A project, and an agent at work in any workspace, may have put links there. */
  function placesOf(slug: string, mayBeAway = false): WorkspaceSkillPlaces & { runtimeFolder: string } {
    const storage = sessions.storageOf(workspaceOf(slug));
    if (!mayBeAway) assertWorkspaceThere(storage);
    const { mode, rootPath, configDir, runtimeDir } = storage;
    const at = (name: string) =>
      existsSync(rootPath) ? resolveWithoutLinks(rootPath, join(configDir, name)) : join(configDir, name);
    return {
      // Only who wants to know them is refused for such a link: what is decided lies elsewhere.
      get active() {
        return at("skills");
      },
      get inactive() {
        return at("skills-inactive");
      },
      linksWithin: mode === "project" ? rootPath : undefined,
      overridesPath: join(runtimeDir, "skill-overrides.json"),
      runtimeFolder: join(runtimeDir, "runtime-skills"),
    };
  }

  const globals = createGlobalSkills(layout.globalSkillsDir);
  const workspaces = createWorkspaceSkills({
    listWorkspaces: sessions.listWorkspaces,
    placesOf,
    defaults: () => unsaidStates(globals.list()),
  });
  const changes = createKeyedQueue();

  return {
    ports,
    workspaceOf,
    placesOf,
    workspaces,
    globals,
    approvals: createSkillApprovals(sessions, workspaceOf, workspaces),

    /** Nothing else changes Skills meanwhile. Whoever only reads never waits: what it sees is complete at any moment. */
    change<Result>(work: () => Result | Promise<Result>): Promise<Result> {
      return changes.run("", work).finally(skillsChanged);
    },
    settled: changes.settled,

    /** A Skill that was being replaced when the program was killed is whole again. */
    async settleReplacements(): Promise<void> {
      await globals.settle();
      for (const slug of workspaces.listSkillWorkspaceSlugs()) {
        try {
          const { active, inactive } = placesOf(slug);
          for (const folder of [active, inactive]) await settleReplacements(folder);
        } catch (error) {
          console.warn(`[Skill] 无法整理工作区的 Skill 目录 (${slug}):`, error);
        }
      }
    },

    foldersOf: (slug: string): WorkspaceSkillFolder[] => workspaces.skillFoldersOf(slug).map(identified),

    /** By slug, active ones first. */
    findFolder(workspaceSlug: string, skillSlug: string): FoundSkillFolder | undefined {
      const key = toSlugKey(assertSafePathSegment(skillSlug, "Skill slug"));
      return workspaces.skillFoldersOf(workspaceSlug).find(({ slug }) => toSlugKey(slug) === key);
    },

    /** Where a new Skill can lie. Nothing that is there, Skill or not, is ever replaced by one. */
    freePath(workspaceSlug: string, skillSlug: string, refusal: string): string {
      const { active, inactive } = placesOf(workspaceSlug);
      const [path, other] = [active, inactive].map((folder) => resolveInsideDirectory(folder, skillSlug, "Skill slug"));
      const key = toSlugKey(skillSlug);
      const isTaken = workspaces.skillFoldersOf(workspaceSlug).some(({ slug }) => toSlugKey(slug) === key);
      if (isTaken || existsSync(path!) || existsSync(other!)) throw new Error(refusal);
      return path!;
    },

    /** Skills that ship with the program are replaced with it, so a change would be lost. */
    findOwnGlobal(skillId: unknown): GlobalSkill {
      const skill = globals.find(skillId);
      if (skill.type !== "user-global") throw new Error(`内置 Skill 不能修改或删除，请先复制为自己的: ${skill.name}`);
      return skill;
    },

    /** Undefined puts the global Skill in force again. */
    setOverride(workspaceSlug: string, skillId: string, override: GlobalSkillOverride | undefined): void {
      const { [skillId]: _, ...others } = workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills;
      workspaces.writeWorkspaceSkillOverrides(workspaceSlug, {
        schemaVersion: 1,
        globalSkills: override ? { ...others, [skillId]: override } : others,
      });
    },
  };
}

function identified(folder: FoundSkillFolder): WorkspaceSkillFolder {
  const mark = identifySkill(folder.path, folder.look);
  return { ...folder, mark, copy: workspaceCopyOf(folder, mark) };
}
