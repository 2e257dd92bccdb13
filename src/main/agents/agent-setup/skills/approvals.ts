/** A project's Skills arrive by clone and pull. Each waits until the person has allowed exactly what it holds. */
import { createSkillHashes, describeSkill, type FoundSkillFolder, type WorkspaceSkills } from "@riziro/storage/skills";
import type { AgentWorkspace, ProjectClaim } from "@riziro/shared/messages";
import type { Sessions } from "../../../workplace/sessions";

type SkillPlace = Pick<FoundSkillFolder, "slug" | "path">;

export function createSkillApprovals(
  { approvals }: Pick<Sessions, "approvals">,
  workspaceOf: (slug: string) => AgentWorkspace,
  { skillFoldersOf }: Pick<WorkspaceSkills, "skillFoldersOf">,
) {
  const hashOf = createSkillHashes();

  /** Undefined when it cannot be read whole: nobody could say what they allow. */
  async function claimOf(skill: SkillPlace): Promise<ProjectClaim | undefined> {
    const hash = await hashOf(skill.path);
    return hash ? claimOn(skill, hash) : undefined;
  }

  function claimOn({ slug, path }: SkillPlace, hash: string): ProjectClaim {
    const { name, description } = describeSkill(path);
    const about = `${slug}（${name}）：${description.slice(0, 300)}`.replace(/\s+/g, " ");
    return { kind: "skill", value: `${about} · SHA-256 ${hash}` };
  }

  approvals.addSource(async ({ slug }) => {
    try {
      return (await Promise.all(skillFoldersOf(slug).map(claimOf))).filter((claim) => claim !== undefined);
    } catch (error) {
      console.warn(`[Skill] 无法读取项目的 Skill (${slug}):`, error);
      return [];
    }
  });

  /**
   * The Skills that agents may have, by path with the hash of what they hold. Undefined outside projects: all of them.
   */
  async function allowedAmong(
    workspaceSlug: string,
    skills: readonly SkillPlace[],
  ): Promise<ReadonlyMap<string, string> | undefined> {
    const workspace = workspaceOf(workspaceSlug);
    if (!workspace.rootPath) return undefined;
    const looked = skills.map(async (skill): Promise<[string, string][]> => {
      const hash = await hashOf(skill.path);
      return hash && approvals.isApproved(workspace, claimOn(skill, hash)) ? [[skill.path, hash]] : [];
    });
    return new Map((await Promise.all(looked)).flat());
  }

  /** For what the person has just put there themselves. */
  async function allow(workspaceSlug: string, skill: SkillPlace): Promise<void> {
    const workspace = workspaceOf(workspaceSlug);
    const claim = workspace.rootPath ? await claimOf(skill) : undefined;
    if (claim) approvals.approve(workspace, claim);
  }

  return {
    allowedAmong,
    allow,

    /** The rest of the application holds only what the person trusts. */
    async assertAllowed(workspaceSlug: string, skill: SkillPlace): Promise<void> {
      const allowed = await allowedAmong(workspaceSlug, [skill]);
      if (!allowed || allowed.has(skill.path)) return;
      throw new Error(`Skill「${skill.slug}」来自项目，内容还没有得到你的确认。请先查看项目的请求`);
    },

    /** A Skill that was allowed stays so through a change that the person makes; any other one goes on waiting. */
    async whileEditing<Result>(
      workspaceSlug: string,
      skill: SkillPlace,
      edit: () => Result | Promise<Result>,
    ): Promise<Result> {
      const workspace = workspaceOf(workspaceSlug);
      if (!workspace.rootPath) return edit();
      const before = await claimOf(skill);
      const wasAllowed = before !== undefined && approvals.isApproved(workspace, before);
      const result = await edit();
      if (wasAllowed) {
        approvals.withdraw(workspace, before);
        await allow(workspaceSlug, skill);
      }
      return result;
    },
  };
}
