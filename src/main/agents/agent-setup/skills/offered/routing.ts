/** Which Skills fit a message that names none. */
import { chineseDeckWords } from "@riziro/shared/decks";
import type { SkillRoutingRules } from "./routing-rules";

export type SkillRoutingReason =
  | "configured-keyword"
  | "skill-creation"
  | "code-task"
  | "feature-design"
  | "implementation-plan"
  | "parallel-task"
  | "recurring-task"
  | "browser-task"
  | "pdf-artifact"
  | "word-artifact"
  | "spreadsheet-artifact"
  | "presentation-artifact";

interface BuiltinRouting {
  /** All must match, and the message must ask for something to be done. */
  intent?: [SkillRoutingReason, ...RegExp[]];
  /** The person does not want it. */
  unless?: RegExp;
  rules?: SkillRoutingRules;
}

/**
 * One hit is enough. The Chinese words match anywhere in the text, while the English ones need
 * word boundaries, so "already" does not count as "read".
 */
const action =
  /请|帮我|修复|排查|实现|开发|优化|修改|更新|重构|审查|检查|生成|创建|制作|合并|拆分|提取|总结|读取|分析|导出|转换|设计|构建|完善|补充|编写|做|\b(?:fix|debug|implement|build|create|review|refactor|merge|extract|summarize|convert|read|write|design|plan)\b/i;
const code =
  /代码|单测|测试用例|回归测试|类型检查|适配器|源码|编译|接口|组件|前端|后端|[\w-]\.(?:tsx?|jsx?|py|rs|go|java|cpp)\b|\b(?:code|bug|adapter|runtime|sdk|api|react|typescript|test|typecheck)\b/i;
/**
 * The lookahead leaves out things that merely carry the word: "写技能卡片" is about a card, so it does
 * not match.
 */
const skillCreation =
  /(?:创建|新建|添加|编写|写|做成|封装成)\s*(?:一?个)?\s*新?\s*(?:skill\b|技能)(?!\s*(?:的时候|时|卡片|编辑器|列表|入口))|\b(?:create|write|make|build)\s+(?:a\s+)?(?:new\s+)?skill\b(?!\s*(?:card|router|editor|catalog))/i;

const noCode = /(?:不要|不用|不需要)再?(?:写|改|修改)?代码|只[做要]?分析|只读|只解释|\bdo not (?:write|change) code\b/i;
/**
 * `things` is regex source, so alternatives and escapes work in it. Up to `distance` signs may lie
 * between the refusal and the thing: with 5, "不要 PDF" matches across its one space.
 */
const refusing = (distance: number, things: string) =>
  new RegExp(`(?:不要|不需要|无需|不用).{0,${distance}}(?:${things})`, "i");
/**
 * The sources alone are joined, so the result ignores case even where a part on its own would not.
 */
const either = (...patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => source).join("|"), "i");

const slides = new RegExp(String.raw`\.pptx\b|\bppt\b|\bpresentation\b|${chineseDeckWords}`, "i");
const noSlides = either(refusing(5, `PPT|${chineseDeckWords}`), /网页\s*PPT/);
const slideTools: SkillRoutingRules = { requiredToolGroups: ["ppt-materials"] };
/** They bring a deck whose looks the new one shall have. */
const fromTemplate = either(
  /(?:按照?|照着?|套用?|沿用|参照|仿照|基于|根据|用)[^，。；\n]{0,30}模[板版]|模[板版][^，。；\n]{0,20}\.(?:pptx|potx)\b/,
  new RegExp(String.raw`(?:照着?|沿用|参照|仿照)[^，。；\n]{0,30}(?:\.(?:pptx|potx)\b|ppt|${chineseDeckWords})`),
  /\b(?:from|with|using|based on)\b.{0,30}\btemplate\b/,
);
/**
 * This settles which of the two deck Skills gets a message. In "用上周的数据做一份 PPT，不要用模板" the words
 * "用模板" satisfy `fromTemplate`, but this pattern matches too. It excludes `pptx-template`, and the
 * lookahead in `pptx` sees it and does not exclude that one.
 */
const noTemplate = refusing(8, "模[板版]");

/**
 * Keys must have the form that `toSlugKey` gives, since callers look entries up by it. A Map has
 * no inherited keys, so a slug such as "constructor" finds nothing.
 */
