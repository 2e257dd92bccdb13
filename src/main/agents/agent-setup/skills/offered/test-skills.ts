import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { SkillSet } from "@riziro/shared/skills";
import { onTestFinished } from "vitest";

export const skillText = (description: string, body = "正文", ...lines: string[]) =>
  ["---", `description: ${description}`, ...lines, "---", body].join("\n");

/** Folders of Skills, by slug and then by file. A text alone is the SKILL.md. */
export function writeSkills(skills: Record<string, string | Record<string, string>>) {
  const root = mkdtempSync(join(tmpdir(), "riziro-skills-"));
  // Links to a turn's copies are still written when the turn has long been equipped.
  onTestFinished(() => rm(root, { recursive: true, force: true, maxRetries: 5 }));
  const slugs = Object.keys(skills);
  const folders = Object.entries(skills).map(([slug, files]) => {
    // As the folders of global Skills, whose names are their own.
    const folder = join(root, "skills", `folder-of-${slug}`);
    for (const [name, text] of Object.entries(typeof files === "string" ? { "SKILL.md": files } : files)) {
      mkdirSync(dirname(join(folder, name)), { recursive: true });
      writeFileSync(join(folder, name), text);
    }
    return folder;
  });
  const set = (): SkillSet => ({
    path: "",
    diagnostics: [],
    skills: slugs.map((slug, place) => ({
      slug,
      name: slug,
      version: "1.0.0",
      path: folders[place]!,
      scope: "workspace",
      actualSource: "workspace",
      workspaceSkillId: slug,
    })),
  });
  return { root, folders, set, runtimeFolder: join(root, "runtime-skills") };
}
