/** Skills that come from another computer. An agent would do what they say, so they wait until the person wants them. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { copyFile, mkdir, readdir, readFile } from "node:fs/promises";
import { dirname, join, relative, sep } from "node:path";
import { isDiskFull, removeFolder, replaceFolder } from "@riziro/storage/files";
import {
  AWAITS_PERSON,
  buildGlobalSkillRecord,
  copySkillDirectory,
  GLOBAL_BOOKKEEPING,
  globalRecordIn,
  hashSkillDirectory,
  isSkillFolder,
  SOURCE_MARK_FILE,
  writeSourceMark,
} from "@riziro/storage/skills";
import { isRecord } from "@riziro/shared";
import { assertSafePathSegment, toSlugKey } from "@riziro/shared/paths";
import { isSecretFile } from "@riziro/shared/secrets";
import type { MergeContext } from "../../../application/backup";
import type { SkillStore } from "./store";

const NOT_COPIED = [SOURCE_MARK_FILE, ...GLOBAL_BOOKKEEPING];

/**
 * Answers the slugs of those that are new or other now. `keep` gets the folder that is about to be replaced. In a project
 * they wait for the person's approval, because what is switched off in its folder is off for everybody who shares it.
 */
export async function mergeWorkspaceSkills(
  store: SkillStore,
  workspaceSlug: string,
  unpacked: string,
  { overwrites, keep, warn }: { overwrites: boolean; keep(path: string): Promise<void>; warn(text: string): void },
): Promise<string[]> {
  const places = store.placesOf(workspaceSlug);
  const isShared = store.workspaceOf(workspaceSlug).rootPath !== undefined;

  async function take({ name, path }: { name: string; path: string }, isActive: boolean): Promise<boolean> {
    const slug = assertSafePathSegment(name, "导入 Skill slug");
    const own = store.findFolder(workspaceSlug, slug);
    if (own && overwrites) await addSecretFiles(own.path, path);
    if (own && (!overwrites || (await hashSkillDirectory(own.path)) === (await hashSkillDirectory(path)))) return false;
    if (own) await keep(own.path);
    const place = isShared && isActive ? places.active : places.inactive;
    const target = own && isShared ? own.path : join(place, own?.slug ?? slug);
    await replaceFolder(target, async (folder) => {
      await copySkillDirectory(path, folder, { exclude: NOT_COPIED });
      writeSourceMark(folder, { scope: "workspace", workspaceSkillId: randomUUID() });
    });
    // The former folder was in use until now.
    if (own && own.path !== target) await removeFolder(own.path);
    return true;
  }

  const taken: string[] = [];
  for (const state of ["active", "inactive"]) {
    for (const source of await skillFoldersIn(join(unpacked, state))) {
      try {
        if (await take(source, state === "active")) taken.push(source.name);
      } catch (error) {
        if (isDiskFull(error)) throw error;
        warn(`没有导入 Skill「${source.name}」: ${(error as Error).message}`);
      }
    }
  }
  await mergeSwitchedOff(store, workspaceSlug, join(unpacked, "skill-overrides.json"), overwrites);
  return taken;
}

/** Most packages have none. What the person has entered here goes on with the Skill. */
async function addSecretFiles(own: string, unpacked: string): Promise<void> {
  for (const entry of await readdir(own, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    const target = join(unpacked, relative(own, path));
    const isSecret = relative(own, path)
      .split(sep)
      .some((name) => isSecretFile(name));
    if (!entry.isFile() || !isSecret || existsSync(target)) continue;
    await mkdir(dirname(target), { recursive: true });
    await copyFile(path, target);
  }
}

/** Skills of all workspaces that the person did not want in this one. None is switched on by a package. */
async function mergeSwitchedOff(
  store: SkillStore,
  workspaceSlug: string,
  path: string,
  overwrites: boolean,
): Promise<void> {
  const packed: unknown = await readFile(path, "utf8").then(JSON.parse, () => undefined);
  const given =
    isRecord(packed) && packed.schemaVersion === 1 && isRecord(packed.globalSkills) ? packed.globalSkills : {};
  const own = store.workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills;
  for (const [skillId, override] of Object.entries(given)) {
    const { enabled, disabledReason, replacementWorkspaceSkillSlug: copy } = isRecord(override) ? override : {};
    const isUnwanted = enabled === false && !copy && disabledReason !== AWAITS_PERSON.disabledReason;
    if (!isUnwanted || own[skillId]?.enabled === false || (own[skillId] && !overwrites)) continue;
    store.setOverride(workspaceSlug, skillId, { enabled: false, updatedAt: new Date().toISOString() });
  }
}

/** Each Skill that is taken in is off in every workspace there is, and in later ones until the person has wanted it. */
export async function mergeGlobalSkills(
  store: SkillStore,
  unpacked: string,
  { keepOwn, warn }: Pick<MergeContext, "keepOwn" | "warn">,
): Promise<string[]> {
  const { globals, workspaces } = store;
  const taken: string[] = [];
  const known = globals
    .list()
    .map(({ skillId: id, name, updatedAt }) => ({ id, name, updatedAt: Date.parse(updatedAt) }));
  for (const { name: skillId, path } of await skillFoldersIn(join(unpacked, "user"))) {
    assertSafePathSegment(skillId, "导入 Skill");
    const { slug: packedSlug, updatedAt: changedAt, ...limits } = await recordIn(path);
    if (known.some(({ id }) => id === skillId)) {
      keepOwn(known, [{ id: skillId, updatedAt: Date.parse(changedAt ?? "") }]);
      continue;
    }
    const slug = assertSafePathSegment(packedSlug, "导入 Skill slug");
    // A shipped one of that name goes on until the person switches theirs on.
    const isTaken = globals.list().some((own) => own.type === "user-global" && toSlugKey(own.slug) === toSlugKey(slug));
    if (isTaken) {
      warn(`没有导入全局 Skill「${slug}」: 这里已有同名的全局 Skill`);
      continue;
    }
    const built = buildGlobalSkillRecord(path, skillId, "user-global");
    const updatedAt = changedAt ?? built.updatedAt;
    const record = { ...built, ...limits, slug, updatedAt, awaitsPerson: true as const };
    workspaces.decideEverywhere(skillId, () => AWAITS_PERSON);
    await globals.put(record, (folder) => copySkillDirectory(path, folder, { exclude: NOT_COPIED }));
    taken.push(slug);
  }
  return taken;
}

/** The folder of a global Skill is named after its id, so its slug stands in its record. */
async function recordIn(
  folder: string,
): Promise<{ slug: unknown; updatedAt: string | undefined; onlyWhereChosen?: true }> {
  const text = readFile(globalRecordIn(folder), "utf8");
  const stored: unknown = await text.then(JSON.parse).catch(() => undefined);
  const { slug, updatedAt, onlyWhereChosen } = isRecord(stored) ? stored : {};
  return {
    slug,
    updatedAt: typeof updatedAt === "string" ? updatedAt : undefined,
    ...(onlyWhereChosen === true && { onlyWhereChosen }),
  };
}

async function skillFoldersIn(parent: string): Promise<{ name: string; path: string }[]> {
  const entries = existsSync(parent) ? await readdir(parent, { withFileTypes: true }) : [];
  const folders = entries.filter((entry) => entry.isDirectory());
  return folders.map(({ name }) => ({ name, path: join(parent, name) })).filter(({ path }) => isSkillFolder(path));
}
