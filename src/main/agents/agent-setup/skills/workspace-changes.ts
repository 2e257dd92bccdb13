/** What a person does with the Skills of a workspace. Each refusal comes before anything is changed. */
import { randomUUID } from "node:crypto";
import { existsSync, lstatSync } from "node:fs";
import { cp } from "node:fs/promises";
import { join } from "node:path";
import { removeFolder, replaceFolder } from "@riziro/storage/files";
import {
  copySkillDirectory,
  describeSkill,
  GLOBAL_BOOKKEEPING,
  hashSkillDirectory,
  holdSameSkill,
  identifySkill,
  linksIn,
  parseSkillVersion,
  readSourceMark,
  SKILL_MANIFEST_FILE,
  SOURCE_MARK_FILE,
  writeInitialCard,
  writeSourceMark,
  type FoundSkillFolder,
  type GlobalSkill,
} from "@riziro/storage/skills";
import type { GlobalSkillRecord, OtherWorkspaceSkills, WorkspaceSkill } from "@riziro/shared/messages";
import { assertSafePathSegment, toSlugKey } from "@riziro/shared/paths";
import { isReplaced, withFrontmatter, type StoredGlobalSkill } from "@riziro/shared/skills";
import type { SkillLists } from "./lists";
import type { SkillStore } from "./store";
import { assertPlaceFree, moveSkill } from "./switching";
import { writeSkillText } from "./texts";

/**
 * Creates, deletes, promotes, imports and updates the Skills of a workspace, and lists what other
 * workspaces have. New content is built through replaceFolder or globals.put and never written
 * file by file into a Skill in use. Where a Skill is taken from a workspace,
 * approvals.assertAllowed comes before the copying, and approvals.allow follows once a workspace's
 * folder is in place. Nothing here queues by itself, so callers that change Skills have to run
 * these inside store.change.
 */
const NOT_COPIED = [SOURCE_MARK_FILE, ...GLOBAL_BOOKKEEPING];

