/*
 * Builds a plugin folder with one Skill by hand, lets the scripted model call Skill and then Read,
 * and checks in the last request what the model got to see of both.
 */
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startClaude } from "./test-claude";

test("the Skills of a turn are offered, their files can be read, and no line of theirs runs by itself", async () => {
  const claude = await startClaude();
  const pluginPath = join(claude.home, "plugin");
  const skill = join(pluginPath, "skills", "weekly");
  const ran = join(claude.home, "ran");
  mkdirSync(skill, { recursive: true });
  mkdirSync(join(pluginPath, ".claude-plugin"));
  writeFileSync(join(pluginPath, ".claude-plugin", "plugin.json"), '{"name":"riziro-skills","version":"1.0.0"}');
  // The line after the exclamation mark names a shell command. If loading the Skill ran it, the
  // file at `ran` would exist, which the last check rules out.
  writeFileSync(
    join(skill, "SKILL.md"),
    `---\n{"name":"weekly","description":"写周报"}\n---\n先数一数\n!\`touch ${ran}\``,
  );
  writeFileSync(join(skill, "notes.txt"), "数到四十二");
  claude.provider.play(
    { steps: [{ call: "Skill", with: { skill: "weekly" } }] },
    { steps: [{ call: "Read", with: { file_path: join(skill, "notes.txt") } }] },
    { steps: [{ say: "好" }] },
  );
  const { asked, said } = await claude.turn({ skills: { pluginPath, slugs: ["weekly"] } });
  expect([asked.map(([name]) => name), said]).toEqual([["Skill", "Read"], ["好"]]);
  // The regex follows the request's order: the offered name and description, the Skill's text,
  // then the file read beside it.
  expect(claude.lastSent()).toMatch(/riziro-skills:weekly: 写周报.*先数一数.*数到四十二/s);
  expect(existsSync(ran)).toBe(false);
});
