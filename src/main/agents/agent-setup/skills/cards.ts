/** The cards of Skills: what their SKILL.json says, and who is reminded that there is none. */
import {
  describeSkill,
  identifySkill,
  isSkillFolder,
  patchSkillManifest,
  readSkillManifest,
  writeInitialCard,
} from "@riziro/storage/skills";
import type { SkillCard, SkillCardPatch, SkillCardTarget } from "@riziro/shared/messages";
import { isRecord } from "@riziro/shared";
import type { CardReminders } from "./card-reminders";
import { examineSkill } from "./offered/lint";
import type { SkillPlace } from "./offered/skill-facts";
import type { SkillStore } from "./store";

/**
 * Reads and patches the manifest in a Skill's folder, and carries out the person's answer about a
 * missing card. A patch ends with a fresh read, so the caller gets the manifest and the
 * examination as they are afterwards. An answer either writes an initial card or stores a
 * dismissal key, with global Skills looked up by id and workspace Skills by slug.
 */
export async function readCard({ slug, path }: SkillPlace): Promise<SkillCard> {
  const { present, manifest } = readSkillManifest(path);
  return { present, ...(manifest && { manifest }), doctor: await examineSkill({ slug, path }) };
}

export async function writeCard(skill: SkillPlace, patch: SkillCardPatch): Promise<SkillCard> {
  if (!isRecord(patch)) throw new Error("请求的参数无效");
  patchSkillManifest(skill.path, patch);
  return readCard(skill);
}

export async function resolveCardReminder(
  store: SkillStore,
  reminders: CardReminders,
  target: SkillCardTarget,
  decision: unknown,
): Promise<void> {
  if (decision !== "create" && decision !== "dismiss") throw new Error("Skill 路由卡片提醒选项无效");
  if (target?.scope === "global") {
    const { skillId, path } = store.findOwnGlobal(target.skillId);
    if (decision === "create") writeInitialCard(path);
    else if (!describeSkill(path).hasManifest) reminders.dismiss(reminders.keyOf("global", skillId));
    return;
  }
  if (target?.scope !== "workspace") throw new Error("Skill 路由卡片提醒作用域无效");
  const { workspaceSlug, skillSlug, workspaceSkillId: expectedId } = target;
  const folder = store.findFolder(workspaceSlug, skillSlug);
  if (!folder || !isSkillFolder(folder.path)) throw new Error("Skill 正文不存在");
  const { workspaceSkillId } = identifySkill(folder.path);
  // The folder was looked up by slug, which another Skill may have taken since. An id sent along
  // must therefore still match the one found.
  if (expectedId && expectedId !== workspaceSkillId) throw new Error("Skill 已变更，请刷新后再试");
  if (decision === "create") {
    // An approval in a project is bound to a hash of the folder, so the new file is written inside
    // whileEditing, which renews it.
    await store.approvals.whileEditing(workspaceSlug, folder, () => writeInitialCard(folder.path));
  } else if (!describeSkill(folder.path).hasManifest) {
    reminders.dismiss(reminders.keyOf("workspace", workspaceSkillId, workspaceSlug));
  }
}