export function createWorkspaceChanges(store: SkillStore, lists: SkillLists) {
  const { workspaces, globals, approvals } = store;
  const log = (done: string, ...steps: string[]) => console.info(`[Agent 工作区] ${done}: ${steps.join("/")}`);

  async function create(given: {
    workspaceSlug: string;
    skillSlug: string;
    name: string;
    description: string;
    content: string;
  }): Promise<void> {
    const { workspaceSlug } = given;
    // Checked as given before it is trimmed, and again afterwards, because trimming can make
    // another name of it: ` .. ` becomes `..`.
    const slug = assertSafePathSegment(assertSafePathSegment(given.skillSlug, "Skill slug").trim(), "Skill slug");
    const [name, description] = [given.name.trim(), given.description.trim()];
    if (!name) throw new Error("Skill 名称不能为空");
    // A blank description is left out of the fields altogether, while a blank name has been
    // refused above.
    const fields = { name, ...(description && { description }), version: "1.0.0" };
    // Throws if the slug is taken among active or inactive Skills. The path it returns is in the
    // active folder, so a new Skill starts switched on.
    const path = store.freePath(workspaceSlug, slug, `Skill 已存在: ${slug}`);
    await replaceFolder(path, async (folder) => {
      writeInitialCard(folder);
      writeSourceMark(folder, { scope: "workspace", workspaceSkillId: randomUUID() });
      await writeSkillText(folder, withFrontmatter(given.content, fields));
    });
    // Reached only when the folder is complete: a failed write leaves no approval for a path with
    // nothing behind it.
    await approvals.allow(workspaceSlug, { slug, path });
    log("已创建 Skill", workspaceSlug, slug);
  }

  async function remove(workspaceSlug: string, skillSlug: string): Promise<void> {
    const folder = store.findFolder(workspaceSlug, skillSlug);
    if (!folder) throw new Error(`Skill 不存在: ${workspaceSlug}/${skillSlug}`);
    const key = toSlugKey(folder.slug);
    // findFolder would quietly pick the active one, so all folders with this key are counted
    // first. One active and one inactive folder already make two and stop the deletion.
    const namesakes = workspaces.skillFoldersOf(workspaceSlug).filter(({ slug }) => toSlugKey(slug) === key);
    if (namesakes.length > 1) {
      // Whoever puts files there, git for one, can make two of them, and nobody has said which one is meant.
      const paths = namesakes.map(({ path }) => path).join("、");
      throw new Error(`有 ${namesakes.length} 个名为 ${folder.slug} 的 Skill，请先给其中一个文件夹改名: ${paths}`);
    }
    await removeFolder(folder.path);
    log("已删除 Skill", workspaceSlug, folder.slug);
  }

  /** The whole folder becomes a global Skill, in force in the chosen workspaces. The original goes or rests at the end. */
  async function promote(
    workspaceSlug: string,
    skillSlug: string,
    targets: readonly string[],
    keepsCopy: boolean,
  ): Promise<GlobalSkillRecord> {
    // Called only for its errors: one unknown target ends the promotion before anything is
    // written.
    for (const target of targets) store.workspaceOf(assertSafePathSegment(target, "target workspaceSlug"));
    const key = toSlugKey(assertSafePathSegment(skillSlug, "Skill slug"));
    // Only an active Skill can be promoted; a resting one with the same slug is passed over.
    const skill = workspaces
      .skillFoldersOf(workspaceSlug)
      .find((each) => each.isActive && toSlugKey(each.slug) === key);
    if (!skill) throw new Error(`工作区 Skill 不存在: ${skillSlug}`);
    await approvals.assertAllowed(workspaceSlug, skill);
    const begun = await begunPromotionOf(workspaceSlug, skill);
    // A promotion begun earlier already holds this slug in the global list, so the check would
    // refuse to finish it.
    if (!begun) globals.assertSlugFree(skill.slug);
    // Both ways the original can end are tested now. Keeping it needs a free place among the
    // inactive ones, deleting it must not lose links.
    if (keepsCopy) assertPlaceFree(store, workspaceSlug, skill.slug, false);
    else await assertNothingLost(skill);

    const { name, description, version, sources } = describeSkill(skill.path);
    const now = new Date().toISOString();
    // Finishing under the same id keeps the decisions already stored for that Skill valid.
    const skillId = begun?.skillId ?? randomUUID();
    // promotedFrom marks the promotion as unfinished. It is stored with the Skill and taken off at
    // the very end, so that begunPromotionOf can find one that was cut off.
    const record: StoredGlobalSkill = {
      schemaVersion: 1,
      skillId,
      slug: skill.slug,
      type: "user-global",
      name,
      ...(description && { description }),
      version: sources.version === "default" ? "1.0.0" : version,
      createdAt: now,
      updatedAt: now,
      onlyWhereChosen: true,
      promotedFrom: workspaceSlug,
    };
    // Before it is there: cut off or refused from here on, it is in force nowhere that was not chosen.
    workspaces.decideEverywhere(skillId, (slug, { [skillId]: before }) =>
      targets.includes(slug) && !isReplaced(before) ? { enabled: true, updatedAt: now } : undefined,
    );
    if (!begun) {
      await globals.put(record, async (folder) => {
        // The source mark ties a folder to its workspace identity, so it must not travel into the
        // global Skill.
        await copySkillDirectory(skill.path, folder, { exclude: NOT_COPIED });
        writeInitialCard(folder);
      });
    }
    try {
      // The original is touched last, when the global copy exists. This can still fail: with a
      // resting namesake, `remove` finds two folders and throws, and the new global Skill is taken
      // back below.
      if (keepsCopy) moveSkill(store, workspaceSlug, skill, false);
      else await remove(workspaceSlug, skill.slug);
    } catch (error) {
      // It did not work, so nothing stays behind.
      if (!begun && existsSync(skill.path)) {
        // Only a Skill made by this call is taken back, and only while the original is still
        // there. With the original gone, the global folder may be the last copy.
        await removeFolder(globals.pathOf(skillId, record.type), () => globals.removeFromIndex(skillId));
      }
      throw error;
    }
    // From here on a repeated call no longer takes this Skill for an unfinished promotion.
    globals.settleMark(skillId, "promotedFrom");
    const { path: _, ...promoted } = globals.find(skillId);
    return promoted;
  }

  /** What a promotion has left that was cut off with the program. One that holds anything else by now is the person's own. */
  async function begunPromotionOf(workspaceSlug: string, skill: FoundSkillFolder): Promise<GlobalSkill | undefined> {
    const key = toSlugKey(skill.slug);
    const begun = globals.list().find((one) => one.promotedFrom === workspaceSlug && toSlugKey(one.slug) === key);
    // Same origin and slug are not enough, the content must match too. Otherwise promote treats
    // the slug as somebody else's and goes on to assertSlugFree.
    return begun && (await holdSameSkill(begun.path, skill.path)) ? begun : undefined;
  }

  async function importFrom(targetSlug: string, sourceSlug: string, skillSlug: string): Promise<WorkspaceSkill> {
    assertSafePathSegment(targetSlug, "target workspaceSlug");
    assertSafePathSegment(sourceSlug, "source workspaceSlug");
    // An inactive Skill can be imported too; the copy lies in the active folder all the same.
    const source = store.findFolder(sourceSlug, skillSlug);
    if (!source) throw new Error(`源工作区中不存在 Skill: ${skillSlug}`);
    await approvals.assertAllowed(sourceSlug, source);
    const path = store.freePath(targetSlug, source.slug, `当前工作区已存在同名 Skill: ${source.slug}`);
    const { workspaceSkillId } = identifySkill(source.path);
    // The copy keeps the source's id unless a Skill in the target has it already, as after an
    // earlier import whose folder was renamed. Then it gets a new one, so that two Skills there
    // never share an id.
    const isTaken = store.foldersOf(targetSlug).some(({ mark }) => mark.workspaceSkillId === workspaceSkillId);
    await replaceFolder(path, async (folder) => {
      await copySkillDirectory(source.path, folder, { exclude: NOT_COPIED });
      // The whole mark, hash included, is worked out before it is written, so importedHash
      // describes the copied files without this mark.
      writeSourceMark(folder, {
        workspaceSkillId: isTaken ? randomUUID() : workspaceSkillId,
        sourceWorkspaceSlug: sourceSlug,
        sourceWorkspaceName: store.workspaceOf(sourceSlug).name,
        importedAt: new Date().toISOString(),
        importedHash: await hashSkillDirectory(folder),
        sourceVersion: parseSkillVersion(source.path),
      });
    });
    await approvals.allow(targetSlug, { slug: source.slug, path });
    log(`已从 ${sourceSlug} 导入 Skill`, targetSlug, source.slug);
    return lists.skillAt(targetSlug, source.slug);
  }

  async function updateFromSource(targetSlug: string, skillSlug: string): Promise<WorkspaceSkill> {
    const skill = store.findFolder(targetSlug, skillSlug);
    if (!skill) throw new Error(`当前工作区中不存在 Skill: ${skillSlug}`);
    const mark = readSourceMark(skill.path);
    const { sourceWorkspaceSlug: sourceSlug } = mark ?? {};
    if (!sourceSlug) throw new Error(`Skill ${skill.slug} 不是从其他工作区导入的，无法从源更新`);
    // Searched in the list because store.workspaceOf would throw its own error. A deleted
    // workspace thus gives the same message as a deleted Skill, with the name remembered in the
    // mark.
    const workspace = store.ports.sessions.listWorkspaces().find(({ slug }) => slug === sourceSlug);
    // The source is found by the slug of the copy, not by id, so renaming either folder breaks the
    // connection.
    const source = workspace && store.findFolder(sourceSlug, skill.slug);
    if (!source) {
      throw new Error(`源工作区中不再存在 Skill: ${skill.slug}（来源: ${mark?.sourceWorkspaceName ?? sourceSlug}）`);
    }
    await approvals.assertAllowed(sourceSlug, source);
    // Everything comes from the source, so edits made in the copy are gone afterwards. The old
    // folder must still be readable in here, as its card may be needed.
    await replaceFolder(skill.path, async (folder) => {
      await copySkillDirectory(source.path, folder, { exclude: NOT_COPIED });
      const [card, ownCard] = [join(folder, SKILL_MANIFEST_FILE), join(skill.path, SKILL_MANIFEST_FILE)];
      const isFile = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isFile() === true;
      // The copy's own card survives only if the source brought none. lstat does not follow links,
      // so a linked card counts as missing on either side.
      if (!isFile(card) && isFile(ownCard)) await cp(ownCard, card);
      const sourceVersion = parseSkillVersion(source.path);
      const importedHash = await hashSkillDirectory(folder);
      // Spreading the old mark keeps the Skill's id and the time of its import; only the source's
      // name, version and hash are renewed.
      writeSourceMark(folder, { ...mark, sourceWorkspaceName: workspace.name, sourceVersion, importedHash });
    });
    await approvals.allow(targetSlug, skill);
    log("已从源更新 Skill", targetSlug, skill.slug);
    return lists.skillAt(targetSlug, skill.slug);
  }

  /** What could be imported from elsewhere. */
  function listOthers(currentSlug: string): OtherWorkspaceSkills[] {
    assertSafePathSegment(currentSlug, "workspaceSlug");
    return workspaces.listSkillWorkspaceSlugs().flatMap((workspaceSlug) => {
      if (workspaceSlug === currentSlug) return [];
      // Caught for each workspace, so one that cannot be read is left out and the rest are still
      // listed. One without Skills appears with an empty list.
      try {
        const skills = workspaces.skillFoldersOf(workspaceSlug).map(({ slug, path }) => {
          const { name, description, version } = describeSkill(path);
          return { slug, name, description, version };
        });
        return [{ workspaceSlug, workspaceName: store.workspaceOf(workspaceSlug).name, skills }];
      } catch (error) {
        console.warn(`[Agent 工作区] 无法读取工作区的 Skill (${workspaceSlug}):`, error);
        return [];
      }
    });
  }

  return { create, remove, promote, importFrom, updateFromSource, listOthers };
}

/** Copies have no links, and this original is about to go. */
async function assertNothingLost({ slug, path }: FoundSkillFolder): Promise<void> {
  // Links are looked for only when the original is to be deleted; a kept one still has them. The
  // message names at most three, so of five links two go unnamed.
  const links = await linksIn(path);
  if (links.length === 0) return;
  const named = links.slice(0, 3).join("、");
  throw new Error(`Skill「${slug}」里的符号链接不会随它复制（${named}）。请换成普通文件，或选择保留原工作区能力`);
}
