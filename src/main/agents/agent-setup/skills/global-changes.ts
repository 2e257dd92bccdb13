/** What a person does with the global Skills. A failure leaves folders, index and every workspace as they were. */
import { randomUUID } from "node:crypto";
import { removeFolder, replaceFolder } from "@riziro/storage/files";
import {
  AWAITS_PERSON,
  buildGlobalSkillRecord,
  copySkillDirectory,
  describeSkill,
  GLOBAL_BOOKKEEPING,
  markOfCopy,
  patchSkillManifest,
  readSkillText,
  writeInitialCard,
  writeSourceMark,
  type GlobalSkill,
} from "@riziro/storage/skills";
import type { GlobalSkillDeleteBlockers, GlobalSkillRecord, WorkspaceSkillCopyResult } from "@riziro/shared/messages";
import { assertSafePathSegment, toSlugKey } from "@riziro/shared/paths";
import {
  isNewerSkillVersion,
  isReplacementOf,
  nextSkillVersion,
  parseFrontmatterFields,
  withFrontmatter,
  type GlobalSkillOverride,
  type StoredGlobalSkill,
} from "@riziro/shared/skills";
import type { SkillStore } from "./store";
import { replacedBy } from "./switching";
import { letTextSpeak, writeSkillText } from "./texts";

/**
 * Creates, saves, copies and deletes global Skills. Changes to a global Skill are written into a
 * folder that globals.put hands out, along with the matching record. An edit for one workspace
 * leaves the global folder alone: it goes to that workspace's active copy, or a copy is made
 * first, and an override ties the copy to the global Skill. Deletion goes by the same overrides
 * and copies, and is refused while a workspace still uses the global Skill itself.
 */
const FIRST_VERSION = "1.0.0";

