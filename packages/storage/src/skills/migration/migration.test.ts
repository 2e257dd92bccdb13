/*
 * Runs the migration and the global Skill store on real folders under the temporary directory,
 * because what counts is which files end up where. The first test lays out shipped Skills, default
 * Skills and two workspaces, migrates twice and compares folders, marks, overrides and state. The
 * second ships one Skill in two versions, then makes a write fail and removes an index entry to
 * see the store recover.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { createGlobalSkills, createWorkspaceSkills, runSkillSystemMigration } from "..";

/**
 * The body decides whether two Skills are the same: a copy with version 0.9.0 and an equal body
 * still counts as untouched below.
 */
const text = (body: string, version = "1.0.0") => `---\nname: x\nversion: ${version}\n---\n${body}\n`;

test("copies of earlier versions find their place, once, and nothing of them is lost", async () => {
  const root = mkdtempSync(join(tmpdir(), "riziro-skills-"));
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => {
    vi.restoreAllMocks();
    rmSync(root, { recursive: true, force: true });
  });
  const at = (...names: string[]) => join(root, ...names);
  function skill(folder: string, body: string, mark?: object, version?: string) {
    mkdirSync(at(folder), { recursive: true });
    writeFileSync(at(folder, "SKILL.md"), text(body, version));
    if (mark) writeFileSync(at(folder, ".source.json"), JSON.stringify(mark));
  }
  const markOf = (folder: string) => JSON.parse(readFileSync(at(folder, ".source.json"), "utf8"));

  // Only plans differs between the program and the default Skills, so it is the one that must
  // become a global Skill.
  for (const name of ["pdf", "docx", "xlsx", "pptx", "plans"]) {
    skill(`program/${name}`, name);
    skill(`masters/${name}`, name === "plans" ? "我的计划" : name);
  }
  const ofMaster = (masterSlug: string) => ({ sourceKind: "master", masterSlug });
  // One folder for each outcome: pdf is untouched and on, docx is untouched and off without a
  // mark, xlsx is changed, pptx-old names a default Skill that does not exist, and weekly has
  // neither a mark nor a shipped namesake.
  skill("w/skills/pdf", "pdf", ofMaster("pdf"), "0.9.0");
  skill("w/skills-inactive/docx", "docx");
  skill("w/skills/xlsx", "改过的", ofMaster("xlsx"));
  skill("w/skills/pptx-old", "谁的", ofMaster("gone"));
  skill("w/skills/weekly", "周报");

  const globals = createGlobalSkills(at("global-skills"));
  await globals.syncBuiltinGlobalSkills(at("program"));
  const placesOf = (slug: string) => ({
    active: at(slug, "skills"),
    inactive: at(slug, "skills-inactive"),
    overridesPath: at(slug, "overrides.json"),
  });
  const listWorkspaces = () => [{ slug: "w" }, { slug: "broken" }] as AgentWorkspace[];
  const workspaces = createWorkspaceSkills({ listWorkspaces, placesOf });
  const migrate = () =>
    runSkillSystemMigration({
      statePath: at("state.json"),
      masterDirectory: at("masters"),
      globals,
      workspaces,
      placesOf,
      isProject: () => false,
    });

  // A different Skill already lies where this copy would be retired to, so this workspace fails
  // while w goes through.
  skill("broken/skills/pdf", "pdf", ofMaster("pdf"));
  skill("broken/.migration-backup/retired-skills/active/pdf", "anders");
  const first = await migrate();
  // The three are pdf, docx and xlsx of w, the unknown one is pptx-old, and the legacy master is
  // plans.
  expect(first).toMatchObject({ migrated: 3, unknown: 1, legacyMasters: 1 });
  expect(first.failed).toEqual(["broken: 历史 Skill 退休目标已存在且正文不一致: pdf"]);
  expect(globals.list()[0]).toMatchObject({ slug: "plans", type: "user-global" });

  expect(readdirSync(at("w/skills")).sort()).toEqual(["pptx-old", "weekly", "xlsx"]);
  expect(existsSync(at("w/.migration-backup/retired-skills/inactive/docx/SKILL.md"))).toBe(true);
  expect(readFileSync(at("w/.migration-backup/skills/skills/pdf/SKILL.md"), "utf8")).toBe(text("pdf", "0.9.0"));
  expect(workspaces.readWorkspaceSkillOverrides("w").globalSkills).toMatchObject({
    "builtin-pdf": { enabled: true },
    "builtin-docx": { enabled: false, disabledReason: "legacy-meta-copy" },
    "builtin-xlsx": { enabled: false, replacementWorkspaceSkillSlug: "xlsx", disabledReason: "modified-legacy-copy" },
  });
  expect(markOf("w/skills/pptx-old")).toMatchObject({ sourceStatus: "uncertain-legacy-copy" });
  expect(existsSync(at("w/skills/weekly/.source.json"))).toBe(false);

  // With the obstacle gone, the second run retires the one copy that was left. Its override was
  // set before the failure, but its mark has no sourceSkillId, so it is not taken for done.
  rmSync(at("broken/.migration-backup/retired-skills"), { recursive: true });
  const overrides = readFileSync(at("w/overrides.json"), "utf8");
  expect(await migrate()).toEqual({ migrated: 1, unknown: 0, legacyMasters: 0, failed: [] });
  // Equal to the letter: the finished workspace was left alone.
  expect(readFileSync(at("w/overrides.json"), "utf8")).toBe(overrides);
  expect(JSON.parse(readFileSync(at("state.json"), "utf8"))).toMatchObject({ schemaVersion: 3, status: "completed" });
  expect(dirname(globals.list()[0]!.path)).toBe(at("global-skills/user"));
});

test("a shipped Skill follows the program, and a crash in the middle of a change is mended", async () => {
  const root = mkdtempSync(join(tmpdir(), "riziro-skills-"));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const globals = createGlobalSkills(join(root, "global"));
  const ship = (version: string) => {
    mkdirSync(join(root, "program/pdf"), { recursive: true });
    writeFileSync(join(root, "program/pdf/SKILL.md"), text("pdf", version));
    return globals.syncBuiltinGlobalSkills(join(root, "program"));
  };
  // The second version is lower on purpose: the store takes what the program ships, even if that
  // is a step back.
  for (const version of ["2.0.0", "1.0.0"]) {
    await ship(version);
    expect(globals.list()).toMatchObject([{ skillId: "builtin-pdf", slug: "pdf", version }]);
  }
  const record = globals.find("builtin-pdf");
  await expect(
    globals.put({ ...record, version: "9.0.0" }, () => Promise.reject(new Error("磁盘已满"))),
  ).rejects.toThrow("磁盘已满");
  // The copy failed before anything took the old folder's place, so its text is still that of
  // version 1.0.0.
  expect(readFileSync(join(record.path, "SKILL.md"), "utf8")).toBe(text("pdf"));

  // Now the index lacks an entry whose folder is still there, as after a crash between the two
  // changes. settle brings it back from the folder.
  globals.removeFromIndex("builtin-pdf");
  await globals.settle();
  expect(globals.list()).toMatchObject([{ skillId: "builtin-pdf", version: "1.0.0" }]);
  // Nothing of the failed put lies beside it, either.
  expect(readdirSync(join(root, "global/builtin"))).toEqual(["builtin-pdf"]);
});
