/**
 * The Skills that ship with the program, and the user's copies of them. New ones are copied in and unchanged copies
 * follow the program; what the user has changed belongs to the user from then on.
 */
import { lstat, readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isNewerSkillVersion } from "@riziro/shared/skills";
import { errorCode, replaceFolder, settleReplacements } from "../files";
import { hashDirectoryContent, hasRecordedContent } from "./content-hash";
import { parseSkillVersion } from "./skill-files";
import { copySkillDirectory } from "./skill-folder";
import { exists, RENAMED_DEFAULT_SKILLS, renameDefaultSkill } from "./renamed-skills";
import { openSyncState, type DefaultSkillEntry } from "./sync-state";

interface DefaultSkillPlaces {
  /** The folder that ships with the program. */
  builtinDirectory: string;
  /** The user's copies. */
  directory: string;
  historyDirectory: string;
}

/** Brings the user's copies up to date. Never throws: each failure is logged, and the next start tries again. */
export async function seedDefaultSkills(places: DefaultSkillPlaces, renamed = RENAMED_DEFAULT_SKILLS): Promise<void> {
  try {
    const shipped = await readShippedSkills(places.builtinDirectory);
    if (!shipped) return console.info("[配置] 未找到内置 default-skills 目录，跳过");
    await settleReplacements(places.directory);

    const document = openSyncState(places.directory);
    const { state, value: entries } = document.read();
    if (state === "damaged") console.warn("[配置] 默认 Skill 同步状态不可读，将保护已有元 Skill");
    const before = JSON.stringify([...entries]);
    for (const pair of renamed) await renameDefaultSkill(pair, places, entries);
    for (const skill of shipped) {
      try {
        const entry = await syncSkill(skill, join(places.directory, skill.name), entries.get(skill.name));
        if (entry) entries.set(skill.name, entry);
      } catch (error) {
        console.error(`[配置] 同步默认 Skill 失败 (${skill.name})，跳过:`, error);
      }
    }
    if (JSON.stringify([...entries]) !== before) document.write(entries);
  } catch (error) {
    console.error("[配置] 同步默认 Skills 失败:", error);
  }
}

interface ShippedSkill {
  name: string;
  path: string;
  /** The hashes of this Skill's content in all releases. */
  releases: readonly string[];
}

async function readShippedSkills(builtinDirectory: string): Promise<ShippedSkill[] | undefined> {
  let entries;
  try {
    entries = await readdir(builtinDirectory, { withFileTypes: true });
  } catch (error) {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
  const releases = await readReleases(builtinDirectory);
  return entries
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => ({ name, path: join(builtinDirectory, name), releases: Object.values(releases[name] ?? {}) }));
}

/** For each Skill the hash of each version that was ever shipped. */
export async function readReleases(builtinDirectory: string): Promise<Record<string, Record<string, string>>> {
  try {
    return JSON.parse(await readFile(join(builtinDirectory, "releases.json"), "utf8"));
  } catch (error) {
    if (errorCode(error) === "ENOENT") return {};
    throw error;
  }
}

/** The Skill's new entry, or undefined when nothing is to be remembered. */
async function syncSkill(
  skill: ShippedSkill,
  copy: string,
  entry: DefaultSkillEntry | undefined,
): Promise<DefaultSkillEntry | undefined> {
  const shipped = { hash: await hashDirectoryContent(skill.path), version: parseSkillVersion(skill.path) };
  const managed = { owner: "managed", bundledHash: shipped.hash, bundledVersion: shipped.version } as const;
  const replace = (known?: string) =>
    replaceFolder(copy, (folder) => copySkillDirectory(skill.path, folder), {
      async lastLook() {
        // The user may be working on it right now.
        if (known && (await hashDirectoryContent(copy)) !== known) throw new Error("用户正在修改这个 Skill");
      },
    });

  if (!(await exists(copy))) {
    await replace();
    console.info(`[配置] 已同步默认 Skill: ${skill.name}`);
    return managed;
  }
  if (entry?.owner === "user-owned" && entry.bundledHash) return undefined;

  // A link leads to where the user works on the Skill.
  const hash = (await lstat(copy)).isDirectory() ? await hashDirectoryContent(copy) : undefined;
  // Also when the program was killed after it had copied and before it could remember that.
  if (hash === shipped.hash) return managed;
  const isRelease = hash !== undefined && skill.releases.includes(hash);

  if (entry?.owner !== "managed") {
    if (isRelease) {
      await replace(hash);
      console.info(`[配置] 已接管并升级历史内置 Skill: ${skill.name} (${shipped.version})`);
      return managed;
    }
    if (entry) return undefined;
    console.info(`[配置] 保留已有元 Skill（缺少可信内置基线）: ${skill.name}`);
    return { owner: "user-owned" };
  }
  if (!isRelease && (hash === undefined || !(await hasRecordedContent(copy, entry.bundledHash)))) {
    console.info(`[配置] 保留用户修改的元 Skill: ${skill.name}`);
    return { ...entry, owner: "user-owned" };
  }
  const version = parseSkillVersion(copy);
  if (!isNewerSkillVersion(shipped.version, version)) return undefined;
  await replace(hash);
  console.info(`[配置] 已升级默认 Skill: ${skill.name} (${version} → ${shipped.version})`);
  return managed;
}
