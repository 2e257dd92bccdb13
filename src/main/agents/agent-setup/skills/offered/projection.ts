/**
 * The Skills of a turn, copied into a folder that never changes: whoever edits a Skill meanwhile changes the next turn.
 * The same Skills with the same content always lie in the same folder.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, readdir, readlink, rm, stat, symlink, utimes, writeFile } from "node:fs/promises";
import { dirname, join, relative, resolve } from "node:path";
import { diskReason, replaceFolder, settleReplacements } from "@riziro/storage/files";
import {
  copySkillDirectory,
  GLOBAL_BOOKKEEPING,
  hashSkillDirectory,
  resolveInsideDirectory,
  SOURCE_MARK_FILE,
} from "@riziro/storage/skills";
import type { GatheredSkill } from "./gather";
import { readSkillBody } from "./skill-text";
import type { ProjectedSkill } from "./snapshot";

interface SkillToProject extends Omit<GatheredSkill, "facts"> {
  skill: ProjectedSkill;
}

/** Conversations of the last days name files in them. */
const KEPT_MS = 7 * 24 * 60 * 60 * 1000;
const TOUCHED_EVERY_MS = 60 * 60 * 1000;
const NOT_PROJECTED = [SOURCE_MARK_FILE, ...GLOBAL_BOOKKEEPING, ".git"];

export function createSkillProjections() {
  /** Nothing in them is flushed, so those of an earlier run may be incomplete, and are built anew. */
  const ready = new Map<string, Promise<void>>();
  const tidied = new Map<string, Promise<void>>();
  const touchedAt = new Map<string, number>();
  let upkeep = Promise.resolve();

  /** Renews the folder's time, so that its age tells since when nobody needs it. */
  async function touch(path: string): Promise<void> {
    const now = Date.now();
    if (now - (touchedAt.get(path) ?? 0) < TOUCHED_EVERY_MS) return;
    await utimes(path, new Date(), new Date());
    touchedAt.set(path, now);
  }

  async function build(runtimeFolder: string, name: string, skills: readonly SkillToProject[]): Promise<void> {
    if (!tidied.has(runtimeFolder)) tidied.set(runtimeFolder, settleReplacements(runtimeFolder));
    await tidied.get(runtimeFolder);
    await replaceFolder(join(runtimeFolder, name), (folder) => fill(folder, name, skills), { isCache: true });
    // One tidying runs after the other, and no turn waits for them.
    upkeep = upkeep
      .then(async () => {
        await syncFlatAliases(runtimeFolder, name, new Set(skills.map(({ skill }) => skill.slug)));
        await pruneExpired(runtimeFolder);
      })
      // The workspace may have been deleted meanwhile.
      .catch((error: unknown) => console.warn("[全局 Skill] 清理过期 runtime projection 失败:", error));
  }

  return {
    /** The folder's path. It has the form of a Claude plugin. */
    async ensure(runtimeFolder: string, skills: readonly SkillToProject[]): Promise<string> {
      const lines = skills.map(({ entry: { slug, path, version }, hash }) => `${slug}:${path}:${version}:${hash}`);
      const name = createHash("sha256").update(lines.sort().join("\n")).digest("hex").slice(0, 16);
      const path = join(runtimeFolder, name);
      let building = ready.get(path);
      if (building) await building;
      if (!building || !existsSync(path)) {
        building = build(runtimeFolder, name, skills);
        ready.set(path, building);
        building.catch(() => ready.delete(path));
        await building;
      }
      await touch(path);
      return path;
    },
    /** For one that was ensured before. */
    async isThere(path: string): Promise<boolean> {
      if (!existsSync(path)) return false;
      await touch(path);
      return true;
    },
    /** Resolves when nothing is tidied up any more. */
    settled: () => upkeep,
  };
}

