/** Skills that come from another computer. An agent would do what they say, so they wait until the person wants them. */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { replaceFolder } from "@riziro/session-store/files";
import {
  buildGlobalSkillRecord,
  copySkillDirectory,
  GLOBAL_BOOKKEEPING,
  GLOBAL_RECORD_FILE,
  hashSkillDirectory,
  isSkillFolder,
  SOURCE_MARK_FILE,
  writeSourceMark,
} from "@riziro/session-store/skills";
import { isRecord } from "@riziro/shared";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { SkillStore } from "./store";

/**
 * The mark and the bookkeeping describe the Skill's place on the other computer, so copies leave
 * them behind.
 */
const NOT_COPIED = [SOURCE_MARK_FILE, ...GLOBAL_BOOKKEEPING];

/** Answers the slugs of those that are new or other now. `keep` gets the folder that is about to be replaced. */
export async function joinWorkspaceSkills(
  store: SkillStore,
  workspaceSlug: string,
  unpacked: string,
  { overwrites, keep }: { overwrites: boolean; keep(path: string): Promise<void> },
): Promise<string[]> {
  const taken: string[] = [];
  for (const source of await skillFoldersIn(["active", "inactive"].map((name) => join(unpacked, name)))) {
    // Checked before the name becomes part of a path.
    const slug = assertSafePathSegment(source.name, "导入 Skill slug");
    const own = store.findFolder(workspaceSlug, slug);
    // The workspace's own Skill stays if overwriting is off or both folders have the same hash.
    // The hashes are computed only when overwriting is on.
    if (own && (!overwrites || (await hashSkillDirectory(own.path)) === (await hashSkillDirectory(source.path))))
      continue;
    // Must finish before the replacement starts; if it fails, the own folder has not been touched
    // by this function.
    if (own) await keep(own.path);
    // The target is under inactive even for a Skill that was active on the other computer. A
    // folder name the workspace already uses wins over the imported one.
    await replaceFolder(join(store.placesOf(workspaceSlug).inactive, own?.slug ?? slug), async (folder) => {
      await copySkillDirectory(source.path, folder, { exclude: NOT_COPIED });
      writeSourceMark(folder, { scope: "workspace", workspaceSkillId: randomUUID() });
    });
    taken.push(slug);
  }
  return taken;
}

/** Each is off in every workspace there is. */
export async function joinGlobalSkills(store: SkillStore, unpacked: string): Promise<string[]> {
  const { globals, workspaces } = store;
  const taken: string[] = [];
  // Both are read once, before the loop: the ids already here, and the workspaces in which each
  // new Skill gets switched off.
  const [known, slugs] = [new Set(globals.list().map(({ skillId }) => skillId)), workspaces.listSkillWorkspaceSlugs()];
  for (const { name: skillId, path } of await skillFoldersIn([join(unpacked, "user")])) {
    // A Skill whose id is already here is left as it is, even if the imported content differs.
    if (known.has(assertSafePathSegment(skillId, "导入 Skill"))) continue;
    const slug = await slugIn(path);
    try {
      globals.assertSlugFree(slug);
    } catch {
      continue; // The person has one of that name.
    }
    const record = { ...buildGlobalSkillRecord(path, skillId, "user-global"), slug };
    const updatedAt = new Date().toISOString();
    // The overrides are set before the Skill is put into the store, so it is never there while
    // still on in one of these workspaces.
    for (const workspace of slugs) store.setOverride(workspace, skillId, { enabled: false, updatedAt });
    await globals.put(record, (folder) => copySkillDirectory(path, folder, { exclude: NOT_COPIED }));
    taken.push(slug);
  }
  return taken;
}

/** Its folder is named after its id. */
async function slugIn(folder: string): Promise<string> {
  // The caller has no catch around this, so a missing or malformed record ends the whole import,
  // while Skills joined before it remain.
  const record: unknown = JSON.parse(await readFile(join(folder, GLOBAL_RECORD_FILE), "utf8"));
  return assertSafePathSegment(isRecord(record) && record.slug, "导入 Skill slug");
}

async function skillFoldersIn(parents: readonly string[]): Promise<{ name: string; path: string }[]> {
  const found = await Promise.all(
    parents.map(async (parent) => {
      // A parent that doesn't exist counts as empty. Symbolic links are passed over, because a
      // directory entry for a link does not report itself as a directory.
      const entries = existsSync(parent) ? await readdir(parent, { withFileTypes: true }) : [];
      return entries.filter((entry) => entry.isDirectory()).map(({ name }) => ({ name, path: join(parent, name) }));
    }),
  );
  return found.flat().filter(({ path }) => isSkillFolder(path));
}
