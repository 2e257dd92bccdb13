/*
 * Checks which Skills a workspace ends up with when the global ones and its own are merged, and
 * what is reported on the way. Each case states only what differs from a single global Skill `g`
 * with the slug `pdf`. It is judged by the loaded paths, in their order, and by the diagnostics;
 * `/global/` or `/own/` in a path tells which side won.
 */
import { expect, test } from "vitest";
import {
  mergeSkillSets,
  type GlobalSkillOverride,
  type LocatedGlobalSkill,
  type SkillSetParts,
  type WorkspaceSkillCopy,
} from "./skill-set";

/**
 * The path holds the id and not the slug, so two global Skills of the same name can be told apart
 * in the result.
 */
const globalSkill = (skillId: string, slug: string): LocatedGlobalSkill => ({
  skillId,
  slug,
  name: slug,
  version: "1.0.0",
  type: "user-global",
  path: `/global/${skillId}`,
});
/**
 * Without a `sourceSkillId` the copy belongs to no global Skill, and no override holds it back.
 */
const copy = (workspaceSkillId: string, slug: string, sourceSkillId?: string): WorkspaceSkillCopy => ({
  workspaceSkillId,
  slug,
  name: slug,
  version: "1.0.0",
  path: `/own/${slug}`,
  scope: "workspace",
  actualSource: "workspace",
  ...(sourceSkillId && { sourceSkillId }),
});

const replaced = { enabled: false, replacementWorkspaceSkillSlug: "pdf" };
const cases: {
  case: string;
  globals?: LocatedGlobalSkill[];
  local?: WorkspaceSkillCopy[];
  inactive?: WorkspaceSkillCopy[];
  override?: GlobalSkillOverride;
  paths: string[];
  /**
   * Left out where nothing may be reported: the test then expects an empty list.
   */
  diagnostics?: [code: string, message: string][];
}[] = [
  { case: "a global Skill is on until it is switched off", paths: ["/global/g"] },
  { case: "one that is off is simply absent", override: { enabled: false }, paths: [] },
  {
    case: "the workspace's Skill of the same name wins",
    local: [copy("w", "PDF")],
    paths: ["/own/PDF"],
    diagnostics: [["workspace-slug-conflict", "工作区 Skill 与全局 Skill 同名，已按工作区优先加载: pdf"]],
  },
  {
    case: "the first of two global ones wins",
    globals: [globalSkill("g", "pdf"), globalSkill("h", "Pdf")],
    paths: ["/global/g"],
    diagnostics: [["workspace-slug-conflict", "重复全局 Skill 已忽略: Pdf"]],
  },
  {
    case: "only the copy that stands in for a global Skill is loaded",
    local: [copy("w", "pdf", "g"), copy("v", "pdf-old", "g"), copy("u", "other")],
    override: { ...replaced, replacementWorkspaceSkillId: "w" },
    paths: ["/own/pdf", "/own/other"],
  },
  {
    case: "a copy of a global Skill that is on again rests",
    local: [copy("w", "pdf", "g")],
    override: { enabled: true },
    paths: ["/global/g"],
  },
  {
    case: "a copy that is switched off is not missing",
    inactive: [copy("w", "pdf", "g")],
    override: replaced,
    paths: [],
  },
  {
    case: "a copy that is gone is reported",
    override: { ...replaced, replacementWorkspaceSkillId: "w" },
    paths: [],
    diagnostics: [["replacement-missing", "工作区副本不存在或已禁用，原全局 Skill 仍保持禁用: pdf"]],
  },
];

test.each(cases)(
  "$case",
  ({ globals = [globalSkill("g", "pdf")], local = [], inactive = [], override, ...expected }) => {
    // Copies that are switched off go into `localAll` but not into `local`. That difference keeps
    // them from being loaded and also from being reported as gone.
    const parts: SkillSetParts = {
      overrides: { schemaVersion: 1, globalSkills: override ? { g: override } : {} },
      local,
      localAll: [...local, ...inactive],
      globals,
    };
    const { skills, diagnostics } = mergeSkillSets(parts);
    expect(skills.map(({ path }) => path)).toEqual(expected.paths);
    expect(diagnostics.map(({ code, message }) => [code, message])).toEqual(expected.diagnostics ?? []);
  },
);
