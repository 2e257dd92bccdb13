/** What could keep a Skill from being found or from working. It changes nothing. */
import { statSync } from "node:fs";
import { join } from "node:path";
import { findProgram } from "@riziro/desktop/processes";
import { describeSkill, type SkillDescriptor } from "@riziro/storage/skills";
import type { SkillCard } from "@riziro/shared/messages";
import { toSlugKey } from "@riziro/shared/paths";
import { skillManifestToRoutingHints } from "@riziro/shared/skills";
import { builtinRulesOf } from "./routing";
import { combineRoutingRules, readRoutingFile, type SkillRoutingRules } from "./routing-rules";
import type { SkillPlace } from "./skill-facts";
import { readSkillHeader } from "./skill-text";

type SkillLintDiagnostic = SkillCard["doctor"][number];

interface SkillToLint extends SkillPlace {
  /** Why the lines at the top of its SKILL.md cannot be read. */
  frontmatterError?: string | undefined;
  /** Those of its routing file. */
  sidecar?: SkillRoutingRules | undefined;
}

/**
 * Counted in UTF-16 units, so a common Chinese character is one: 19 are reported, 20 pass.
 */
const SHORTEST_DESCRIPTION = 20;
const LARGEST_KIB = 64;
/**
 * Searched for anywhere in the description and in either case. "Use when", "use this skill for"
 * and "when the user" match, while "used for" does not, since a space must follow "use". Without
 * the `g` flag, `test` keeps no position between Skills.
 */
const USAGE_MARK =
  /\buse (?:this |it )?(?:skill )?(?:when|for)\b|\bwhen the user\b|适用|场景|什么时候|何时|当用户|用户(?:要求|提到|说|给出)|用于|时使用/i;
/**
 * Compared letter by letter, so a manifest that says "Desktop" is reported.
 */
const HOST_CLASSES = ["desktop"];

/**
 * Reads the Skill from disk synchronously and returns the findings in the order of the checks
 * below. The caller must bring what takes waiting: the frontmatter error and the routing file.
 */
export function lintSkill(input: SkillToLint): SkillLintDiagnostic[] {
  const { frontmatterError, sidecar = {} } = input;
  const skill = { ...describeSkill(input.path), slug: input.slug };
  const hints = skillManifestToRoutingHints(skill.manifest);
  // Only the check of keywords wants the merged rules. Merging hides where a rule came from, so
  // the check for double declarations below compares `hints` and `sidecar` themselves.
  const rules = combineRoutingRules(builtinRulesOf(toSlugKey(skill.slug)), sidecar, hints);
  const findings: SkillLintDiagnostic[] = [];
  const report: Report = (code, severity, message, field) =>
    void findings.push({ code, severity, ...(field && { field }), message });

  if (frontmatterError) {
    const message = `frontmatter 解析失败（这里仍会逐行读出名称和描述，其他 Agent 工具可能不加载这个 Skill）：${frontmatterError}`;
    report("frontmatter-invalid", "error", message, "frontmatter");
  }
  lintManifest(skill, report);
  // Compared with `undefined` because `implicit: false` and an empty list are declarations too.
  // All such fields share one finding: with `keywords` and `implicit` in both places, its field is
  // "keywords、implicit".
  const twice = routingFields.filter((field) => hints[field] !== undefined && sidecar[field] !== undefined).join("、");
  if (twice) {
    const message = `清单与 riziro-routing.json 同时声明了路由字段：${twice}；建议只保留清单`;
    report("routing-duplicated", "warning", message, twice);
  }
  lintDescription(skill.description, report);
  lintKeywords(rules, skill.description, report);
  lintNeeds(skill, report);
  // A missing SKILL.md counts as 0 bytes and gives no finding here; other failures, such as a
  // denied permission, still throw.
  const kib = (statSync(join(input.path, "SKILL.md"), { throwIfNoEntry: false })?.size ?? 0) / 1024;
  if (kib > LARGEST_KIB) {
    report("body-oversize", "warning", `SKILL.md 体积 ${Math.round(kib)} KiB，超过建议上限 ${LARGEST_KIB} KiB`);
  }
  return findings;
}

type Report = (code: string, severity: SkillLintDiagnostic["severity"], message: string, field?: string) => void;

const routingFields = [
  "keywords",
  "excludeKeywords",
  "implicit",
  "requiredTools",
  "requiredMcpServers",
  "requiredToolGroups",
] as const;

function lintManifest(skill: SkillDescriptor, report: Report): void {
  const { slug, declaredSlug, manifest, frontmatter, issues, hasManifest } = skill;
  if (!hasManifest) {
    report("manifest-missing", "info", "没有 SKILL.json：元数据、依赖与来源只能从 frontmatter / 侧车推导");
  }
  // The many codes of `issues` become two here, while severity, message and field pass through
  // unchanged.
  for (const { code, severity, message, field } of issues) {
    if (code === "duplicate-description") continue;
    report(code === "unknown-field" ? "manifest-unknown-field" : "manifest-invalid", severity, message, field);
  }
  if (declaredSlug && declaredSlug !== slug) {
    const message = `清单 slug（${declaredSlug}）与目录名（${slug}）不一致，加载位置仍按目录名`;
    report("manifest-slug-mismatch", "warning", message, "slug");
  }
  for (const [field, note] of [
    ["name", ""],
    ["version", "（生效的是清单版本）"],
  ] as const) {
    // A value that only one side gives is no conflict. The comparison is by text, so "1.0" and
    // "1.0.0" are reported as different.
    const [ofCard, ofText] = [manifest?.[field], frontmatter[field]];
    if (!ofCard || !ofText || ofCard === ofText) continue;
    const message = `清单 ${field} 与 frontmatter 不一致：${ofCard} / ${ofText}${note}`;
    report("manifest-frontmatter-mismatch", "warning", message, field);
  }
}

