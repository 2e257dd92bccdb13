/**
 * What a person's message asks the agent to do with presets. The patterns decide which tools the turn gets, so they are
 * narrow: whoever denies something or only asks about it has asked for nothing.
 */
const PRESET_INTENTS = ["copy", "create", "switch", "propose_update", "propose_default"] as const;
type PresetIntent = (typeof PRESET_INTENTS)[number];
/** The last one comes only from a confirmation. */
export type PresetOperation = PresetIntent | "commit_change";

/**
 * The dot does not match a line break, so the words of one request must stand on one line:
 * "帮我创建一个\n预设" yields nothing.
 */
const gap = (most: number, least = 0) => `.{${least},${most}}`;
/**
 * The list is split at spaces, so no entry may contain one. Entries are regex source, not literal
 * text, which is why a fragment with lookarounds such as `dont` can stand in a list.
 */
const one = (words: string) => `(?:${words.replaceAll(" ", "|")})`;
/**
 * The boundaries keep "recreate" from counting as "create". They suit English only: between two
 * Chinese characters \b does not match, so the Chinese lists use `one` directly.
 */
const word = (words: string) => `\\b${one(words)}\\b`;
const pattern = (...parts: string[]) => new RegExp(parts.join(""), "iu");

const asking = "请 帮我 给我 替我";
const preset = one("预设 preset");
const presetOrMode = one("预设 preset 模式");
const englishPreset = "\\b(?:agent\\s+)?preset\\b";
const making = "创建 新建 建立 建个 建一个";
const copying = "复制 拷贝 克隆";
const switching = "切换 换成 改用";
const changing = "更新 修改 编辑 调整";
const toDefault = "设为默认 设置默认 改为默认 作为默认";
const sessionWord = "\\b(?:this\\s+)?session\\b";

/**
 * One matching form is enough for an intent, and a message may have several. "基于标准预设创建一个新预设" is a
 * copy through 基于 + 标准 + 预设 + 创建, and a create through 创建 + 一个新 + 预设.
 */
const families: Record<PresetIntent, readonly RegExp[]> = {
  create: [
    pattern(one(asking), gap(24), one(`${making} 固化 保存为 做成`), gap(24), preset),
    pattern(one("把 将"), gap(48, 1), one("固化 保存 沉淀 做成"), gap(16), preset),
    pattern(one(making), gap(24), preset),
    pattern(word("create make save"), gap(32), englishPreset),
  ],
  copy: [
    pattern(one(copying), gap(24), preset),
    pattern(one("基于 从"), gap(32, 1), preset, gap(24), one("创建 新建 派生 复制")),
    pattern(word("copy clone duplicate"), gap(32), englishPreset),
  ],
  switch: [
    pattern(one(asking), gap(20), one(switching), gap(32), presetOrMode),
    pattern(one("把 将"), gap(16), one("当前 这个"), "?会话", gap(20), one(switching), gap(32), presetOrMode),
    pattern(one(switching), gap(32), preset),
    pattern(word("switch change move"), gap(24), sessionWord, gap(24), englishPreset),
    pattern(word("switch change"), gap(24), englishPreset),
  ],
  propose_update: [
    pattern(one(`${asking} 把 将`), gap(32), one(changing), gap(48), preset),
    pattern(word("update edit modify change"), gap(32), englishPreset),
  ],
  propose_default: [
    pattern(one(`${asking} 把 将`), gap(48), one(toDefault), gap(48), preset),
    pattern(one(`${asking} 把 将`), gap(48), preset, gap(48), one(toDefault)),
    pattern(word("set make"), gap(32), englishPreset, gap(16), word("default")),
  ],
};

const actions = `创建 新建 建立 ${copying} ${switching} ${changing} ${toDefault}`;
/** "不用急，创建一个预设" denies nothing that comes after the comma. */
const within = (most: number) => `[^，。！？；,!?;\\n]{0,${most}}`;
/** "创建一个禁止修改文件的预设" only describes it. */
const notDescribing = `(?<!${one(`${actions} 固化`)}${within(32)})`;
/** "分别", "特别" and "别的" forbid nothing. */
const dont = "(?<![分特级区类识个辨鉴差派性])别(?![的人名处])";
/**
 * A single match here voids the whole message, including other requests in it: "预设有哪些？顺便创建一个预设"
 * gives no intents. The first two forms use `within` between the denial or question and its
 * action, so punctuation ends their reach. In "不用急，帮我创建一个预设" the comma separates 不用 from 创建, and
 * the request stands.
 */
const calledOff: readonly RegExp[] = [
  pattern(notDescribing, one(`不要 无需 不用 ${dont} 禁止`), within(16), one(`${actions} 固化`), gap(32), presetOrMode),
  pattern(
    notDescribing,
    one("为什么 为何 怎么 如何 是否 能否 能不能 可不可以"),
    within(48),
    one(actions),
    gap(32),
    presetOrMode,
  ),
  pattern(preset, gap(20), one("是什么 有什么 有哪些 需要什么 需要哪些 怎么实现 如何实现 安全吗 会不会")),
];

/**
 * Intents come back in the order of PRESET_INTENTS, not in that of the message. The shared
 * patterns have no g flag, so `test` keeps no position between calls.
 */
export function detectPresetIntents(message: string): readonly PresetIntent[] {
  const text = message.trim();
  if (!text || calledOff.some((form) => form.test(text))) return [];
  return PRESET_INTENTS.filter((intent) => families[intent].some((form) => form.test(text)));
}

/**
 * Anchored at both ends, so the reply must be the entire message. "确认执行" passes through the
 * optional 执行 at the end, while "确认，执行" fails because a comma is not among the marks allowed.
 */
const confirmation =
  /^(?:确认|确定|同意|执行|提交|好|好的|可以|就这样|确认提交|yes|approve|confirm)\s*[。.!！]?(?:\s*执行)?$/iu;
/**
 * Anchored in the same way, so "no" cancels but "note" and "取消它" do not.
 */
const cancellation = /^(?:取消|拒绝|不要|不执行|撤销|算了|no|cancel|reject)\s*[。.!！]?$/iu;

export const isPresetChangeConfirmation = (message: string): boolean => confirmation.test(message.trim());
export const isPresetChangeCancellation = (message: string): boolean => cancellation.test(message.trim());
