/*
 * Runs sample phrases through meaningOf, which sorts a text into one meaning, and isReply, which
 * tells whether it speaks to the pending request at all. The table between them holds sentences
 * built of agreeing words that set a condition, ask or report, and so must not count as a yes.
 */
import { expect, test } from "vitest";
import { isReply, meaningOf, type Meaning } from "./said-words";

/**
 * Samples are split at "|", so the leading one under unclear tests the empty text.
 */
const said: Readonly<Record<Meaning, string>> = {
  yes: "可以|嗯，可以|好的，继续|没问题，开始吧|好的好的|就这么办|ＯＫ！|允許|go ahead|[强]|👌👌|都可以|你定|那就执行吧，谢谢|冇问题|no problem|可以压缩|我看行|オーケー|收到，可以|我同意|沒問題，繼續|好的你继续|我看过了，可以|好了，继续|按照你的方案来|就這麼辦|冇問題，唔該|可以 (•̀ω•́)|老师，可以执行了|sounds good",
  always: "总是允许|以后都允许|以後都可以|允许，不用再问了",
  no: "不|不行|算了，不用做了|不要再做了|不可以的|别别别|no thanks|Don’t do it|👎|不OK|ダメ|好吧，算了|ok, cancel|唔好|別動",
  wait: "等一下|先别，等一下|先别动，我看看|待会儿再说|我先问问领导|等通知|let me check",
  unclear:
    "|嗯？|可以？|可以吗|行不行|嗯……|对了，|行了|可以🤔|1|可以，不，算了|不是不可以|应该可以|干嘛的|你好|没问题吧|我来吧|不太明白|删除|咋|用一下|来一下|你对|네|不是不行|执行不",
  wish: "可以，但是不要动 b|1. 先备份 old|好的，另外把标题改成红色|不要删|这会影响线上吗？|帮我查一下明天的天气|可以，把 b 留下，执行吧|成绩单也做一份|支持导出|看看目录|取消按钮放左边",
};

test.each(Object.entries(said).flatMap(([meaning, texts]) => texts.split("|").map((text) => [text, meaning])))(
  "%j means %s",
  (text, meaning) => expect(meaningOf(text)).toBe(meaning),
);

// They consist of words that agree.
test.each(
  "我同意了再执行|确认没问题再继续|没问题就继续|需要我批准|每次都要确认|总是确认|以后都要我同意|请确认一下|是你删的|执行了|我可以做|用我的方案|对这个方案|同意的执行|好大胆|马上来|老师同意|run once approved|always confirm".split(
    "|",
  ),
)("%j allows nothing", (text) => expect(meaningOf(text)).toBe("unclear"));

// "取消按钮" is read as one name, so no refusal is found in it; "执行吧，不过加个超时" counts because its first
// clause agrees by itself.
test.each([
  ["可以，但是不要动 b", true],
  ["不要删", true],
  ["嗯？", true],
  ["做完后把可以删的文件列出来", false],
  ["第二条", false],
  ["可以但是别动 b 文件", true],
  ["别删 old，改名就好了", true],
  ["行首加空格", false],
  ["停车场的页面也改掉", false],
  ["成绩单也做一份", false],
  ["多余的空格删掉", false],
  ["支持导出", false],
  ["这会影响线上吗？", true],
  ["会议几点开始？", false],
  ["只删日志", true],
  ["等领导批", true],
  ["没风险就执行", true],
  ["取消按钮放左边", false],
  ["执行吧，不过加个超时", true],
])("%j speaks to a request: %s", (text, speaks) => expect(isReply(text)).toBe(speaks));
