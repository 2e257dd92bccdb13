import type { WorkspaceSkill } from "@riziro/shared/messages";
import type { SkillSet } from "@riziro/shared/skills";
import type { FolderLook } from "@riziro/storage/skills";

interface FoundSkillSet extends SkillSet {
  /** By path, what was just found in the folders of the person's own Skills. Those of a project need a look of their own. */
  looks?: ReadonlyMap<string, FolderLook>;
  /** By path, the hash of what the person has allowed. Missing where all Skills are their own. */
  allowed?: ReadonlyMap<string, string> | undefined;
}

/** What turns, and whoever else only reads, need of the Skills. */
export interface Skills {
  /** Those of a workspace that agents may have: its own, which win, and the global ones that are on. */
  skillSetOf(workspaceSlug: string): Promise<FoundSkillSet>;
  /**
   * As long as it is the same, so is that set, and all that lies in its folders. It costs the host next to nothing.
   * Undefined when nobody can tell without a look.
   */
  stateOf(workspaceSlug: string): Promise<string | undefined>;
  /** For copies that turns read, and that can be made again. */
  runtimeFolderOf(workspaceSlug: string): string;
  /** All that a workspace's page shows. */
  listWorkspaceSkills(workspaceSlug: string): Promise<WorkspaceSkill[]>;
  /** The shipped Skills are there, and what an earlier version kept is in its present place. Costs nothing again. */
  ensureReady(): Promise<void>;
}
