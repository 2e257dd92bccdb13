/**
 * What people mean who answer in words of their own. A yes says nothing else: each of its words has to be known. What asks
 * back, hesitates or says two things at once is unclear, and neither allows nor refuses.
 */

export type Meaning =
  | "yes"
  /** And they do not want to be asked again. */
  | "always"
  | "no"
  /** Not now. */
  | "wait"
  /** Something of their own, for the agent to read: what it has asked for is not wanted as it is. */
  | "wish"
  | "unclear";

/**
 * A deed alone agrees, and one that follows a no belongs to it. An act is what agents ask leave for: after a yes it says
 * nothing new. An aside says nothing about the matter.
 */
type Kind = Exclude<Meaning, "wish"> | "deed" | "act" | "aside";

const AGREEING =
  "允许 同意 批准 准许 许可 确认 确定 可以 赞成 支持 通过 放行 好 行 是 对 可 成 妥 准 批 赞 嗯 恩 得 要 需要 正确 必须 当然";
const refused = AGREEING.replaceAll(/[^ ]+/g, "不$&");

const WORDS: Readonly<Record<Kind, string>> = {
  yes: `${AGREEING} 没问题 没有问题 没意见 没毛病 没关系 没事 没错 不要紧 太好了 赞同 认可 允了 准奏 棒 牛 稳 妥妥 先允许 冲 走着 走你 按方案 照你的 怎么都行 怎样都行 咋都行 按计划 照计划 按这个 照这个 按你说的 照你说的 照做 照办 放心 走起 搞起 成交 得嘞 巴适 克以 可已 阔以 欧了 欧克 奥克 对头 得行 无误
    中 系 昂 keyi hao yse ye okk okkk kk sounds looks
    都行 随便 随你 随意 无所谓 看着办 看着弄 看着来 你定 你来定 你决定 你说了算 听你的
    ok okay okey oki okie yes yeah yep yup ya y k sure allow allowed approve approved accept accepted agree agreed confirm confirmed go fine alright right correct lgtm absolutely whatever オーケー オッケー はい`,
  always: `总是 始终 一直 永远 每次 本次会话 这次会话 本会话 整个会话 以后都 今后都 以后这种 以后这类 这个会话 当前会话 一律 别问 不用问 不要问 不必问 不用再问 不要再问 别再问 不必再问 不用问我 不用再问我 别再问我
    以后别问 以后不用问 以后不要问 不用每次都问 不用每次都问我 always`,
  no: `${refused} 不能 不用 不许 不必 不想 不干 不 别 甭 没 没有 没必要 没有必要 禁止 拒绝 驳回 否决 否 反对 取消 撤销 撤回 放弃 作罢 中止 终止 停止 停下 停手 停 住手 打住 免了 算了 先算了 够了
    叫停 喊停 中断 跳过 拒 达咩 哒咩 休想 没门 勿 严禁 skip 唔好 唔得 唔使 莫 莫要 不得行
    no nope nah n not dont never deny denied reject rejected refuse stop cancel abort いいえ だめ ダメ`,
  wait: "等 等等 等一等 等我 等下 等会 先等 稍等 稍候 慢着 且慢 暂停 停一下 先别 先不 先不要 先停 先等等 不急 别急 再说 再看 再议 晚点 待会 待会儿 回头 想想 考虑 看看 先看看 看看先 看完 看一下 先看 先放着 先放一放 先放放 先搁着 缓缓 先缓 缓一缓 过会儿 过一会儿 我确认 我确认一下 我问一下 我问问 在开会 不方便 wait hold later",
  unclear: `好麻烦 真麻烦 也是 你好 您好 去你 行行好 干得好 做得好 做好 做好了 你确定 确定要 没问题吧 没事吧 没关系吧 对了 行了 好了 是了 得了 你对 您对 说得对 说的对 用一下 来一下 去一下 上一下 不知道 不了解 不明白 不太明白 没明白 不懂 不太懂 没懂 没看懂 看不懂 什么 啥 干嘛 干吗 干什么 干啥 做什么 做啥 怎么 可是 要是 只是 或是 呃 额 看情况 应该 可能 大概 也许 不一定 未必 maybe perhaps why what
    好不好 行不行 是不是 要不要 对不对 可不可以 能不能 可以不 不是不 没有不 并非不 不得不 别停 不停 不要停 别取消 不取消 不要取消 不反对 不拒绝`,
  deed: "整 开干 开工 动手 安排 执行 运行 继续 接着 恢复 开始 操作 进行 做 干吧 这么干 弄 搞 动 跑 办 来 去 用 上 这样 这么 这么办 这么做 先执行 先做 先开始 先继续 先这样 这么办 这么做 do run start begin execute continue proceed resume",
  act: `删 删除 删掉 清理 清空 安装 装 装上 卸载 下载 上传 发 发送 发出 发布 推 推送 提交 部署 压缩 解压 打包 移动 重命名 重启 打开 访问 联网
    写入 覆盖 保存 创建 新建 合并 购买 付款 下单 delete remove install push send`,
  aside: `的 了 吧 啊 呀 呢 哟 呗 哇 嘿 哦 噢 喔 哈 嘞 啦 哒 滴 嘛 呐 儿 吗 么 那 那就 就 就是 还是 请 麻烦 谢谢 多谢 感谢 辛苦 对不起 抱歉 不好意思 你 您 我 直接 现在 马上 赶紧 赶快 快 快点 立刻 立即 觉得 认为 感觉 我看 这边 完全 非常 肯定 挺 大胆 拜托 本次 仅 此 此次 暂时 方案 收到 知道 了解 明白 都 全 全部 一起 也 再 很 不错 绝对 千万
    一下 一次 这次 那么 这个 这条 这次 命令 操作 计划 并 自动审批 下去 工作 目标 亲 h please pls thanks thank thx you it that thats this then now ahead on once the plan goal good for by me to can thing lets`,
};

