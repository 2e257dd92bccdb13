/*
 * Makes one test for each shipped Skill folder, holding its card and frontmatter to fixed rules
 * and its content hash to the one recorded for its version.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { isPresetToolName } from "@riziro/shared/product-tools";
import { expect, test } from "vitest";
import { hashDirectoryContent, parseSkillMdFrontmatter, parseSkillVersion, readSkillManifest } from ".";

const shipped = join(import.meta.dirname, "../../../../shipped/default-skills");
/**
 * Plain files such as releases.json are dropped, or they would be tested as Skills.
 */
const names = readdirSync(shipped, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? entry.name : []));

test.each(names)("the default Skill %s is complete, and a changed one has a new version", async (name) => {
  const skill = join(shipped, name);
  const { manifest, issues } = readSkillManifest(skill);
  // Warnings fail here too. A missing card gives no issues, so only the slug check below catches
  // it.
  expect(issues).toEqual([]);
  expect(manifest?.slug).toBe(name);
  for (const tool of manifest?.dependencies?.tools ?? []) expect(isPresetToolName(tool), tool).toBe(true);
  // An extra field fails as well, and both description phrases must stand on one line.
  expect(parseSkillMdFrontmatter(skill)).toEqual({
    name: expect.any(String),
    group: expect.any(String),
    version: expect.any(String),
    description: expect.stringMatching(/Use when: .+不适用: /),
  });

  // Users get a Skill anew only with a new version, and old releases are recognised by these hashes.
  const releases = JSON.parse(readFileSync(join(shipped, "releases.json"), "utf8"));
  const release = { [parseSkillVersion(skill)]: await hashDirectoryContent(skill) };
  // Other versions may stay in the record, since only this version's hash is compared.
  expect(releases[name], "raise the version and add this line to default-skills/releases.json").toMatchObject(release);
});