const builtin = new Map<string, BuiltinRouting>(
  Object.entries<BuiltinRouting>({
    "code-standards": { intent: ["code-task", code], unless: noCode },
    brainstorming: {
      intent: ["feature-design", code, /设计|新增|新功能|架构|需求|\b(?:design|new feature|architecture)\b/i],
      unless: noCode,
    },
    "writing-plans": { intent: ["implementation-plan", code, /计划|实施方案|任务拆分|分阶段|\bplan\b/i] },
    "skill-creator": {
      unless: either(
        refusing(6, "(?:创建|新建|添加|写).{0,10}(?:skill\\b|技能)"),
        /\b(?:do not|don't)\s+(?:create|write|make|build)\s+(?:a\s+)?skill\b/,
      ),
    },
    "agent-collaboration": {
      intent: ["parallel-task", /并行|协作子|多个\s*Agent|多会话|委派|\b(?:parallel|delegate|subagents?)\b/i],
      unless: refusing(5, "并行|协作|委派|Agent"),
      rules: { requiredToolGroups: ["collaboration"], requiredTools: ["delegate_agent"] },
    },
    automation: {
      intent: [
        "recurring-task",
        /每天|每周|每月|定时|定期|周期|自动任务|运行记录|\b(?:recurring|scheduled|daily|weekly)\b/i,
      ],
      unless: either(refusing(5, "定时|自动|周期"), /一次性|\bone.off\b|\bdo not schedule\b/),
      rules: { requiredToolGroups: ["automation"], requiredTools: ["list_automations"] },
    },
    "in-app-browser": {
      intent: ["browser-task", /浏览器|打开网页|网页操作|网站登录|\bbrowser\b|https?:\/\//i],
      unless: /(?:不要|不需要|不使用|不用).{0,5}(?:浏览器|网页)|只用.*(?:API|MCP|CLI)/i,
      rules: { requiredToolGroups: ["browser"], requiredTools: ["BrowserNavigate", "BrowserObserve"] },
    },
    pdf: { intent: ["pdf-artifact", /\bpdf\b/i], unless: refusing(5, "PDF") },
    docx: {
      intent: ["word-artifact", /\.docx\b|Word\s*(?:文档|文件)|\bWord document\b/i],
      unless: refusing(5, "Word|docx"),
    },
    xlsx: {
      intent: ["spreadsheet-artifact", /\.(?:xlsx?|csv|tsv)\b|Excel|电子表格/i],
      unless: refusing(5, "Excel|电子表格"),
    },
    pptx: {
      rules: slideTools,
      intent: ["presentation-artifact", slides],
      unless: either(noSlides, new RegExp(`^(?!.*(?:${noTemplate.source})).*(?:${fromTemplate.source})`, "is")),
    },
    "pptx-template": {
      rules: slideTools,
      intent: ["presentation-artifact", slides, fromTemplate],
      unless: either(noSlides, noTemplate),
    },
  }),
);

/**
 * Signs of full width count as the plain ones. A message is brought into this form once for all Skills: somebody may have
 * pasted a whole log.
 */
export const normalized = (text: string) => text.normalize("NFKC").toLowerCase();

/**
 * An unknown slug gives empty rules. The result is the base onto which a Skill's own rules are
 * combined, and the fallback when those cannot be used.
 */
export const builtinRulesOf = (slugKey: string): SkillRoutingRules => builtin.get(slugKey)?.rules ?? {};

/**
 * The default covers the ends of the text, where there is no neighbour. `\w` means ASCII letters,
 * digits and underscore here, so a Chinese sign next to a Latin word does not make it longer.
 */
const isWordSign = (sign = "") => /\w/.test(sign);

/** A Latin word counts only as a whole one: "api" is not in "capital". */
function holdsWord(text: string, keyword: string): boolean {
  const word = normalized(keyword);
  // A hit inside a longer word does not end the search: in "capital api" the one at index 1 fails
  // and the one at index 8 counts.
  for (let start = text.indexOf(word); start >= 0; start = text.indexOf(word, start + 1)) {
    const end = start + word.length;
    // A side is checked only where the keyword itself has a Latin sign there, so "周会" is found
    // inside "准备周会", which has no spaces to go by.
    const goesOnBefore = isWordSign(word[0]) && isWordSign(text[start - 1]);
    if (!goesOnBefore && !(isWordSign(word.at(-1)) && isWordSign(text[end]))) return true;
  }
  return false;
}

/** True when only the person's own naming may bring the Skill into this message, which is `normalized`. */
export function isExcluded(slugKey: string, text: string, { implicit, excludeKeywords }: SkillRoutingRules): boolean {
  return (
    implicit === false ||
    builtin.get(slugKey)?.unless?.test(text) === true ||
    excludeKeywords?.some((word) => holdsWord(text, word)) === true
  );
}

export function resolveSkillRoutingReason(
  slugKey: string,
  text: string,
  rules: SkillRoutingRules,
): SkillRoutingReason | undefined {
  // Exclusion is tested first and so beats even a configured keyword.
  if (isExcluded(slugKey, text, rules)) return undefined;
  // A configured keyword suffices by itself; no word that asks for an action is needed beside it.
  if (rules.keywords?.some((word) => holdsWord(text, word))) return "configured-keyword";
  if (slugKey === "skill-creator" && skillCreation.test(text)) return "skill-creation";
  // Without a built-in entry or an intent, `reason` stays undefined and the Skill is not routed.
  // That is also how `skill-creator` ends when its own pattern above fails.
  const [reason, ...patterns] = builtin.get(slugKey)?.intent ?? [];
  // None of these patterns has the `g` flag; with it, `test` would remember a position and give
  // different answers for the same message.
  return reason && action.test(text) && patterns.every((pattern) => pattern.test(text)) ? reason : undefined;
}
