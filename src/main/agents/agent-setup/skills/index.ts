/**
 * Skills: folders with a SKILL.md. A workspace's own wins over a global one of the same name. Changes wait for each
 * other in `store.ts`; reading never waits. Turns get copies that nobody changes, with a header of our own: a runtime
 * runs commands that a foreign one names.
 */
import type { PageMessages } from "@riziro/desktop";
import {
  createFolderStates,
  isSkillMigrationNeeded,
  runSkillSystemMigration,
  seedDefaultSkills,
} from "@riziro/storage/skills";
import { nameSome } from "@riziro/shared";
import { mergeSkillSets } from "@riziro/shared/skills";
import { createCardReminders } from "./card-reminders";
import type { Skills } from "./interface";
import { registerSkillHandlers } from "./handlers";
import { mergeGlobalSkills, mergeWorkspaceSkills } from "./foreign-skills";
import { createSkillLists } from "./lists";
import { registerMasterSkillHandlers } from "./master-skills";
import { registerSkillFileHandlers } from "./skill-files";
import { migrateRoutingSidecars } from "./offered/routing-migration";
import { createSkillStore, type SkillsPorts } from "./store";

export type * from "./interface";

interface SkillsFeature extends Skills {
  /** Resolves when no change is under way. */
  settled(): Promise<void>;
  registerHandlers(messages: PageMessages): void;
  /** Skills that were unpacked from another computer's, for one workspace and for all. Answers what is new. */
  merge(
    workspaceSlug: string,
    unpacked: string,
    options: Parameters<typeof mergeWorkspaceSkills>[3],
  ): Promise<string[]>;
  mergeGlobal(unpacked: string, context: Parameters<typeof mergeGlobalSkills>[2]): Promise<string[]>;
}

/** Each try may change something, and then every window asks for the Skills anew. */
const PAUSE_MS = 60_000;

export function createSkills(ports: SkillsPorts): SkillsFeature {
  const store = createSkillStore(ports);
  const { workspaces, globals, approvals } = store;
  const reminders = createCardReminders(ports.layout.dismissedSkillRemindersPath);
  const lists = createSkillLists(store, reminders);
  const folderStateOf = createFolderStates(ports.threadProgram);

  async function prepare(): Promise<void> {
    await store.settleReplacements();
    const kept: string[] = [];
    const failed = await globals.syncBuiltinGlobalSkills(ports.builtinDirectory, {
      switchLike: (skillId, other) =>
        workspaces.decideEverywhere(skillId, (_, decided) => ({ enabled: decided[other]?.enabled ?? true })),
      kept: (name) => kept.push(`「${name}」`),
    });
    if (kept.length > 0) {
      const title = "改动过的内置 Skill 有了新版本";
      const text = `${nameSome(kept, "个 Skill")}在这里被改动过。改动过的已留作你自己的全局 Skill，继续使用；停用或删除它，就改用新版本。`;
      void ports.dialogs.showMessage({ kind: "info", title, text }).catch(() => {});
    }
    const { skillMigrationPath: statePath, defaultSkillsDir: masterDirectory } = ports.layout;
    const isProject = (slug: string) => store.workspaceOf(slug).storageMode === "project";
    const { placesOf } = store;
    if (isSkillMigrationNeeded(statePath)) {
      await runSkillSystemMigration({ statePath, masterDirectory, globals, workspaces, placesOf, isProject });
    }
    // Only now: the migration knows old copies by what the default Skills were until then.
    await seedDefaultSkills({
      builtinDirectory: ports.builtinDirectory,
      directory: masterDirectory,
      historyDirectory: ports.layout.defaultSkillsHistoryDir,
    });
    // A project's files are changed by nobody but those who work on it.
    const own = workspaces.listSkillWorkspaceSlugs().filter((slug) => !isProject(slug));
    const ofUser = globals.list().filter(({ type }) => type === "user-global");
    await migrateRoutingSidecars([...ofUser, ...own.flatMap(usableFoldersOf)].map(({ path }) => path));
    if (failed.length > 0) throw new Error(`没能更新内置 Skill: ${failed.join("、")}`);
  }

  /** Whoever opens the workspace's Skills learns what is wrong there. */
  function usableFoldersOf(slug: string) {
    try {
      return workspaces.skillFoldersOf(slug);
    } catch (error) {
      console.warn(`[Skill] 无法读取工作区的 Skill (${slug}):`, error);
      return [];
    }
  }

  let ready: Promise<void> | undefined;
  let nextTryAt = Infinity;
  /** What is there already can be used after a failure too, and who needs it after a pause tries again. */
  function ensureReady(): Promise<void> {
    if (performance.now() >= nextTryAt) ready = undefined;
    if (ready) return ready;
    nextTryAt = Infinity;
    return (ready = store.change(prepare).catch((error: unknown) => {
      console.error("[全局 Skill] 没能准备好全局 Skill，稍后使用时再试:", error);
      nextTryAt = performance.now() + PAUSE_MS;
    }));
  }

  return {
    ensureReady,
    // Half of the shipped ones would pass for the list, and the others for news.
    async listWorkspaceSkills(workspaceSlug) {
      await ensureReady();
      return lists.listWorkspaceSkills(workspaceSlug);
    },
    runtimeFolderOf: (workspaceSlug) => store.placesOf(workspaceSlug).runtimeFolder,

    async skillSetOf(workspaceSlug) {
      await ensureReady();
      const folders = store.foldersOf(workspaceSlug);
      const allowed = await approvals.allowedAmong(workspaceSlug, folders);
      const set = mergeSkillSets({
        overrides: workspaces.readWorkspaceSkillOverrides(workspaceSlug),
        local: folders.flatMap(({ isActive, copy, path }) => (isActive && (allowed?.has(path) ?? true) ? copy : [])),
        localAll: folders.map(({ copy }) => copy),
        globals: globals.list(),
      });
      if (allowed) return { ...set, allowed };
      return { ...set, looks: new Map(folders.flatMap(({ path, look }) => (look ? [[path, look]] : []))) };
    },

    async stateOf(workspaceSlug) {
      const { active, inactive, overridesPath } = store.placesOf(workspaceSlug);
      const state = await folderStateOf([
        { path: active, depth: Infinity, followsLinks: true },
        { path: inactive, depth: 2, followsLinks: true },
        { path: ports.layout.globalSkillsDir, depth: Infinity },
        { path: overridesPath, depth: 0 },
      ]);
      const allowed = ports.sessions.approvals.allowedIn(store.workspaceOf(workspaceSlug));
      return state && [state, ...allowed.flatMap(({ kind, value }) => (kind === "skill" ? value : []))].join("\n");
    },

    settled: store.settled,
    async merge(workspaceSlug, unpacked, options) {
      await ensureReady();
      return store.change(() => mergeWorkspaceSkills(store, workspaceSlug, unpacked, options));
    },
    async mergeGlobal(unpacked, context) {
      await ensureReady();
      return store.change(() => mergeGlobalSkills(store, unpacked, context));
    },
    registerHandlers(messages) {
      registerSkillHandlers(messages, { store, lists, reminders, ensureReady });
      registerSkillFileHandlers(messages, store);
      registerMasterSkillHandlers(messages, store);
    },
  };
}
