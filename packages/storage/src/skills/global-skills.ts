/**
 * The Skills that all workspaces share: those that ship with the program and the person's own. Each lies in a folder
 * named after its id, with a record of ours in it; an index tells which there are, and in which order.
 */
import { existsSync } from "node:fs";
import { cp, readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { isRecord } from "@riziro/shared";
import { assertSafePathSegment, isSafePathSegment, toSlugKey } from "@riziro/shared/paths";
import type { GlobalSkillType, LocatedGlobalSkill, SkillOrigin, StoredGlobalSkill } from "@riziro/shared/skills";
import {
  atomicWriteFile,
  atomicWriteFileSync,
  createJsonDocument,
  errorCode,
  fileStamp,
  readPlainFileSync,
  renamePatiently,
  replaceFolder,
  settleReplacements,
} from "../files";
import {
  FORMER_GLOBAL_RECORD_FILE,
  GLOBAL_BOOKKEEPING,
  GLOBAL_RECORD_FILE,
  hashDirectoryContent,
  listDirectoryContent,
} from "./content-hash";
import { readReleases } from "./default-skills";
import { describeSkill, isSkillFolder } from "./skill-files";
import { copySkillDirectory, resolveInsideDirectory } from "./skill-folder";

export type GlobalSkill = StoredGlobalSkill & LocatedGlobalSkill;

export type GlobalSkills = ReturnType<typeof createGlobalSkills>;

interface SyncPorts {
  /** Two ids of global Skills: the first is to be off wherever the second one is. */
  switchLike(skillId: string, other: string): void;
  /** What was changed in a shipped Skill is now in force in its place. */
  kept(name: string): void;
}

const FOLDERS = { "user-global": "user", "builtin-meta": "builtin" } as const satisfies Record<GlobalSkillType, string>;
const TYPES = Object.keys(FOLDERS) as GlobalSkillType[];
const builtinId = (slug: string) => `builtin-${slug}`;

type IndexEntry = Pick<StoredGlobalSkill, "skillId" | "slug" | "type" | "version">;

/** Anything else in the index says nothing, and must not keep the others from being found. */
const isEntryOf = (skillId: string, entry: unknown) =>
  isSafePathSegment(skillId) &&
  isRecord(entry) &&
  entry.skillId === skillId &&
  TYPES.some((type) => type === entry.type);

export function createGlobalSkills(directory: string) {
  const index = createJsonDocument<{ skills: Record<string, IndexEntry> }>({
    path: join(directory, "index.json"),
    initial: () => ({ skills: {} }),
    parse(stored) {
      if (!isRecord(stored) || !isRecord(stored.skills)) throw new Error("no index of global Skills");
      const entries = Object.entries(stored.skills).filter(([skillId, entry]) => isEntryOf(skillId, entry));
      return { skills: Object.fromEntries(entries) as Record<string, IndexEntry> };
    },
  });
  const records = new Map<string, { stamp: string; record: StoredGlobalSkill }>();

  const pathOf = (skillId: string, type: GlobalSkillType) =>
    resolveInsideDirectory(join(directory, FOLDERS[type]), skillId, "global skillId");

  /** Undefined when there is none, or none that can be used. */
  function readGlobalSkillRecord(skillId: string, type: GlobalSkillType): StoredGlobalSkill | undefined {
    const folder = pathOf(skillId, type);
    const path = globalRecordIn(folder, skillId);
    const stamp = fileStamp(path);
    if (stamp === undefined) return undefined;
    const known = records.get(path);
    if (known?.stamp === stamp) return known.record;
    try {
      const stored: unknown = JSON.parse(readPlainFileSync(path, 64 * 1024).toString());
      if (!isRecord(stored) || typeof stored.slug !== "string" || typeof stored.version !== "string") return undefined;
      const record = { name: stored.slug, ...stored, skillId, type } as StoredGlobalSkill;
      records.set(path, { stamp, record });
      return record;
    } catch (error) {
      console.warn(`[全局 Skill] 无法读取账本: ${path}`, error);
      return undefined;
    }
  }

  const located = (record: StoredGlobalSkill): GlobalSkill => ({
    ...record,
    path: pathOf(record.skillId, record.type),
  });

  /** The person's own come first: where a shipped one gets the same name later, theirs stays in force. */
  function list(): GlobalSkill[] {
    const entries = Object.values(index.read().value.skills);
    return TYPES.flatMap((type) =>
      entries.flatMap((entry) => {
        const record = entry.type === type && readGlobalSkillRecord(entry.skillId, type);
        return record ? located(record) : [];
      }),
    );
  }

  function find(skillId: unknown): GlobalSkill {
    const skill = list().find((other) => other.skillId === skillId);
    if (!skill) throw new Error(`全局 Skill 不存在: ${String(skillId)}`);
    return skill;
  }

  function assertSlugFree(slug: string): void {
    const key = toSlugKey(slug);
    if (list().some((other) => toSlugKey(other.slug) === key)) throw new Error(`全局 Skill slug 已存在: ${slug}`);
  }

  function addToIndex({ skillId, slug, type, version }: StoredGlobalSkill): void {
    const { skills } = index.read().value;
    index.write({ skills: { ...skills, [skillId]: { skillId, slug, type, version } } });
  }

  function removeFromIndex(skillId: string): void {
    const { [skillId]: _, ...skills } = index.read().value.skills;
    index.write({ skills });
  }

  /** Puts the Skill in its place with record and index, or leaves all as it was. `fill` gets the new folder. */
  async function put(record: StoredGlobalSkill, fill: (folder: string) => Promise<void>): Promise<GlobalSkill> {
    const write = async (folder: string) => {
      await fill(folder);
      await atomicWriteFile(join(folder, GLOBAL_RECORD_FILE), textOf(record));
    };
    await replaceFolder(pathOf(record.skillId, record.type), write, { commit: () => addToIndex(record) });
    return located(record);
  }

  /** The person has switched it on, so it no longer waits for them; or its promotion has come to its end. */
  function settleMark(skillId: string, mark: "awaitsPerson" | "promotedFrom"): void {
    const { path, [mark]: _, ...record } = find(skillId);
    atomicWriteFileSync(join(path, GLOBAL_RECORD_FILE), textOf(record));
  }

  /**
   * What was changed in the folder of a shipped Skill goes on as the person's own, and wins over the shipped one of its
   * name. Answers the files that were only put beside the Skill's own: they stay there.
   */
  async function keepChanged(
    { path, ...record }: GlobalSkill,
    release: string | undefined,
    shipped: string,
    ports: SyncPorts | undefined,
  ): Promise<string[]> {
    // Nobody can tell any more what an unknown version held, and without its text it is no Skill.
    if (!release || !isSkillFolder(path)) return [];
    const hash = await hashDirectoryContent(path);
    if (hash === release) return [];
    const ofSkill = await listDirectoryContent(shipped);
    if ((await hashDirectoryContent(path, ofSkill)) === release) {
      return (await listDirectoryContent(path)).filter((file) => !ofSkill.includes(file));
    }
    const skillId = `${record.slug}-${hash.slice(0, 16)}`;
    // The program was killed before it could go on.
    if (readGlobalSkillRecord(skillId, "user-global")) return [];
    const source = { sourceSkillId: record.skillId, sourceSkillType: record.type, sourceVersion: record.version };
    const copiedAt = new Date().toISOString();
    const own = buildGlobalSkillRecord(path, skillId, "user-global", { ...source, copiedAt });
    const taken = new Set(list().flatMap(({ type, slug }) => (type === "user-global" ? toSlugKey(slug) : [])));
    const isTaken = taken.has(toSlugKey(record.slug));
    const slug = isTaken ? skillId : record.slug;
    // Two of the same kind would get into each other's way, so the second one waits until the person wants it. The first
    // one is off where the shipped one was, from the moment in which it is there.
    if (!isTaken) ports?.switchLike(skillId, record.skillId);
    await put({ ...own, slug, ...(isTaken && { awaitsPerson: true }) }, (folder) =>
      copySkillDirectory(path, folder, { exclude: GLOBAL_BOOKKEEPING, keepsLinks: true }),
    );
    console.info(`[全局 Skill] 内置 Skill 被改动过，已保留为自己的全局 Skill: ${slug}`);
    if (!isTaken) ports?.kept(own.name);
    return [];
  }

  /** Brings those that ship with the program up to date, also down to an older version. Answers which ones could not be. */
  async function syncBuiltinGlobalSkills(builtinFolder: string, ports?: SyncPorts): Promise<string[]> {
    const failed: string[] = [];
    if (!existsSync(builtinFolder)) return failed;
    const known = index.read().value.skills;
    const releases = await readReleases(builtinFolder);
    for (const entry of await readdir(builtinFolder, { withFileTypes: true })) {
      if (!entry.isDirectory()) continue;
      const slug = assertSafePathSegment(entry.name, "builtin Skill slug");
      const shipped = join(builtinFolder, slug);
      if (!isSkillFolder(shipped)) continue;
      const skillId = builtinId(slug);
      try {
        const record = readGlobalSkillRecord(skillId, "builtin-meta");
        if (record?.version !== describeSkill(shipped).version) {
          const release = record && releases[slug]?.[record.version];
          const beside = record ? await keepChanged(located(record), release, shipped, ports) : [];
          const next = { ...buildGlobalSkillRecord(shipped, skillId, "builtin-meta"), slug };
          await put(next, async (folder) => {
            await copySkillDirectory(shipped, folder, { exclude: [GLOBAL_RECORD_FILE] });
            const former = pathOf(skillId, "builtin-meta");
            for (const file of beside) await cp(join(former, file), join(folder, file), { verbatimSymlinks: true });
          });
        } else if (known[skillId]?.version !== record.version) {
          addToIndex(record);
        }
      } catch (error) {
        console.warn(`[全局 Skill] 没能更新内置 Skill: ${slug}`, error);
        failed.push(slug);
      }
    }
    return failed;
  }

  /** After a crash: replaced folders are settled, and the index names exactly what is there. */
  async function settle(): Promise<void> {
    const { skills } = index.read().value;
    const found: Record<string, IndexEntry> = {};
    for (const type of TYPES) {
      const folder = join(directory, FOLDERS[type]);
      await settleReplacements(folder);
      for (const skillId of (existsSync(folder) ? await readdir(folder) : []).filter(isSafePathSegment)) {
        const record = readGlobalSkillRecord(skillId, type);
        if (record) found[skillId] = { skillId, slug: record.slug, type, version: record.version };
      }
    }
    const ordered = [...Object.keys(skills), ...Object.keys(found)].flatMap((id) =>
      found[id] ? [[id, found[id]]] : [],
    );
    const settled = Object.fromEntries(ordered) as Record<string, IndexEntry>;
    if (JSON.stringify(settled) !== JSON.stringify(skills)) index.write({ skills: settled });
  }

  return {
    list,
    find,
    assertSlugFree,
    put,
    settleMark,
    pathOf,
    addToIndex,
    removeFromIndex,
    syncBuiltinGlobalSkills,
    settle,
  };
}

const textOf = (record: StoredGlobalSkill) => `${JSON.stringify(record, null, 2)}\n`;

/** Of a folder that is to become a global Skill. Callers give it the slug that it is to have. */
export function buildGlobalSkillRecord(
  folder: string,
  skillId: string,
  type: GlobalSkillType,
  source?: SkillOrigin,
): StoredGlobalSkill {
  if (!isSkillFolder(folder)) throw new Error(`Skill 正文不存在: ${folder}`);
  const { slug, name, description, version } = describeSkill(folder);
  const now = new Date().toISOString();
  return {
    schemaVersion: 1,
    skillId,
    slug: assertSafePathSegment(slug, "global Skill slug"),
    type,
    version,
    name,
    ...(description && { description }),
    createdAt: now,
    updatedAt: now,
    ...(source && { source }),
  };
}

/** The record had another name once. */
export function globalRecordIn(folder: string, skillId = basename(folder)): string {
  const [current, former] = [join(folder, GLOBAL_RECORD_FILE), join(folder, FORMER_GLOBAL_RECORD_FILE)];
  if (existsSync(current) || !existsSync(former)) return current;
  try {
    renamePatiently(former, current);
    return current;
  } catch (error) {
    if (errorCode(error) !== "ENOENT") {
      console.warn(`[全局 Skill] 旧名账本改名失败，本次按旧名读取: ${skillId}`, error);
    }
    return former;
  }
}
