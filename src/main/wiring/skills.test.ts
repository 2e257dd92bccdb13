import { chmodSync, existsSync, readFileSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { fileAt, startTestSessions } from "./test-sessions";

/** As other agent tools have them: a text with name and description, scripts beside it, and no card. */
function commonSkillAt(folder: string, name = "weekly") {
  fileAt(
    join(folder, "SKILL.md"),
    `---\nname: ${name}\ndescription: 写周报\nlicense: MIT\n---\n\n运行 scripts/run.sh\n`,
  );
  chmodSync(fileAt(join(folder, "scripts/run.sh"), "#!/bin/sh\necho ok\n"), 0o755);
}

async function startWithSkill() {
  const host = await startTestSessions();
  const { slug } = await host.defaultWorkspace();
  const folder = join(host.layout.agentWorkspacesDir, slug);
  commonSkillAt(join(folder, "skills/weekly"));
  return { ...host, slug, folder, skill: join(folder, "skills/weekly") };
}

test("a Skill is listed, switched off and on, and its files are edited", async () => {
  const { page, slug, folder, skill, root } = await startWithSkill();
  const list = () => page.call("agent:get-skills", slug);
  const [before] = await list();
  expect(before).toMatchObject({ slug: "weekly", description: "写周报", enabled: true, needsCardReminder: true });
  await page.call("agent:toggle-skill", slug, "weekly", false);
  expect(await list()).toEqual([{ ...before, enabled: false, actualSource: "none" }]);
  expect(existsSync(join(folder, "skills-inactive/weekly/SKILL.md"))).toBe(true);
  await expect(page.call("agent:toggle-skill", slug, "weekly", false)).rejects.toThrow("工作区 Skill 不存在: weekly");
  await page.call("agent:toggle-skill", slug, "Weekly", true);

  const files = await page.call("agent:list-skill-files", slug, "weekly");
  expect(files).toMatchObject([{ name: "scripts", children: [{ name: "run.sh", isText: true }] }]);
  await page.call("agent:write-skill-file", slug, "weekly", "scripts/run.sh", "#!/bin/sh\necho better\n");
  expect(statSync(join(skill, "scripts/run.sh")).mode & 0o100).toBeTruthy();
  await page.call("agent:write-skill-content", slug, "weekly", "# 没有开头的几行\n");
  expect(readFileSync(join(skill, "SKILL.md"), "utf8")).toBe("# 没有开头的几行\n");

  symlinkSync(root, join(skill, "out"));
  for (const [path, refusal] of [
    ["skill.MD", "SKILL.md 由专用接口管理"],
    [".source.json", "由 Riziro 管理"],
    ["out/settings.json", "禁止通过软链接访问 Skill 目录外"],
    ["../other/SKILL.md", "禁止访问 Skill 目录外"],
  ]) {
    await expect(page.call("agent:write-skill-file", slug, "weekly", path!, "")).rejects.toThrow(refusal);
    await expect(page.call("agent:delete-skill-entry", slug, "weekly", path!)).rejects.toThrow(refusal);
  }

  const target = { scope: "workspace", workspaceSlug: slug, skillSlug: "weekly" } as const;
  await page.call("agent:resolve-skill-card-reminder", target, "dismiss");
  expect((await list())[0]).not.toHaveProperty("needsCardReminder");
  await page.call("agent:resolve-skill-card-reminder", target, "create");
  expect(await page.call("agent:read-skill-card", slug, "weekly")).toMatchObject({ present: true, doctor: [] });
});