export function createGlobalChanges(store: SkillStore) {
  const { workspaces, globals, approvals } = store;

  function freeSlug(given: unknown): string {
    const label = "global Skill slug";
    // Checked on both sides of the trim: first because the value may be no string at all, then
    // because the trimmed slug is the one that gets used.
    const slug = assertSafePathSegment(assertSafePathSegment(given, label).trim(), label);
    globals.assertSlugFree(slug);
    return slug;
  }

  async function create(given: {
    slug: string;
    name: string;
    description: string;
    content: string;
    /** The Skill had no card before either, and the person is asked whether it is to have one. */
    isImported: boolean;
  }): Promise<GlobalSkillRecord> {
    const slug = freeSlug(given.slug);
    const [name, description] = [given.name.trim(), given.description.trim()];
    if (!name) throw new Error("全局 Skill 名称不能为空");
    const fields = { name, ...(description && { description }), version: FIRST_VERSION };
    const now = new Date().toISOString();
    const record: StoredGlobalSkill = {
      schemaVersion: 1,
      skillId: randomUUID(),
      slug,
      type: "user-global",
      ...fields,
      createdAt: now,
      updatedAt: now,
    };
    return shown(
      await globals.put(record, async (folder) => {
        // Empty content becomes a heading with the name. The frontmatter takes the same fields as
        // the record, so the two agree from the start.
        await writeSkillText(folder, withFrontmatter(given.content.trim() || `# ${name}\n`, fields));
        if (!given.isImported) writeInitialCard(folder);
      }),
    );
  }

  async function saveGlobal(skillId: string, content: string): Promise<GlobalSkillRecord> {
    // What the person has changed is no longer what a promotion has left.
    const { path, promotedFrom: _, ...before } = store.findOwnGlobal(skillId);
    const given = parseFrontmatterFields(content);
    const next = nextSkillVersion(before.version);
    // The text may raise the version but not hold it back. If the next version after 1.0.0 is
    // 1.0.1, a text that says 1.2.0 keeps it, and one that still says 1.0.0 gets 1.0.1.
    const version = given.version && isNewerSkillVersion(given.version, next) ? given.version : next;
    // A text without a name gets the slug as its name, not the former name. A missing description
    // is taken from the record.
    const { name = before.slug, description = before.description } = given;
    const record = {
      ...before,
      name,
      ...(description && { description }),
      version,
      updatedAt: new Date().toISOString(),
    };
    return shown(
      await globals.put(record, async (folder) => {
        // Only the text is new, so the other files have to be brought over from the present folder
        // before it is written.
        await copySkillDirectory(path, folder, { exclude: GLOBAL_BOOKKEEPING, keepsLinks: true });
        await writeSkillText(folder, withFrontmatter(content, { name, ...(description && { description }), version }));
        // These fields come from the former folder, not from the text written just above.
        letTextSpeak(folder, parseFrontmatterFields(readSkillText(path)));
      }),
    );
  }

  // Expects an override that names a replacement copy; the id is asserted, not checked.
  function resultOf(
    skill: GlobalSkill,
    workspaceSlug: string,
    override: GlobalSkillOverride,
  ): WorkspaceSkillCopyResult {
    const state = { enabledInWorkspace: false, replacedInWorkspace: true, sourceStatus: "available" };
    return {
      skill: { ...shown(skill), ...state, actualSource: "workspace" },
      workspaceSlug,
      workspaceSkillSlug: skill.slug,
      workspaceSkillId: override.replacementWorkspaceSkillId!,
      override,
    };
  }

  /** The workspace's copy stands in for the global Skill there. It may have another text from the start. */
  async function copyToWorkspace(skillId: string, workspaceSlug: string, content?: string) {
    const skill = globals.find(skillId);
    const path = store.freePath(workspaceSlug, skill.slug, `当前工作区已存在同名 Skill: ${skill.slug}`);
    const mark = markOfCopy(skill);
    const override = replacedBy(skill.slug, mark.workspaceSkillId);
    // The override is set in the commit step, so that it belongs to the same replacement as the
    // folder it points to.
    await replaceFolder(
      path,
      async (folder) => {
        await copySkillDirectory(skill.path, folder, { exclude: GLOBAL_BOOKKEEPING });
        // Compared with undefined, so that an empty text still takes the place of the copied one.
        if (content !== undefined) await writeSkillText(folder, content);
        writeSourceMark(folder, mark);
      },
      { commit: () => store.setOverride(workspaceSlug, skillId, override) },
    );
    // Has to follow the replacement, because the approval covers what the folder holds at this
    // moment. Outside projects it does nothing.
    await approvals.allow(workspaceSlug, { slug: skill.slug, path });
    return resultOf(skill, workspaceSlug, override);
  }

  async function saveToWorkspace(skillId: string, workspaceSlug: string, content: string) {
    if (!workspaceSlug) throw new Error("workspaceSlug 不能为空");
    const skill = globals.find(skillId);
    const key = toSlugKey(skill.slug);
    // The slug alone would also match a Skill of the workspace's own, so the mark must name this
    // global Skill as its source. An inactive copy does not count. Without a match a new copy is
    // made, with the given text.
    const copy = store
      .foldersOf(workspaceSlug)
      .find(({ slug, isActive, mark }) => isActive && toSlugKey(slug) === key && mark.sourceSkillId === skillId);
    if (!copy) return copyToWorkspace(skillId, workspaceSlug, content);
    const before = workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills[skillId];
    const override = replacedBy(copy.slug, copy.mark.workspaceSkillId, before);
    // Read before the edit, as the only way back if the override cannot be stored.
    const text = readSkillText(copy.path);
    await approvals.whileEditing(workspaceSlug, copy, async () => {
      await writeSkillText(copy.path, content);
      try {
        store.setOverride(workspaceSlug, skillId, override);
      } catch (error) {
        // With the former text back and the error passed on, whileEditing does not reach its
        // renewal, and the earlier approval stays as it was.
        await writeSkillText(copy.path, text);
        throw error;
      }
    });
    return resultOf(skill, workspaceSlug, override);
  }

  async function copyToUser(skillId: string, newSlug?: string): Promise<GlobalSkillRecord> {
    const source = globals.find(skillId);
    // A Skill "notes" becomes "notes-copy" when no slug is given, and that one must be free as
    // well.
    const slug = freeSlug(newSlug ?? `${source.slug}-copy`);
    const text = withFrontmatter(readSkillText(source.path), { name: slug });
    const { description } = parseFrontmatterFields(text);
    // The order of the spreads matters: the new name and slug come after the record built from the
    // source's folder and win over it.
    const record: StoredGlobalSkill = {
      ...buildGlobalSkillRecord(source.path, randomUUID(), "user-global", {
        sourceSkillId: source.skillId,
        sourceSkillType: source.type,
        sourceVersion: source.version,
        copiedAt: new Date().toISOString(),
      }),
      ...(description && { description }),
      name: slug,
      slug,
      ...(source.awaitsPerson && { awaitsPerson: true }),
      ...(source.onlyWhereChosen && { onlyWhereChosen: true }),
    };
    // To an agent it says the same: where the other one still waits for the person, it does too.
    workspaces.decideEverywhere(record.skillId, (_, { [skillId]: ofSource }) => {
      if (ofSource?.disabledReason === AWAITS_PERSON.disabledReason) return AWAITS_PERSON;
      // Where the source is limited to chosen workspaces, the copy is enabled in those that had
      // enabled the source. Elsewhere no decision is given.
      return source.onlyWhereChosen && ofSource?.enabled ? { enabled: true } : undefined;
    });
    // Comes after the decisions, so that the copy does not turn up in a workspace that has not yet
    // been told to let it wait.
    return shown(
      await globals.put(record, async (folder) => {
        await copySkillDirectory(source.path, folder, { exclude: GLOBAL_BOOKKEEPING });
        await writeSkillText(folder, text);
        // The card may say otherwise who the Skill is, and has the first word.
        if (describeSkill(source.path).manifest) patchSkillManifest(folder, { name: null, slug: null });
      }),
    );
  }

  // Gives each listed workspace one state, and the first match wins: a copy in its place, switched
  // off, hidden by a Skill of the same slug, otherwise enabled. Only the last one blocks deletion,
  // so a workspace that has never decided anything about the Skill can block it too.
  function deleteBlockersOf(skillId: string): GlobalSkillDeleteBlockers {
    const skill = globals.find(skillId);
    const references = workspaces.listSkillWorkspaceSlugs().map((workspaceSlug) => {
      const override = workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills[skillId];
      const copies = workspaces.listWorkspaceSkillCopies(workspaceSlug);
      const copy = copies.find((other) => isReplacementOf(skillId, override, other));
      const workspaceName = store.workspaceOf(workspaceSlug).name;
      return {
        workspaceSlug,
        workspaceName,
        ...(copy
          ? { ...USES.replaced, workspaceSkillId: copy.workspaceSkillId }
          : override?.enabled === false
            ? USES.disabled
            : copies.some(({ slug }) => toSlugKey(slug) === toSlugKey(skill.slug))
              ? USES.hidden
              : USES.enabled),
      };
    });
    return { skillId, skillType: skill.type, references };
  }

  async function remove(skillId: string, confirmation: unknown): Promise<void> {
    const { path, ...record } = store.findOwnGlobal(skillId);
    const users = deleteBlockersOf(skillId).references.filter(({ blocksDeletion }) => blocksDeletion);
    if (users.length > 0) {
      const names = users.map(({ workspaceName }) => workspaceName).join("、");
      throw new Error(`仍有 ${users.length} 个工作区正在使用该全局 Skill：${names}。请先逐工作区停用或切换为副本。`);
    }
    // Asked for after the check for users, and bound to the one Skill: for the id "abc" it must be
    // "delete:abc".
    if (confirmation !== `delete:${skillId}`) throw new Error("删除全局 Skill 需要二次确认；删除全局定义不可撤销。");
    await removeFolder(path, () => {
      // Putting the record back is listed before anything is removed, so a failure in the first
      // step is undone as well.
      const undo: (() => void)[] = [() => globals.addToIndex(record)];
      try {
        globals.removeFromIndex(skillId);
        for (const slug of workspaces.listSkillWorkspaceSlugs()) {
          const before = workspaces.readWorkspaceSkillOverrides(slug);
          // Workspaces without an entry for this Skill are not written at all.
          if (!Object.hasOwn(before.globalSkills, skillId)) continue;
          // Listed before the write, with all overrides as they were, so that a write that fails
          // is restored too.
          undo.push(() => workspaces.writeWorkspaceSkillOverrides(slug, before));
          store.setOverride(slug, skillId, undefined);
        }
      } catch (error) {
        for (const step of undo) {
          // Each step has its own try: one that fails must not keep the remaining workspaces from
          // being restored.
          try {
            step();
          } catch (failure) {
            console.error("[全局 Skill] 删除失败后无法恢复原状:", failure);
          }
        }
        // The first error goes on to removeFolder, which would otherwise take the step as done.
        throw error;
      }
    });
  }

  return {
    create,
    saveGlobal,
    saveToWorkspace,
    copyToUser,
    // Leaves out the content parameter: a copy with another text is made through saveToWorkspace.
    copyToWorkspace: (skillId: string, workspaceSlug: string) => copyToWorkspace(skillId, workspaceSlug),
    deleteBlockersOf,
    remove,
  };
}

/**
 * Takes off the folder's path, which the callers' record does not carry.
 */
const shown = ({ path: _, ...record }: GlobalSkill): GlobalSkillRecord => record;

/** How a workspace stands to a global Skill. */
const USES = {
  replaced: {
    status: "replaced-by-workspace-copy",
    actualSource: "workspace",
    reason: "workspace-copy-replacement",
    blocksDeletion: false,
  },
  disabled: { status: "disabled", actualSource: "none", reason: "disabled-in-workspace", blocksDeletion: false },
  hidden: {
    status: "workspace-only",
    actualSource: "workspace",
    reason: "workspace-local-skill",
    blocksDeletion: false,
  },
  enabled: { status: "enabled", actualSource: "global", reason: "active-global-skill", blocksDeletion: true },
} as const;
