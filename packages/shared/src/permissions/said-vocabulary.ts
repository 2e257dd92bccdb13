/**
 * The words with which people agree, refuse and put off. Each has a kind, which is what it says by itself, and a part, which
 * is how it may stand in a sentence that agrees (`said-consent.ts`): "同意" and "需要" both agree, "需要同意" does not.
 */

import { inSimplified } from "../simplified-letters";

type Kind =
  | "yes"
  /** And they do not want to be asked again. */
  | "always"
  | "no"
  | "wait"
  | "unclear"
  /** Alone it agrees, and after a no it belongs to that. */
  | "deed"
  /** What agents ask leave for: after a yes it says nothing new. */
  | "act"
  /** Says nothing about the matter. */
  | "aside";

export interface KnownWord {
  kind: Kind;
  /** A letter; "?" where the word has no place in a sentence that agrees. */
  part: string;
}

const REFUSABLE =
  "允许 同意 批准 准许 许可 确认 确定 可以 赞成 支持 通过 放行 好 行 是 对 系 可 成 妥 准 批 赞 恩 得 要 需要 使 正确 必须 当然 太好 太行 太对 太妥";
const refused = REFUSABLE.replaceAll(/[^ ]+/g, "不$&");

const ROWS: readonly (readonly [Kind, part: string, words: string])[] = [
  [
    "yes",
    "E",
    `好 行 可 成 妥 中 准 批 赞 嗯 恩 棒 牛 稳 嗯哼 太好了 妥妥 冲 走着 走你 走起 搞起 成交 得嘞 巴适 得行 欧了 欧克 奥克 准奏 允了 必须可以 当然 完全正确 就是这样 没关系 没事 不要紧
    keyi hao haode haoba xing tongyi meiwenti ok okay okey okk okkk okok oki okie kk k yes yse yeah yep yup ya y sure alright fine go lgtm absolutely definitely certainly roger オーケー オッケー はい`,
  ],
  ["yes", "S", "是 对 系 得 能 能行 要得 昂 正确 对头 无误 没错 right correct"],
  ["yes", "F", "可以 克以 可已 阔以 看着办 看着弄 看着来 随意 按这个 照这个 照做 照办"],
  [
    "yes",
    "U",
    `没问题 没有问题 没意见 没有意见 没毛病 都可以 都行 都好 怎么都行 怎样都行 咋都行 怎么都可以
    随便 请便 随便你 随你 随你便 无所谓 你定 你来定 你决定 由你 由你定 由你决定 依你 就依你 交给你 交给你了 你处理吧 处理吧 你定就行 你定就好 你决定就行 你决定就好 你说了算 听你的 whatever`,
  ],
  [
    "yes",
    "G",
    `允许 同意 批准 准许 许可 赞成 支持 通过 放行 双手赞成 举双手赞成 赞同 认可 先允许 准了 批了 妥了 批准并自动审批
    granted allow allowed approve approved accept accepted agree agreed`,
  ],
  ["yes", "C", "确认 确定 confirm confirmed"],
  ["yes", "N", "要 需要 必须"],
  [
    "always",
    "a",
    `总是 始终 一直 永远 每次都 本次会话 这次会话 本会话 整个会话 以后都 以后也 今后都 以后这种 以后这类 这个会话 当前会话 一律 always`,
  ],
  [
    "always",
    "z",
    `别问 不用问 不要问 不必问 不用再问 不要再问 别再问 不必再问 不用问我 不用再问我 别再问我 不要再问我 以后别问 以后别再问 以后不用问 以后不要问 以后不用再问
    下次不用问 下次别问 不用每次问 不用每次都问`,
  ],
  [
    "no",
    "n",
    `${refused} 不能 不用 不许 不必 不想 不干 不玩 不该 不应该 不应当 不 别 甭 没 没有 没必要 没有必要 没这个必要 禁止 拒绝 驳回 否决 否 反对 取消 撤销 撤回 放弃 作罢 中止 终止 停止 停下 停手 停 住手 打住 免了 拉倒 省省 歇着 算了 算啦 先算了 够了
    叫停 喊停 中断 跳过 拒 滚 达咩 哒咩 母汤 休想 想都别想 没门 退回 打回 不予 不予批准 不予同意 不予通过 不太可以 勿 严禁 莫 莫要 咪 不得行 先不用 可不行 可不能 可不要 可别 skip
    buxing bukeyi buyao buyong no nop nope nah n ng disagree not dont never deny denied reject rejected refuse stop cancel abort いいえ だめ ダメ`,
  ],
  [
    "wait",
    "?",
    `等 等等 等一等 等我 等下 等会 等会儿 先等 稍等 稍候 稍后 慢着 慢点 慢慢来 且慢 暂停 停一下 停一停 先别 先不 先不要 先停 先停一停 先等等 先等等看 急什么 不急 别急 先别急 不着急 别着急 再说 再看 再议 晚点 待会 待会儿
    回头 回头说 一会儿再说 改天 下次再说 想想 考虑 看看 先看看 看看先 看完 看一下 先看 先放着 先放一放 先放放 先搁着 缓缓 先缓 先缓缓 缓一缓 过会儿 过一会儿 在开会 开会呢 在忙 忙 忙着 没空 没时间 开会中 开车中 过几天 过两天 以后吧 下次吧 下次一定 不方便 wait hold later pause busy`,
  ],
  [
    "unclear",
    "?",
    `也是 先这样 去你 去去去 行行好 干得好 做得好 做好 做好了 你确定 确定要 没问题吧 没事吧 没关系吧 没意见吧 没毛病吧 没错吧 没事了 那就好 用一下 来一下 去一下 上一下 用这个 好办 好用 好弄 好搞 好做 可用 中用 批发 都是 马上来 马上去 马上就来 这就来 这就去 就来 就去 来啦 来咯 不是吧 不会吧 对是对 继续装 你装 上去 上来 下来 过来 进来 都用 确定这么 确定这样 确认这么 确认这样 恢复一下 说得对 说的对
    不知道 不了解 不明白 不太明白 没明白 不懂 不太懂 没懂 没看懂 看不懂 不清楚 不晓得 不太确定 什么 啥 干嘛 干吗 干什么 干啥 做什么 做啥 怎么 可是 要是 只是 或是 呃
    看情况 恐怕 应该 可能 大概 也许 勉强 不一定 未必 还行 还好 还可以 一般 凑合 难说 说不好 说不准 maybe perhaps why what unsure
    好不好 行不行 是不是 系咪 要不要 对不对 可不可以 能不能 可以不 不是不 没有不 并非不 不得不 不能不 不反对 不拒绝 别停 不停 不要停 别取消 不取消 不要取消`,
  ],
  [
    "deed",
    "D",
    `整 开干 开搞 开整 整起来 弄起来 搞起来 开工 动手 操作吧 安排 执行 运行 继续 继续下去 接着 接着干 继续干 恢复 开始 进行 做 干吧 干就完了 这么干 弄 搞 动 跑 办 来 去 用 上 这么办 这么做 这样做 先执行 先做 先开始 先继续
    就这样 就这么 就这么办 就这么做 就这么干 就这么定 就这么定了 就照这样 jixu zhixing do run start begin execute continue proceed resume`,
  ],
  [
    "act",
    "D",
    `删 删除 删掉 清理 清空 安装 装 装上 卸载 下载 上传 发 发送 发出 发布 推 推送 提交 部署 压缩 解压 打包 移动 重命名 重启 打开 访问 联网
    写入 覆盖 保存 创建 新建 合并 购买 付款 下单 delete remove install push send`,
  ],
  [
    "aside",
    "O",
    "该 这 这个 这条 这次 这样 这么 本次 此 此次 命令 指令 操作 计划 方案 工作 目标 it that this the plan goal thing",
  ],
  ["aside", "X", "一下 一次 仅此一次 once"],
  ["aside", "R", "的 滴 哒 嘟"],
  ["aside", "L", "了"],
  ["aside", "B", "吧 呗"],
  ["aside", "H", "呢"],
  ["aside", "P", "啊 呀 哟 哇 嘿 哦 噢 喔 哈 嘞 勒 啦 呐 儿 喂 吼 哈哈 h now on ahead"],
  ["aside", "v", "亲 老师 宝 宝贝 大佬 老铁 兄弟 哥 姐 助手 小助手"],
  ["aside", "I", "我 我们 咱们 i"],
  ["aside", "Y", "你 您 you"],
  ["aside", "V", "觉得 认为 感觉 我看 看着 看起来 看上去 这边"],
  ["aside", "W", "那 那么 then"],
  ["aside", "J", "就"],
  ["aside", "Z", "请 麻烦 拜托 please pls"],
  ["aside", "T", "谢谢 多谢 感谢 thanks thank thx"],
  ["aside", "Q", "辛苦 抱歉 对不起 不好意思"],
  ["aside", "K", "收到 知道 了解 明白 懂 你好 您好 不错 good 完美 nice great perfect"],
  ["aside", "A", "都 全 全部 坚决 完全 非常 绝对 肯定 也 很 挺 还是 并 直接 现在 暂时"],
  [
    "aside",
    "M",
    "马上 赶紧 赶快 快 快点 立刻 立即 大胆 放心 急 不用管我 别管我 不用等我 别等我 别犹豫了 不用担心 别担心 别废话 少废话 麻溜 搞快点 lets just",
  ],
  ["aside", "?", "那个 一起 吗 嘛 么 就是 仅 再 千万 自动审批 下去 for by me to can"],
];

const KNOWN = new Map(
  ROWS.flatMap(([kind, part, words]) => words.split(/\s+/).map((word) => [word, { kind, part }] as const)),
);
const LONGEST = Math.max(...[...KNOWN.keys()].map(({ length }) => length));

export const knownWord = (text: string): KnownWord | undefined => KNOWN.get(text);

/** The longest known word with which a text begins. */
export function knownAt(text: string): string | undefined {
  for (let end = Math.min(LONGEST, text.length); end > 0; end -= 1) {
    if (KNOWN.has(text.slice(0, end))) return text.slice(0, end);
  }
  return undefined;
}

/** What is said instead in Cantonese and in Taiwan, each before its equal here. */
const ELSEWHERE = "妳你咗了喇啦嘅的㗎啊囉啦喎哦咁这冇没乜什";
const HERE = new Map(ELSEWHERE.match(/../gu)!.map(([from = "", to = ""]) => [from, to]));

export const inWordsOfHere = (text: string): string =>
  inSimplified(text.replaceAll(/\p{Script=Han}/gu, (letter) => HERE.get(letter) ?? letter));