async function fill(folder: string, name: string, skills: readonly SkillToProject[]): Promise<void> {
  const rootPath = join(folder, "skills");
  await mkdir(join(folder, ".claude-plugin"));
  await mkdir(rootPath);
  for (const { skill, entry, hash, isOfProject } of skills) {
    const copy = resolveInsideDirectory(rootPath, skill.slug, "runtime Skill slug");
    const text = join(copy, "SKILL.md");
    await copySkillDirectory(dirname(skill.filePath), copy, { exclude: NOT_PROJECTED });
    if (isOfProject && (await hashSkillDirectory(copy)) !== hash) {
      throw new Error(`项目里的 Skill「${skill.slug}」刚刚被改动，新的内容还没有得到你的确认`);
    }
    const body = await readSkillBody(isOfProject ? text : skill.filePath).catch(() => "");
    const isShipped = entry.scope === "global" && entry.sourceSkillType === "builtin-meta";
    await writeFile(text, projectedText(skill, body, isShipped));
  }
  const plugin = { name: `riziro-skills-${name}`, version: "1.0.0" };
  await writeFile(join(folder, ".claude-plugin", "plugin.json"), JSON.stringify(plugin));
  const listed = skills.map(({ entry: { path: _, ...entry } }) => entry);
  await writeFile(join(folder, "runtime-manifest.json"), JSON.stringify({ schemaVersion: 1, skills: listed }));
}

/**
 * Only what the product understands. A runtime would follow the rest of a header, and some keys make it run commands
 * without anybody being asked.
 */
function projectedText(skill: ProjectedSkill, body: string, isShipped: boolean): string {
  const header = {
    name: skill.slug,
    description: skill.description,
    ...(skill.disableModelInvocation && { "disable-model-invocation": true }),
  };
  const original = dirname(skill.filePath);
  const advice = isShipped ? howToOwnIt(original, skill.slug) : whereItIsKept(original);
  return `---\n${JSON.stringify(header)}\n---\n${body}\n\n${advice}\n`;
}

/** An agent that improves the Skill, or installs what its scripts need, would do so in a copy that is soon gone. */
const whereItIsKept = (original: string) =>
  `这个文件夹是本轮使用的副本，改动不会保留。要改进这个 Skill，请改原件 \`${original}\`，下一轮起生效；脚本需要的依赖也装在那里，并从那里运行。`;

/** The original is replaced with the program. A workspace's own Skill wins over a global one of its name. */
const howToOwnIt = (original: string, slug: string) =>
  `这个文件夹是本轮使用的副本，改动不会保留。原件 \`${original}\` 随 Riziro 更新，会被替换，不要改它。要改进这个 Skill，请把原件复制到当前工作区的 Skills 目录，文件夹取名 \`${slug}\`，在那里改，它会代替原件；脚本需要的依赖可以装在原件里，并从那里运行。`;

const ofProjection = /^[0-9a-f]{16}([\\/]skills[\\/][^\\/]+)?$/;

/** Older conversations know a Skill's files as `<runtime folder>/<slug>/…`. */
async function syncFlatAliases(runtimeFolder: string, current: string, slugs: ReadonlySet<string>): Promise<void> {
  const taken = new Set<string>();
  for (const entry of await readdir(runtimeFolder, { withFileTypes: true })) {
    const alias = join(runtimeFolder, entry.name);
    try {
      const goal = entry.isSymbolicLink() && relative(runtimeFolder, resolve(runtimeFolder, await readlink(alias)));
      const isStale = goal && ofProjection.test(goal) && !(goal.startsWith(current) && slugs.has(entry.name));
      if (isStale) await rm(alias);
      else taken.add(entry.name);
    } catch (error) {
      console.warn(`[全局 Skill] 清理扁平兼容路径失败: ${alias}`, error);
    }
  }
  const failures: unknown[] = [];
  for (const slug of slugs) {
    if (taken.has(slug)) continue;
    const target = join(runtimeFolder, current, "skills", slug);
    await symlink(target, join(runtimeFolder, slug), "junction").catch((error: unknown) => failures.push(error));
  }
  // Some disks know no links, and then none of them can be made.
  if (failures.length > 0) {
    console.warn(`[全局 Skill] ${failures.length} 个扁平兼容路径没能创建: ${diskReason(failures[0])}`);
  }
}

async function pruneExpired(runtimeFolder: string): Promise<void> {
  for (const entry of await readdir(runtimeFolder, { withFileTypes: true })) {
    if (!entry.isDirectory() || !ofProjection.test(entry.name)) continue;
    const folder = join(runtimeFolder, entry.name);
    try {
      if ((await stat(folder)).mtimeMs < Date.now() - KEPT_MS) await rm(folder, { recursive: true, force: true });
    } catch (error) {
      console.warn(`[全局 Skill] 清理过期 runtime projection 失败: ${folder}`, error);
    }
  }
}
