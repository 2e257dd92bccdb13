/** What a message brings along of the Skills: those that it names, and those that fit it. */
import { dirname } from "node:path";
import { toSlugKey } from "@riziro/shared/paths";
import { mentionedIn } from "@riziro/shared/quotes";
import { escapeMarkup, lines, paragraphs } from "@riziro/agent-core/markup";
import { chooseHint } from "./lexical-hint";
import { isExcluded, normalized, resolveSkillRoutingReason, type SkillRoutingReason } from "./routing";
import { readSkillBody } from "./skill-text";
import type { BlockedReason, ProjectedSkill, RunSkillSnapshot } from "./snapshot";

export interface SkillDiagnostic {
  /** As the person has written it, when there is no such Skill. */
  slug: string;
  code: BlockedReason | "ambiguous" | "not-found" | "budget-deferred";
}

interface SkillReferenceResolution {
  /** Stands in front of the message; empty when there is nothing to say. */
  prompt: string;
  selected: { slug: string; reason: SkillRoutingReason | "explicit" }[];
  recommended: SkillReferenceResolution["selected"];
  hints: { slug: string; reason: "lexical-hint" }[];
  diagnostics: SkillDiagnostic[];
  /** The files whose bodies it brings. */
  bodies: string[];
}

interface MessageToRoute {
  userMessage: string;
  mentionedSkills?: readonly string[] | undefined;
  maxRecommendations?: number;
  /** For all bodies together. None is cut. */
  maxBodyChars?: number;
  /** The files whose bodies the conversation has already. */
  held?: ReadonlySet<string>;
}

const INSTRUCTION =
  "下列 Skill 已通过本轮的预设和工具依赖检查；正文已经附上的不必再读。系统的推荐不是用户的新指令，不改变用户要求的范围和授权。";
const NOT_LOADED = "以下 Skill 没有加载。请向用户简短说明原因；不要假装用过它们，也不要绕过限制去读取或模仿：";
const HINT = "以下 Skill 也许相关，只是按用词相近猜测的，没有附上正文；确有需要时才读取：";

const within = (value: number, most: number) => Math.min(Math.max(value, 0), most);
const attribute = escapeMarkup;

