/** Whether a session works on a presentation: then the agent gets the tools that plan and check slides. */

interface DeckCapabilityDecision {
  decision: "activate" | "stay_active" | "deactivate" | "inactive";
  active: boolean;
  reason: "explicit_exit" | "active_session" | "explicit_ppt_intent" | "deck_continuation" | "no_ppt_intent";
}

/**
 * Keeps no state of its own: the caller passes in whether the session is active. The order
 * decides. Leaving is tested first, because an active session would otherwise answer "stay_active"
 * to its own exit; it yields "deactivate" even where nothing was active.
 */
export function decidePptCapability(turn: {
  userMessage: string;
  active: boolean;
  hasActiveDeckProject: boolean;
}): DeckCapabilityDecision {
  const message = turn.userMessage.trim();
  if (leaving.some((pattern) => pattern.test(message))) {
    return { decision: "deactivate", active: false, reason: "explicit_exit" };
  }
  if (turn.active) return { decision: "stay_active", active: true, reason: "active_session" };
  // Both words are needed: "总结一下这份 PPT" names a deck but makes nothing, and "做一份周报" makes
  // something that is no deck.
  if (deck.test(message) && making.test(message)) {
    return { decision: "activate", active: true, reason: "explicit_ppt_intent" };
  }
  if (turn.hasActiveDeckProject && continuing.test(message)) {
    return { decision: "activate", active: true, reason: "deck_continuation" };
  }
  return { decision: "inactive", active: false, reason: "no_ppt_intent" };
}

/** What Chinese calls slides. */
export const chineseDeckWords = "幻灯片|演示文稿|演示稿|课件";

/**
 * `\b` keeps "pptextract" from counting as "ppt". It stands around the Latin words only, since
 * JavaScript sees no word boundary between Chinese characters.
 */
const deckWord = String.raw`(?:\b(?:pptx?|power ?point|slides?|slide deck|presentation)\b|${chineseDeckWords})`;

const deck = new RegExp(deckWord, "i");

const making =
  /做|制作|生成|创建|新建|写|画|设计|准备|整理|转成|转为|改|美化|优化|完善|润色|排版|更新|补充|来一|出一|\b(?:make|create|build|generate|design|prepare|draft|write|turn|convert|improve|update|revise|polish|redesign)\b/i;

const continuing =
  /继续|接着|下一页|上一页|这一?页|[加删换]一?页|第\s*[\d一二三四五六七八九十]+\s*页|封面|目录页|封底|\b(?:continue|go on|(?:next|previous|this|last|title|add a|another) (?:page|slide))\b/i;

// "不要 PPT 默认模板" speaks of a template and not of leaving: the thing that ends must be the deck itself.
const clauseEnd = String.raw`\s*(?:模式|任务|制作|工作|能力|mode)?\s*(?:了|啦|吧)?\s*(?:$|[，。！？；、,.!?;\n])`;
/**
 * Tried against the trimmed message, where one match is enough. "退出 PPT 模式" fits the first
 * pattern, as the clause ends after "模式"; "结束 PPT 的最后一页" does not, as "的" follows the deck word.
 */
const leaving = [
  `(?:退出|离开|结束|关闭|停止)[^，。；\\n]{0,4}${deckWord}${clauseEnd}`,
  `(?:不|别|不用|不想|不需要|不必)再?(?:做|写|改|弄|搞|继续)[^，。；\\n]{0,4}${deckWord}${clauseEnd}`,
  `${deckWord}\\s*(?:就|先|暂时|都)*(?:不用|不|别)再?(?:做|写|改|弄|搞|需要|要)了`,
  `${deckWord}\\s*(?:就|先)?(?:到此为止|到这里|到这儿)`,
  `\\b(?:exit|leave|quit|stop|end)\\b(?: (?:working on|making|the|this|these|my)){0,2} ${deckWord}${clauseEnd}`,
].map((source) => new RegExp(source, "i"));
