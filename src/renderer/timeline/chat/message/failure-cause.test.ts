/*
 * Runs sample failure texts through `explainFailure` and checks the text, title and advice that
 * come out.
 */
import { expect, test } from "vitest";
import { explainFailure } from "./failure-cause";

const key = /API Key 有误/;
// A column left out is also a demand: without `text` the error must come back unchanged, and
// without `title` no cause may be found. The first row is cut off in the middle of its JSON, yet
// its message must still be unpacked.
test.each<[error: string, title?: string, advice?: RegExp, text?: string]>([
  ['x API 错误 (401): {"error":{"message":"bad \\"key\\"","type":"au', "认证失败", key, 'x API 错误 (401): bad "key"'],
  ["x API 错误 (403): Forbidden", "没有权限", /支持的地区/],
  ["x API 错误 (400): 内容安全审核未通过", "内容未通过审核", /改写这条消息/],
  ["x API 错误 (400): prompt is too long: 40000 > 32768", "上下文过长", /清除上下文/],
  [
    'x API 错误 (400): [{"error": {"message": "API key not valid"}}]',
    "认证失败",
    key,
    "x API 错误 (400): API key not valid",
  ],
  ["上游模型服务请求过于频繁（429）", "请求过于频繁"],
  ["xAI 暂时未能响应（408），系统已自动重试，请稍后再试。", "请求暂时未响应"],
  ["请求地址未匹配到上游接口（404）：OpenAI 兼容格式渠道的地址需指向 /chat/completions", "请求地址可能不正确"],
  ['x API 错误 (400): {"message":"401 tokens', "请求无效", /不接受这次请求/],
  ["x API 错误 (404): Not Found", "请求无效", /找不到这个地址或模型/],
  ["x API 错误 (402): ", "账单错误", /充值/],
  ["这个渠道的余额或额度不足，请充值或换一个渠道（Insufficient Balance）", "账单错误"],
  ["与 a.cn 的连接在回答完成前中断了", "网络异常", /检查网络/],
  ["a.cn 拒绝连接，请确认地址和端口正确", "网络异常"],
  ["说不清"],
])("%s", (error, title, advice, text = error) => {
  const failure = explainFailure({ error });
  expect([failure.text, failure.title]).toEqual([text, title]);
  // Where a row names no advice, `/^$/` accepts only the empty string, so unexpected advice fails.
  expect(failure.advice ?? "").toMatch(advice ?? /^$/);
});