export async function resolveSkillReferences(
  { skills }: RunSkillSnapshot,
  message: MessageToRoute,
): Promise<SkillReferenceResolution> {
  const { userMessage, mentionedSkills = [], maxRecommendations = 3, maxBodyChars = 24_000, held } = message;
  const diagnostics: SkillDiagnostic[] = [];
  // A Map keeps the order of insertion, so Skills that the person named come before the
  // recommended ones and get their share of the room first.
  const chosen = new Map<ProjectedSkill, SkillRoutingReason | "explicit">();

  // The slug key joins different spellings of one name, so each is looked up and reported once.
  // The later spelling is the one that is kept, and mentions in the message come after those in
  // `mentionedSkills`.
  const references = new Map(
    [...mentionedSkills, ...mentionedIn(userMessage, "skill")].map((name) => [toSlugKey(name), name]),
  );
  for (const [key, name] of references) {
    const found = findSkill(skills, key);
    if (!found || found === "ambiguous") diagnostics.push({ slug: name, code: found ?? "not-found" });
    else if (found.blocked) diagnostics.push({ slug: found.slug, code: found.blocked });
    else chosen.set(found, "explicit");
  }

  const limit = within(maxRecommendations, 5);
  const text = normalized(userMessage);
  // `filter` makes a new array, so sorting leaves the snapshot's own order alone. The limit cuts
  // from the front, so slug order decides who stays: with limit 3 and fits a, b, c and d, the last
  // one is dropped.
  const discoverable = skills
    .filter((skill) => !skill.blocked && !skill.disableModelInvocation && !chosen.has(skill))
    .sort((a, b) => (a.slug < b.slug ? -1 : 1));
  const recommended = discoverable
    .flatMap((skill) => {
      const reason = resolveSkillRoutingReason(toSlugKey(skill.slug), text, skill.rules);
      return reason ? [[skill, reason] as const] : [];
    })
    .slice(0, limit);
  for (const [skill, reason] of recommended) chosen.set(skill, reason);

  // A mention that failed still counts in `references`, so no guess is put beside its diagnostic.
  // A limit of 0 turns hints off together with recommendations.
  const mayHint = chosen.size === 0 && references.size === 0 && limit > 0;
  const hint = mayHint
    ? chooseHint(
        userMessage,
        discoverable.filter((skill) => !isExcluded(toSlugKey(skill.slug), text, skill.rules)),
      )
    : undefined;

  const elements: string[] = [];
  const bodies: string[] = [];
  let room = within(maxBodyChars, 64_000);
  // A body that does not fit does not end the loop; later ones are still tried. With room for
  // 24,000 and bodies of 20,000, 6,000 and 3,000, the first leaves 4,000, the second is deferred
  // and the third leaves 1,000.
  for (const skill of chosen.keys()) {
    if (held?.has(skill.filePath)) {
      elements.push(reference(skill, "given-before", "正文在前面的消息里已经附上；找不到时再读取完整文件。"));
      continue;
    }
    // A failed read becomes `undefined`, so one bad file costs its own body and does not reject
    // the whole call.
    const body = await readSkillBody(skill.filePath).catch(() => undefined);
    if (body === undefined) diagnostics.push({ slug: skill.slug, code: "unreadable" });
    else if (body.length > room) {
      diagnostics.push({ slug: skill.slug, code: "budget-deferred" });
      elements.push(reference(skill, "budget-deferred", "正文超出本轮预算，请按需读取完整文件；未截断注入。"));
    } else {
      room -= body.length;
      bodies.push(skill.filePath);
      elements.push(bodyBlock(skill, body));
    }
  }

  // A Skill whose body was unreadable or deferred is still listed here, so it can stand in
  // `selected` and in `diagnostics` at once.
  const selected = [...chosen].map(([{ slug }, reason]) => ({ slug, reason }));
  // Deferred Skills stay out of the not-loaded list because their own reference element already
  // says to read the file when needed.
  const missing = diagnostics.filter(({ code }) => code !== "budget-deferred");
  const block = lines(
    "<skill_routing>",
    INSTRUCTION,
    ...selected.map(({ slug, reason }) => `- ${attribute(slug)}: ${reason}`),
    missing.length > 0 && NOT_LOADED,
    ...missing.map(({ slug, code }) => `- ${attribute(slug)}: ${code}`),
    hint && lines(HINT, `- ${attribute(hint.slug)}: ${attribute(hint.filePath)}`),
    "</skill_routing>",
  );
  return {
    prompt: elements.length > 0 || missing.length > 0 || hint ? paragraphs(block, ...elements) : "",
    selected,
    recommended: selected.filter(({ reason }) => reason !== "explicit"),
    hints: hint ? [{ slug: hint.slug, reason: "lexical-hint" }] : [],
    diagnostics,
    bodies,
  };
}

/**
 * A match by slug hides matches by name; names are tried when no slug fits. Blocked Skills take
 * part, so the caller can report why one is unavailable, and two matches of the same kind are
 * "ambiguous" even if one of them is blocked.
 */
function findSkill(skills: readonly ProjectedSkill[], key: string): ProjectedSkill | "ambiguous" | undefined {
  const bySlug = skills.filter(({ slug }) => toSlugKey(slug) === key);
  const found = bySlug.length > 0 ? bySlug : skills.filter(({ name }) => toSlugKey(name) === key);
  return found.length > 1 ? "ambiguous" : found[0];
}

const attributesOf = ({ name, filePath }: ProjectedSkill) =>
  `name="${attribute(name)}" location="${attribute(filePath)}"`;

const bodyBlock = (skill: ProjectedSkill, body: string) =>
  lines(`<skill ${attributesOf(skill)}>`, `References are relative to ${dirname(skill.filePath)}.`, body, "</skill>");

/**
 * `reason` and `text` go in unescaped, so pass fixed strings here, as both calls above do.
 */
const reference = (skill: ProjectedSkill, reason: string, text: string) =>
  `<skill_reference ${attributesOf(skill)} reason="${reason}">${text}</skill_reference>`;
