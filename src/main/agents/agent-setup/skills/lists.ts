/** The Skills as a workspace's page lists them. */
import { createSkillHashes, describeSkill, parseSkillVersion, type SkillSourceMark } from "@riziro/storage/skills";
import type { GlobalSkillRecord, WorkspaceSkill } from "@riziro/shared/messages";
import { isNewerSkillVersion, isReplaced, isReplacementOf } from "@riziro/shared/skills";
import type { CardReminders } from "./card-reminders";
import { faultTexts } from "./offered/notice";
import { readSkillFacts } from "./offered/skill-facts";
import type { SkillStore, WorkspaceSkillFolder } from "./store";

export type SkillLists = ReturnType<typeof createSkillLists>;

export function createSkillLists(store: SkillStore, reminders: CardReminders) {
  const { workspaces, globals, approvals } = store;
  const hashOf = createSkillHashes();

  /** With the state that each has in the workspace. */
  function listGlobalSkills(workspaceSlug?: string): GlobalSkillRecord[] {
    // Without a workspace there are no overrides and no copies, so each Skill below comes out as
    // enabled, with the global one as its source.
    const overrides = workspaceSlug ? workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills : {};
    const copies = workspaceSlug ? workspaces.listWorkspaceSkillCopies(workspaceSlug) : [];
    // Undefined when a workspace is given, which also turns `needsCard` off: this function asks
    // for missing cards just in the list without a workspace.
    const dismissed = workspaceSlug ? undefined : reminders.dismissed();
    return globals.list().map(({ path, ...skill }) => {
      const { skillId, type, source } = skill;
      const override = overrides[skillId];
      const copy = copies.find((other) => isReplacementOf(skillId, override, other));
      const enabledInWorkspace = override?.enabled ?? true;
      const needsCard = dismissed && type === "user-global" && !describeSkill(path).hasManifest;
      // A copy that replaces the Skill decides first, whatever the switch says: with a copy and an
      // override of `enabled: false`, `enabledInWorkspace` is false and `actualSource` is
      // "workspace"; without the copy it would be "none".
      return {
        ...skill,
        ...source,
        enabledInWorkspace,
        replacedInWorkspace: isReplaced(override),
        sourceStatus: copy?.sourceStatus ?? "available",
        actualSource: copy ? "workspace" : enabledInWorkspace ? "global" : "none",
        ...(copy && { workspaceSkillId: copy.workspaceSkillId }),
        ...(override?.replacementWorkspaceSkillSlug && { replacementForSkillId: skillId }),
        ...(needsCard && !dismissed.has(reminders.keyOf("global", skillId)) && { needsCardReminder: true }),
      };
    });
  }

  // Compares the version that the origin has now with the one noted at import; when none was
  // noted, the empty string stands in for it. An origin that no longer has the Skill offers no
  // update.
  function hasUpdate({ slug }: WorkspaceSkillFolder, source: NonNullable<WorkspaceSkill["importSource"]>): boolean {
    try {
      const origin = store.findFolder(source.sourceWorkspaceSlug, slug);
      return origin !== undefined && isNewerSkillVersion(parseSkillVersion(origin.path), source.sourceVersion ?? "");
    } catch {
      return false; // That workspace is gone, or its project is away.
    }
  }

  async function describe(workspaceSlug: string, folders: readonly WorkspaceSkillFolder[]): Promise<WorkspaceSkill[]> {
    const dismissed = reminders.dismissed();
    // Undefined where nothing needs the person's approval, and then no Skill is marked as awaiting
    // it.
    const allowed = await approvals.allowedAmong(workspaceSlug, folders);
    const described = folders.map(async (folder): Promise<WorkspaceSkill> => {
      const { slug, path, isActive, isLink, copy, mark } = folder;
      // Takes these four out of the copy, so that the spread below does not pass them on. The name
      // is set anew from the slug, and gives way to one in the frontmatter, which is spread after
      // it.
      const { scope: _, name: __, path: ___, version: ____, ...place } = copy;
      const { frontmatter, hasManifest } = describeSkill(path);
      const importSource = importSourceOf(mark);
      const isOutdated = importSource && hasUpdate(folder, importSource);
      // The hash is worked out just for outdated Skills, as it takes a look at the folder's
      // content. If it differs from the one noted at import, the Skill was edited here, and an
      // update would lose that. A mark that holds no hash differs from any real one, so it counts
      // as edited.
      const losesChanges = isOutdated && (await hashOf(path)) !== mark.importedHash;
      const { fault } = await readSkillFacts(folder);
      const reminder = reminders.keyOf("workspace", copy.workspaceSkillId, workspaceSlug);
      return {
        ...place,
        name: slug,
        ...frontmatter,
        enabled: isActive,
        actualSource: isActive ? "workspace" : "none",
        ...(importSource && { importSource, hasUpdate: isOutdated }),
        ...(losesChanges && { losesChanges }),
        ...(!hasManifest && !isLink && !dismissed.has(reminder) && { needsCardReminder: true }),
        ...(allowed && !allowed.has(path) && { awaitsApproval: true }),
        ...(fault && { fault: faultTexts[fault] }),
      };
    });
    // Keeps the order of the folders; if one description rejects, so does the whole list.
    return Promise.all(described);
  }

  return {
    listGlobalSkills,

    async skillAt(workspaceSlug: string, skillSlug: string): Promise<WorkspaceSkill> {
      // Filtered first, so that the other folders are not described for nothing. If two folders
      // share the slug, the first one is taken.
      const folders = store.foldersOf(workspaceSlug).filter(({ slug }) => slug === skillSlug);
      const [skill] = await describe(workspaceSlug, folders);
      if (!skill) throw new Error(`Skill 不存在: ${workspaceSlug}/${skillSlug}`);
      return skill;
    },

    /** The workspace's own Skills, and then all global ones. */
    async listWorkspaceSkills(workspaceSlug: string): Promise<WorkspaceSkill[]> {
      const own = await describe(workspaceSlug, store.foldersOf(workspaceSlug));
      const shared = listGlobalSkills(workspaceSlug).map((skill): WorkspaceSkill => {
        // The records come without their path, so it is looked up again to read the frontmatter.
        const { group, icon } = describeSkill(globals.pathOf(skill.skillId, skill.type)).frontmatter;
        const enabled = skill.enabledInWorkspace === true;
        return {
          slug: skill.slug,
          name: skill.name,
          version: skill.version,
          ...(skill.description && { description: skill.description }),
          ...(group && { group }),
          ...(icon && { icon }),
          enabled,
          actualSource: enabled ? "global" : "none",
          sourceSkillId: skill.skillId,
          sourceSkillType: skill.type,
          sourceVersion: skill.version,
          sourceStatus: "available",
        };
      });
      return [...own, ...shared];
    },
  };
}

function importSourceOf(mark: SkillSourceMark): WorkspaceSkill["importSource"] {
  const { workspaceSkillId, sourceWorkspaceSlug, sourceWorkspaceName, importedAt = "", sourceVersion } = mark;
  // The source's slug is what makes a Skill an imported one; without it, `describe` leaves out
  // `importSource` and does not look for an update.
  if (!sourceWorkspaceSlug) return undefined;
  return {
    ...(workspaceSkillId && { workspaceSkillId }),
    sourceWorkspaceSlug,
    sourceWorkspaceName: sourceWorkspaceName ?? sourceWorkspaceSlug,
    importedAt,
    ...(sourceVersion && { sourceVersion }),
  };
}
