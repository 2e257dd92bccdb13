/*
 * Pins how raw failure texts are read, in tables of input and expected result. Texts go in as
 * services, libraries and this machine word them, and nothing is mocked or shared between rows.
 * Two tables run through `describeFailure` and so cover classification, advice and actions
 * together, while others check the smaller readers beneath it. Many rows hold signs of two
 * failures at once, so a change in the order of rules or patterns shows up here first.
 */
import { expect, test } from "vitest";
import { describeFailure, extractErrorDetails, isRetryableProviderError } from ".";
import { classifyNetworkFailure, extractHttpStatus } from "./failure-texts";

// Each row has the raw text, its code and its actions in order. The "(no-money)" row shows that a
// written kind beats the outer 400 and the words "too long"; the "/settings/billing" row, that a
// link does not make a rate limit a billing error.
test.each([
  [
    "400 messages.1.content.0: Invalid `signature` in `thinking` block",
    "thinking_signature_invalid",
    "retry_in_new_session retry",
  ],
  ["401 invalid x-api-key", "invalid_api_key", "select_model retry"],
  ["API Error: 401 令牌已过期", "invalid_api_key", "select_model retry"],
  ["401 令牌已过期", "invalid_api_key", "select_model retry"],
  ["订阅服务不再接受这次登录（HTTP 401），请重新登录", "login_expired", "settings retry"],
  ["429 余额不足或无可用资源包，请充值", "billing_error", "settings"],
  ["429 insufficient_quota", "billing_error", "settings"],
  ["API Error: 429 slow down", "rate_limited", "settings retry"],
  ["HTTP 429 (used-up, 7200 s): weekly limit", "rate_limited", "settings retry"],
  ["API Error: 400 HTTP 403 (no-money): no model, no key, too long", "billing_error", "settings"],
  ["429 Rate limit reached. Try again in 7m2s. Upgrade at /settings/billing", "rate_limited", "settings retry"],
  ["429 You exceeded your current quota, please check your plan and billing details", "billing_error", "settings"],
  ["400 Range of input length should be [1, 30720]", "prompt_too_long", "settings compact"],
  ["400 Prompt 超长", "prompt_too_long", "settings compact"],
  [
    "400 input length and `max_tokens` exceed context limit: 190000 + 20000 > 200000",
    "prompt_too_long",
    "settings compact",
  ],
  ["Provider finish_reason: insufficient_system_resource", "provider_error", "settings retry"],
  ["context_length_exceeded", "prompt_too_long", "settings compact"],
  ["socket hang up", "network_error", "settings retry"],
  ["api.gptkey.cn 长时间没有回答 (network error: timeout)", "network_error", "settings retry"],
  ['529 {"error":{"message":"Overloaded"}}', "provider_error", "settings retry"],
  ["HTTP 503", "service_unavailable", "settings retry"],
  ["status 502 bad gateway from the load balancer", "service_unavailable", "settings retry"],
  ["当前请求量较大", "provider_error", "settings retry"],
  ["API Error: 400 unknown key, at most 512 are allowed", "invalid_request", "settings"],
  ["The model nothing does not exist", "invalid_model", "settings"],
  ["The model refused to complete the request", "content_refused", "settings"],
  ["Provider stopped with: SAFETY", "content_refused", "settings"],
  ["agent runtime not installed", "agent_runtime_not_found", "settings"],
  ["出了点事", "unknown_error", "settings"],
])("%s is %s", (raw, code, actions) => {
  // No `kind` is passed, so the code must follow from the text alone.
  const failure = describeFailure(raw);
  expect([failure.code, failure.actions.map(({ action }) => action).join(" ")]).toEqual([code, actions]);
});

// A status outside 400 to 599 does not end the search: in "status 200\n404: not found" one form
// finds 200, which is dropped, and a later form finds 404. In "read 500 lines" no form fits.
test.each([
  ['API Error: 529 {"type":"error"}', 529],
  ["API error (gateway): 502 502", 502],
  ["status 200\n404: not found", 404],
  ["429 status code (no body)", 429],
  ["read 500 lines", null],
])("the status in %j is %s", (text, status) => expect(extractHttpStatus(text)).toBe(status));

// The first row fits two patterns, and `parse_error` wins over `connection_reset` because it
// stands earlier in the list.
test.each([
  ["Unexpected end of JSON input, ECONNRESET", "parse_error"],
  ["Anthropic stream ended before message_stop", "stream_interrupted"],
  ["Request timed out", "timeout"],
  ["getaddrinfo ENOTFOUND", "dns"],
  [" ", "unknown"],
])("the network failure in %j is %s", (text, kind) => expect(classifyNetworkFailure(text)).toBe(kind));

// Failed messages come in several shapes. "{broken}" looks like a body but does not parse, so the
// whole text stays; the empty entry in `errors` is dropped before joining, which leaves no blank
// line.
test.each([
  [{ message: { content: [{ type: "text", text: 'API Error: 400 {"error":{"message":"太长"}}' }] } }, "太长"],
  [{ error: { message: '400 {"error":"不行"}' } }, "不行"],
  [{ errorMessage: "API Error: 400 {broken}" }, "API Error: 400 {broken}"],
  [{ errors: ["一", "", { message: "二" }] }, "一\n二"],
  [{}, "Agent 执行失败"],
])("the telling part of %j", (failed, words) => expect(extractErrorDetails(failed).detailedMessage).toBe(words));

// The status alone does not decide: a 400 that says the service is busy is worth another attempt,
// a 403 with 请稍后再试 is not. Nor does the kind alone: "too-fast" passes with 20 s to wait and fails
// with 3600 s.
test.each([
  ["API Error: 529 Overloaded", true],
  ["connect ETIMEDOUT", true],
  ["500 oops", true],
  ["400 服务繁忙，请稍后再试", true],
  ["HTTP 500 (failing): 没有说明", true],
  ["HTTP 429 (too-fast, 20 s): slow down", true],
  ["HTTP 429 (too-fast, 3600 s): slow down", false],
  ["HTTP 504 (given-up)", false],
  ["400 at most 512 are allowed", false],
  ["403 请稍后再试", false],
  ["429 余额不足，请稍后再试", false],
  ["500 prompt is too long", false],
  ["500 登录状态已失效，请重新登录", false],
])("%s is worth another attempt: %s", (text, isWorthIt) => expect(isRetryableProviderError(text)).toBe(isWorthIt));

// The anchored patterns also pin what must be missing: nothing of "(network error: ECONNRESET)"
// may reach the person. In the last row 5400 s become 90 minutes.
test.each([
  ['403 {"error":{"message":"地区不支持"}}', /代理设置（地区不支持）/],
  ["404 page not found", /Base URL/],
  ["400 User location is not supported for the API use.", /支持的地区和代理设置/],
  ["400 内容安全审核未通过", /改写这条消息.*（400 内容安全审核未通过）/],
  [
    "与 a.cn 的连接在回答完成前中断了 (network error: ECONNRESET)",
    /^与 a.cn 的连接在回答完成前中断了，请检查网络后重试$/,
  ],
  ["HTTP 429 (used-up, 5400 s): usage limit", /已经用完，请约 90 分钟后再试，或换一个渠道（usage limit）$/],
])("%s comes with advice", (raw, advice) => expect(describeFailure(raw).message).toMatch(advice));