const KINDS = new Map(
  Object.entries(WORDS).flatMap(([kind, words]) => words.split(/\s+/).map((word) => [word, kind as Kind] as const)),
);
const LONGEST = Math.max(...[...KINDS.keys()].map(({ length }) => length));

/** As they are often typed. */
const TRADITIONAL =
  "許许繼继續续執执認认對对沒没問问題题開开準准謝谢請请這这樣样來来後后動动幹干辦办確确總总絕绝駁驳會会過过計计劃划運运隨随聽听應应該该";
const simplified = new Map(TRADITIONAL.match(/../g)!.map(([from = "", to = ""]) => [from, to]));

const SIGNS: readonly (readonly [RegExp, string])[] = [
  [/\bno (?:problem|worries|objection)s?(?: at all)?\b|[冇木米么莫无]得?问题/gu, "ok"],
  [/\bnot (?:now|yet)\b|\b(?:(?:give me|just) )?(?:one|a) (?:sec|second|moment|minute)\b/gu, "等等"],
  [/\b(?:do not|don['’]?t|not|never) (?:allow|approve|accept|agree|confirm)\w*|\babsolutely not\b/gu, "不行"],
  [/不过(?![关审期])/gu, "，但是"],
  [/h{2,}/gu, "h"],
  [/不\s*ok|\bnot ok\b/gu, "不行"],
  [/\[(?:ok|强|赞|好的|耶|鼓掌)\]|[👍👌✅🆗🙆👏💯✔☑]/gu, "好"],
  [/\[(?:弱|不)\]|[👎❌🙅🚫✖⛔]/gu, "不要"],
  [/[✋⏸]/gu, "等等"],
  [/\[(?:疑问|疑惑|思考|问号)\]|[🤔❓❔🤨😕🧐]/gu, "?"],
  [/\[\p{Script=Han}{1,4}\]/gu, ""],
];
/** Who does it themselves has not said that the agent may. */
const BY_THEMSELVES =
  /我(?:自己|要|现在|马上|直接|先|再|也)*(?:来|去|上|做|干|弄|搞|整|用|办|跑|动|要|开始|继续|执行|运行)/;
const UNSURE = /[?⁇…吗]|^再|\.{2,}|。{2,}|么[\p{P}\s]*$/u;
/** What comes after a yes, and takes some of it back or adds to it. */
const TURNS = /但|可是|不过|然而|另|还|除|只|改|换|加|留|先|记得|注意|把|照|按|but|only|except|first|also/;
const TURNS_AT_ONCE = new RegExp(`^(?:${TURNS.source})`);
/** "同意书", "成都" and "算了一下" are neither yes nor no. */
const NAMES =
  /^(?:(?:同意|允许|许可|批准)(?:书|栏|率|人|证|函|按钮|键|框|名单|列表)|成都|行动|停用|不等式|是否|别的|算了一下)/u;
/** Before what nobody knows here they speak of something else: "支持导出", "取消按钮", "看看目录". */
const TAKES_OBJECT =
  /^(?:支持|通过|确认|确定|需要|必须|取消|停止|终止|中断|跳过|放弃|反对|禁止|拒绝|没有?|停|等|安排)$/;
const WAITS = /^(?:先[别不]|等|稍|暂停|停|慢着)/;
/** "1" and "第二个" name what nobody has offered. */
const PLACES = /^[\d第个选和前后最一二两三四五六七八九十]+$/;
/** Who agrees with a word that nobody knows here is asked once more. A longer text is for the agent. */
const SHORT = 6;
/** So short a word may be a yes of some place, or of another language, or a slip of the keys. */
const TINY = /^(?:\p{Script=Han}{1,2}|[a-z]{1,3}|[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー]{1,6})$/u;

const inSimplified = (text: string) =>
  text.replaceAll(/\p{Script=Han}/gu, (letter) => simplified.get(letter) ?? letter);

const plainWords = (text: string): string =>
  SIGNS.reduce(
    (all, [signs, word]) => all.replace(signs, word),
    inSimplified(text.normalize("NFKC").toLowerCase()),
  ).replaceAll(/['’]/g, "");

const REPLIES: readonly (Kind | undefined)[] = ["yes", "always", "no", "wait"];

/** Whether it speaks to what was asked. Who begins otherwise, and is free to say anything, may want something else. */
export function isReply(text: string): boolean {
  const said = plainWords(text);
  const words = wordsIn(said);
  const rest = restOf(words);
  if (!rest || PLACES.test(rest) || TINY.test(rest)) return true;
  const clause = said.split(/[\p{P}\n]+/u).find((part) => part.trim()) ?? "";
  const isAgreed = !restOf(wordsIn(clause)) && ["yes", "always"].includes(meaningOf(clause));
  return isAgreed || REPLIES.includes(words.find(({ kind }) => kind !== "aside")?.kind);
}

export function meaningOf(text: string): Meaning {
  const said = plainWords(text);
  const words = wordsIn(said);
  const rest = restOf(words);
  const has = (...some: Kind[]) => words.some(({ kind }) => kind && some.includes(kind));
  const isUnsure = UNSURE.test(said) || BY_THEMSELVES.test(said);
  if (rest) {
    if (PLACES.test(rest)) return "unclear";
    if (isUnsure || has("no") || rest.length > SHORT || TURNS.test(rest)) return "wish";
    return has("wait") ? "wait" : has("yes") || TINY.test(rest) ? "unclear" : "wish";
  }
  if (isUnsure || has("unclear")) return "unclear";
  if (has("no", "wait")) return has("yes") ? "unclear" : !has("no") ? "wait" : has("act") ? "wish" : "no";
  return !has("yes", "deed") || (has("act") && !has("yes")) ? "unclear" : has("always") ? "always" : "yes";
}

interface Word {
  text: string;
  /** Undefined for what says something of its own. */
  kind: Kind | undefined;
}

const restOf = (words: readonly Word[]): string => words.flatMap(({ kind, text }) => (kind ? [] : text)).join("");

/** A foreign word is known as a whole, or not at all. */
const wordsIn = (said: string): Word[] =>
  (said.match(/\p{Script=Han}+|[^\P{L}\p{Script=Han}]+|\d+/gu) ?? []).flatMap((run) =>
    /\p{Script=Han}/u.test(run) ? chineseWordsIn(run) : { text: run, kind: KINDS.get(run) },
  );

const segmenter = new Intl.Segmenter("zh", { granularity: "word" });

function chineseWordsIn(run: string): Word[] {
  const words: Word[] = [];
  const begins = new Set(Array.from(segmenter.segment(run), ({ index }) => index));
  let at = 0;
  while (at < run.length) {
    const after = run.slice(at);
    const [name] = NAMES.exec(after) ?? [];
    const text = name ?? knownAt(after) ?? after[0]!;
    at += text.length;
    const next = run.slice(at);
    const isBeforeUnknown = next !== "" && !knownAt(next) && !TURNS_AT_ONCE.test(next);
    const isAfterUnknown = words.length > 0 && !words.at(-1)!.kind;
    // "完成" and "成绩" hold no yes, and "别墅" no refusal.
    const isPart = /^[不别甭莫]$/.test(text)
      ? isBeforeUnknown && !begins.has(at)
      : text.length === 1 && (isBeforeUnknown || isAfterUnknown);
    const kind = name ? undefined : KINDS.get(text);
    const takesObject = TAKES_OBJECT.test(text) || (kind === "wait" && !WAITS.test(text));
    const isOther = kind !== "aside" && (isPart || (isBeforeUnknown && takesObject));
    words.push({ text, kind: isOther ? undefined : kind });
  }
  return words;
}

function knownAt(text: string): string | undefined {
  for (let end = Math.min(LONGEST, text.length); end > 0; end -= 1) {
    if (KINDS.has(text.slice(0, end))) return text.slice(0, end);
  }
  return undefined;
}
