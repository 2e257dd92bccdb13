/*
 * Pins down the rules of the Skill list: rivals, sections, search and import. The first two tests
 * work on three shared Skills and on variants spread from them, so that a single changed field
 * decides the outcome.
 */
import type { WorkspaceSkill } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { importable, matches, rivalOf, sectionsOf } from "./skill-list";

/**
 * Has no `sourceSkillId`, so nothing ties it to `global`; the equal slug makes the two rivals.
 */
const own = { slug: "report", name: "周报", enabled: true, workspaceSkillId: "w" };
const global: WorkspaceSkill = {
  slug: "report",
  name: "Report",
  enabled: true,
  sourceSkillId: "g",
  sourceSkillType: "user-global",
};
const builtin: WorkspaceSkill = { ...global, slug: "pdf", sourceSkillId: "b", sourceSkillType: "builtin-meta" };

test("a Skill's rival is another one of its name that is on, and no copy of it", () => {
  expect(rivalOf([own, global, builtin], own)).toBe(global);
  expect(rivalOf([own, global], global)).toBe(own);
  expect(rivalOf([own, { ...global, enabled: false }], own)).toBeUndefined();
  // Slug and `enabled` match `global`, and the keys `workspace:w` and `global:g` differ, so the
  // shared source "g" alone rules the rival out.
  const copy = { ...own, sourceSkillId: "g", sourceSkillType: "user-global" as const };
  expect(rivalOf([copy, global], copy)).toBeUndefined();
});

test("the sections stand in their order, without empty ones; a copy belongs to its workspace", () => {
  const copy = { ...own, sourceSkillId: "b", sourceSkillType: "builtin-meta" as const };
  expect(sectionsOf([builtin, copy])).toEqual([
    { title: "工作区 Skills", skills: [copy] },
    { title: "元 Skills", skills: [builtin] },
  ]);
});

test("the search looks at name, slug and description", () => {
  const skill = { name: "周报", slug: "Weekly", description: "每周五" };
  // " weekly " finds "Weekly": neither case nor outer spaces count.
  expect(["周报", " weekly ", "周五", "月"].map((search) => matches(skill, search))).toEqual([true, true, true, false]);
});

test("only what the workspace has not is offered for import", () => {
  const groups = [
    { workspaceSlug: "a", workspaceName: "甲", skills: [own, builtin] },
    { workspaceSlug: "b", workspaceName: "乙", skills: [own] },
  ];
  // "report" is installed, so the first group keeps only "pdf" and the second, left empty, drops
  // out.
  expect(importable(groups, [global])).toEqual([{ ...groups[0], skills: [builtin] }]);
});