/**
 * An empty description ends the check at once, so its error is not followed by two warnings that
 * say the same. A short one without a usage scene gets both warnings.
 */
function lintDescription(description: string, report: Report): void {
  if (!description) return report("description-missing", "error", "缺少描述：模型与路由都无法联想到这个 Skill");
  if (description.length < SHORTEST_DESCRIPTION) {
    report("description-too-short", "warning", `描述只有 ${description.length} 字，建议写清做什么、什么时候用`);
  }
  if (!USAGE_MARK.test(description)) {
    const message =
      "描述里没有「什么时候用」的场景说明（如 Use when: 画图表、流程图）：模型只读得到描述，很难联想到这个 Skill";
    report("description-no-usage-marker", "warning", message);
  }
}

function lintKeywords({ keywords = [], implicit }: SkillRoutingRules, description: string, report: Report): void {
  if (keywords.length === 0) {
    const message = "没有词表：只靠描述与模型联想命中（这是推荐做法，不用补词表）";
    // Only an explicit `false` silences this; an `implicit` that is not set does not.
    if (implicit !== false) report("keywords-missing", "info", message);
    return;
  }
  report("keywords-deprecated", "info", "词表已弃用，仅为兼容保留：新 Skill 请把用户的说法写进描述，不要再写词表");
  const text = description.toLowerCase();
  const written = keywords.map((word) => word.toLowerCase()).filter((word) => text.includes(word));
  // A keyword also counts as covered when it contains a written one or lies within it. With the
  // description "写周报" and the keywords 周报, 写周报告 and 月报, only 周报 is written; 写周报告 contains it, so
  // just 月报 is missing.
  const missing = keywords.filter((keyword) => {
    const word = keyword.toLowerCase();
    return !written.some((other) => other.includes(word) || word.includes(other));
  });
  if (missing.length > 0) {
    const examples = missing.slice(0, 3).join("、");
    const message = `有 ${missing.length} 个词表词描述里没写（如 ${examples}）：模型读不到词表，建议把它们也写进描述`;
    report("triggers-in-manifest", "info", message, "triggers.keywords");
  }
  // Stricter than the check above, as each keyword must itself be in the description. With 周报 and
  // 写周报告 for "写周报", neither finding appears.
  if (description && written.length === keywords.length) {
    report("keywords-redundant", "info", "词表词都已写在描述里：词表只剩确定性匹配的作用，不再是补充信息");
  }
}

/** Which tools there are is known only in a turn. */
function lintNeeds({ manifest }: SkillDescriptor, report: Report): void {
  // Windows' Python has no number in its name.
  for (const command of manifest?.dependencies?.commands ?? []) {
    // For a command other than python3 the right side is `false`, so a program that was not found
    // is reported.
    if (findProgram(command) ?? (command === "python3" && findProgram("python"))) continue;
    report("dependency-command-missing", "warning", `这台电脑上没有找到需要的程序: ${command}`);
  }
  for (const hostClass of manifest?.requires?.hostClasses ?? []) {
    if (HOST_CLASSES.includes(hostClass)) continue;
    const message = `宿主语义类不存在（清单声明了但宿主没提供）: ${hostClass}`;
    report("host-class-missing", "warning", message, "requires.hostClasses");
  }
}

/** Other agent tools read these lines more strictly than we do. */
async function checkSkillFrontmatter(folder: string): Promise<string | undefined> {
  // A header that cannot be read becomes an empty text below, which parses without an error, so
  // this check stays silent about a missing file.
  const header = await readSkillHeader(join(folder, "SKILL.md")).catch(() => undefined);
  const { parse } = await import("yaml");
  try {
    // The first and last lines are cut off as the fences. If the header ends with a line break,
    // the last line is empty and the closing fence is still there, so the pattern removes it:
    // "---\nname: a\n---\n" and the same without its final break both leave "name: a".
    parse(
      header
        ?.split("\n")
        .slice(1, -1)
        .join("\n")
        .replace(/\n(?:---|\.\.\.)\s*$/, "") ?? "",
    );
    return undefined;
  } catch (error) {
    // Only the first line is kept, since the text goes into a one-line message.
    return error instanceof Error ? error.message.split("\n", 1)[0] : String(error);
  }
}

/** All that can be said of a Skill without a turn. */
export async function examineSkill(skill: SkillPlace): Promise<SkillLintDiagnostic[]> {
  // A routing file that fails to load counts as none, so the other checks still run.
  const [frontmatterError, sidecar] = await Promise.all([
    checkSkillFrontmatter(skill.path),
    readRoutingFile(skill.path).catch(() => undefined),
  ]);
  return lintSkill({ ...skill, frontmatterError, sidecar });
}
