/** A Skill's card, SKILL.json: what the Skill is called, when it fits and what it needs. Every field is optional. */
export interface SkillManifest {
  schemaVersion: number;
  slug?: string;
  name?: string;
  description?: string;
  version?: string;
  interface?: {
    displayName?: string;
    shortDescription?: string;
    defaultPrompt?: string;
    /** A path inside the Skill's folder. */
    icon?: string;
    brandColor?: string;
  };
  policy?: {
    /** False: the Skill is used only when the user names it. */
    implicit?: boolean;
    surfaces?: readonly SkillManifestSurface[];
  };
  triggers?: { keywords?: readonly string[]; excludeKeywords?: readonly string[] };
  dependencies?: {
    toolGroups?: readonly string[];
    tools?: readonly string[];
    mcpServers?: readonly string[];
    commands?: readonly string[];
  };
  requires?: { hostClasses?: readonly string[] };
  provenance?: { kind: SkillProvenanceKind; id?: string; contentHash?: string };
}

export const SKILL_MANIFEST_SCHEMA_VERSION = 1;

export const SKILL_MANIFEST_SURFACES = ["desktop", "cli", "kelvo"] as const;
type SkillManifestSurface = (typeof SKILL_MANIFEST_SURFACES)[number];

export const SKILL_PROVENANCE_KINDS = ["bundled", "user", "imported"] as const;
type SkillProvenanceKind = (typeof SKILL_PROVENANCE_KINDS)[number];

export interface SkillManifestIssue {
  code: string;
  severity: "error" | "warning";
  /** Where in the card, such as `interface.brandColor`. */
  field?: string;
  message: string;
}

/** What a card says about when to recommend its Skill and what must be there for it. */
export interface SkillRoutingHints {
  keywords?: readonly string[];
  excludeKeywords?: readonly string[];
  implicit?: boolean;
  requiredTools?: readonly string[];
  requiredMcpServers?: readonly string[];
  requiredToolGroups?: readonly string[];
}

export function skillManifestToRoutingHints(manifest: SkillManifest | undefined): SkillRoutingHints {
  const { triggers = {}, policy = {}, dependencies = {} } = manifest ?? {};
  return {
    ...(triggers.keywords && { keywords: triggers.keywords }),
    ...(triggers.excludeKeywords && { excludeKeywords: triggers.excludeKeywords }),
    ...(policy.implicit !== undefined && { implicit: policy.implicit }),
    ...(dependencies.tools && { requiredTools: dependencies.tools }),
    ...(dependencies.mcpServers && { requiredMcpServers: dependencies.mcpServers }),
    ...(dependencies.toolGroups && { requiredToolGroups: dependencies.toolGroups }),
  };
}
