/*
 * Feeds refusals, as services and gateways word them, to the refusal readers and checks what comes
 * out. A table of bodies runs through `readRefusal` to fix the kind of each failure, and later
 * tests look at the sentence that is kept, the removal of the key, the wait that is asked for and
 * the time that reading takes. `isFailure` is tested apart from these, since it judges a parsed
 * body without any status. The tests share only two small builders and one fixed date, so they can
 * run in any order.
 */
import { ACCOUNT_SIGNED_OUT, OUT_OF_CREDITS } from "@riziro/shared/account";
import type { FailureKind } from "@riziro/shared/failures";
import { expect, test } from "vitest";
import { processorTimeOf } from "../../../../../tools/testing/processor-time";
import { isFailure, keysIn, readRefusal } from ".";

/**
 * A string goes in as it stands, which lets a case be a web page, plain words or broken JSON; all
 * else is serialised first. No keys are passed, and a failure that has words but no known kind
 * falls back to "bad-request".
 */
const read = (status: number, said: unknown, headers = {}) =>
  readRefusal({ status, headers }, typeof said === "string" ? said : JSON.stringify(said));
/**
 * An empty `type` never counts as a code, because `collect` wants at least one visible character.
 */
const error = (message: string, type = "", code: unknown = null) => ({ error: { message, type, code } });

/**
 * Each key is the kind expected for its bodies, and the number is the HTTP status. Under 200 the
 * status must come from the body: `{ status: 402 }` is read as 402. Near-identical sentences stand
 * under different kinds on purpose, because the wait counts too: "exceeded your current quota"
 * with 34s is too-fast, with 7h12m3.5s (25923.5 seconds) used-up, and with no wait no-money.
 * Resets in 2099 lie beyond `LONGEST_REST`, so they give no wait and the words must decide. The
 * nested "prompt is too long" is found because "Provider returned error" is passed over as saying
 * nothing.
 */
const MEANINGS: Partial<Record<FailureKind, [status: number, said: unknown][]>> = {
  "too-fast": [
    [403, error("请求量突增，已临时限制，30 秒后解除")],
    [200, { ResponseMetadata: { Error: { Code: "FlowLimitExceeded", Message: "Request is rejected" } } }],
    [429, error("You exceeded your current quota, check your plan and billing. Please retry in 34s.")],
    [429, error("Resource has been exhausted (e.g. check quota).", "", 429)],
    [429, error("Allocated quota exceeded, please increase your quota limit", "insufficient_quota")],
    [200, { code: 11202, message: "AppIdQpsOverFlowError:(21:00:00.909) tokens.total" }],
    [429, "<html><head><title>Access denied | a.test restricts access</title></head></html>"],
  ],
  "used-up": [
    [429, error("You've used your 50 free requests for today.")],
    [429, error("本日配额已耗尽")],
    [200, { code: 5, msg: "次数用完了，明早 8 点重新计算" }],
    [429, { error: { message: "Window exhausted", reset_after_seconds: 8800 } }],
    [429, error("You have exceeded the 5-hour usage quota. It will reset at 2099-12-31 18:00:00 +0800 CST.")],
    [429, error("您已达到每周/每月使用上限，您的限额将在 2099-12-31 18:00:00 重置。", "", "1310")],
    [400, error("You have reached your specified API usage limits. You will regain access on 2099-01-01.")],
    [429, error("You exceeded your current quota, check your plan and billing. Please retry in 7h12m3.5s.")],
    [429, error("Your account reached organization TPD rate limit, current: 1500003, limit: 1500000")],
  ],
  busy: [
    [429, error("伺服器忙碌中，請稍後再試")],
    [403, error("当前时段使用人数过多，暂时无法提供服务")],
    [400, error("Wait and try your request later.", "ModelNotReadyException")],
    [429, error("The engine is currently overloaded, please try again later", "engine_overloaded_error")],
    [200, { choices: [{ delta: {}, finish_reason: "insufficient_system_resource" }] }],
    [429, error("当前分组负载已饱和，请稍后再试，或升级账户以提升服务质量。", "billing_not_active")],
  ],
  failing: [
    [200, error("")],
    [200, { type: "error", error: { message: "read tcp: connection reset by peer" } }],
    [500, error("openai_error", "bad_response_status_code")],
    [200, { choices: [{ delta: {}, finish_reason: "error" }] }],
  ],
  unavailable: [[502, error("Provider returned error", "", 502)]],
  "given-up": [[524, "error code: 524"]],
  "no-money": [
    [403, error("余额低于 0.1 元，暂停调用")],
    [403, error("帳戶餘額不足，請儲值")],
    [200, { errcode: 40301, errmsg: "算力点余额不足" }],
    [200, { status: 402, msg: "余额不足，请充值" }],
    [403, error("Please upgrade your plan to continue")],
    [402, error("This request requires more credits, or fewer max_tokens. You can only afford 2666.")],
    [429, error("You exceeded your current quota, please check your plan and billing details.")],
    [429, error("You exceeded your current token quota: 0, please check your account balance")],
    [401, error("该令牌额度已用尽 TokenStatusExhausted[sk-abc***def]")],
    [403, error("预扣费额度失败, 用户剩余额度: ¥0.031")],
    [400, error("Third-party apps now draw from your extra usage, not your plan limits. Add more and keep going.")],
    [200, { base_resp: { status_code: 1008, status_msg: "insufficient balance" } }],
    [429, error("您的GLM Coding Plan套餐已到期，暂无法使用，恢复使用请前往官网续费。", "", "1309")],
  ],
  "wrong-key": [
    [400, [error("API key not valid. Please pass a valid API key.", "INVALID_ARGUMENT", 400)]],
    [200, { code: 401, msg: "无效的apikey", success: false }],
  ],
  "not-allowed": [
    [400, error("User location is not supported for the API use.")],
    [403, error("This API method requires billing to be enabled. Please enable billing on project #1 then retry.")],
    [403, error("only available for Coding Agents such as Claude Code", "access_terminated_error")],
    [429, error("您的账户已被锁定，请联系客服解锁。")],
    [429, error("您的使用模式不符合公平使用政策，请求频率受到限制，请在账户信息页面申请解除限制。")],
    [401, error("You have insufficient permissions. If you use a restricted API key, check that it has the scopes.")],
  ],
  "not-found": [
    [400, error("model_not_supported: deepseek-v9")],
    [503, error("当前分组 default 下对于模型 gpt-6 无可用渠道", "new_api_error", "model_not_found")],
    [404, "404 page not found"],
  ],
  "too-long": [
    [200, { code: 10907, message: "token数量超过上限。对话历史+问题的字数太多，需要精简输入" }],
    [400, error("the max input characters is 516096")],
    [400, error("Token limit exceeded: 140000 > 131072")],
    [
      400,
      {
        error: {
          message: "Provider returned error",
          metadata: { raw: JSON.stringify(error("prompt is too long: 210000 tokens > 200000 maximum")) },
        },
      },
    ],
  ],
  "refused-content": [
    [403, error("内容被平台拦截")],
    [403, error('Your input was flagged for "violence". No credits were charged.')],
    [403, { code: "The caller does not have permission", error: "Content violates usage guidelines. API key ID: x" }],
    [400, error("Input data may contain inappropriate content.", "data_inspection_failed")],
    [400, error("user sensitive words detected")],
    [400, error("输入包含违禁词")],
  ],
  "signed-out": [[401, error(ACCOUNT_SIGNED_OUT)]],
  "no-credits": [[402, error(`${OUT_OF_CREDITS}：预扣费失败：平台额度不足`)]],
  "bad-request": [
    [400, error("Invalid schema for function 'payment': missing items")],
    [200, error("tool 'get_balance' has an invalid schema: credit is required")],
    [200, error("<400> InternalError.Algo.InvalidParameter: The tool call is not supported.")],
    [400, error("该模型暂时不支持工具调用")],
    [400, error("max_tokens: Input should be less than or equal to 8192")],
    [400, error("Invalid schema for function 'look': array schema missing items.")],
    [400, error("参数名大小写敏感，思考预算不足 1024")],
  ],
};
const cases = Object.entries(MEANINGS).flatMap(([kind, all]) => all.map(([status, said]) => [kind, status, said]));

// The cast is needed because `flatMap` infers arrays of a union, not tuples. Only the kind is
// compared, so a case says nothing about words or wait.
test.each(cases as [string, number, unknown][])("%s: %i %j", (kind, status, said) =>
  expect(read(status, said).kind).toBe(kind),
);

test("what a service repeats of the conversation tells nothing, also when the refusal was too long to be read whole", () => {
  // Were this text searched, it would offer a lack of money, a content refusal and a wait of 30
  // seconds.
  const input = "余额不足，内容违规，请 30 秒后重试";
  // The quotes inside `msg` are escaped in the JSON, so the search in a cut body must step over
  // them to get the whole sentence.
  const said = JSON.stringify({ detail: [{ type: "string_type", msg: 'Not a "valid" string', input }] });
  const failure = { kind: "bad-request", status: 422, words: 'Not a "valid" string', restMs: 0 };
  // Dropping four characters takes the closing quote of `input` and the three brackets after it.
  // The text no longer parses, and `firstSentenceIn` has to find `msg` instead of `collect`.
  expect([read(422, said), read(422, said.slice(0, -4))]).toEqual([failure, failure]);
});

// The layers come off in order: `packedIn` lifts the inner JSON out of `msg`, `plain` strips the
// bracketed code and id, and only then is the key replaced. `keysIn` must drop "Bearer " first, as
// the service repeats the bare key.
test("the service's own sentence comes out of whatever lies around it, and without the key", () => {
  const keys = keysIn({ url: "https://a.test/v1", headers: { authorization: "Bearer sk-geheim-1234" } });
  const inner = JSON.stringify(error("[1000][Incorrect key sk-geheim-1234][20261231]"));
  const said = JSON.stringify({ code: 500, msg: `upstream error: ${inner}` });
  expect(readRefusal({ status: 500, headers: {} }, said, keys).words).toBe("Incorrect key ***");
});

// A code of 0 or 200 is no failure, and neither is a `status` that is text. The gateway forms need
// both a code and a message. `response.failed` has neither, so only a protocol's own `hasFailed`
// can recognise it.
test.each([
  [{ error: null, output: [] }, false],
  [{ code: 0, data: [] }, false],
  [{ choices: [], code: 200 }, false],
  [{ error_code: 18, error_msg: "qps limit" }, true],
  [{ errcode: 40301, errmsg: "算力点余额不足" }, true],
  [{ status: 402, msg: "余额不足" }, true],
  [{ status: "completed", message: "ok" }, false],
  [{ type: "response.failed", response: {} }, true],
])("%j tells of a failure: %s", (said, expected) => expect(isFailure(said)).toBe(expected));

/**
 * Sent as the `date` header, it replaces the local clock, so waits until a named time come out the
 * same on any day.
 */
const NOON = "Tue, 29 Dec 2026 12:00:00 GMT";

// The first usable form wins, so 1500 milliseconds beat a `retry-after` of 2. A value of 31 days
// or more is skipped: 1767009600 gives way to the 5s in the words, and Infinity leaves 0. A time
// without a zone is read as +08:00, so 20:30 is 12:30 UTC, 1800 seconds after noon. In the last
// case 30 is followed by no unit of time and counts for nothing.
test.each<[Record<string, string>, string, seconds: number]>([
  [{ "retry-after": "20" }, "", 20],
  [{ "retry-after": "2", "retry-after-ms": "1500" }, "", 1.5],
  [{ "retry-after": "Tue, 29 Dec 2026 12:00:30 GMT", date: NOON }, "", 30],
  [{ "retry-after": "1767009600" }, "Retry in 5s", 5],
  [{ "retry-after": "Infinity" }, "", 0],
  [{}, "Limit 200000, Used 190000. Please try again in 1m12s.", 72],
  [{}, '{"error":{"code":429,"details":[{"retryDelay":"34s"}]}}', 34],
  [{}, '{"error":{"type":"usage_limit_reached","resets_in_seconds":7200}}', 7200],
  [{ date: NOON }, "将在 2026-12-29 20:30:00 重置", 1800],
  [{ date: NOON }, "It will reset at 2026-12-29 20:30:00 +0800 CST", 1800],
  [{ date: NOON }, "You will regain access on 2026-12-29 at 13:00 UTC", 3600],
  [{}, "您的请求过于频繁，请 2 分钟后重试", 120],
  [{}, "Please retry. 30 requests per minute are allowed", 0],
])("with %j and %j a service wants to be left alone for %s seconds", (headers, words, seconds) =>
  expect(read(429, words, headers).restMs).toBe(seconds * 1000),
);

test.each(["retry", "1", "a", "余额", "quota ", "model "])(
  "a refusal that says nothing but %j is read quickly",
  (word) => {
    // About 200,000 characters, near the most that the service line reads of a refusal in ASCII.
    // The repeated words give the patterns many places to start or go on matching, so a repeat
    // without a greatest length could make the time grow far faster than the text.
    const text = `retry${word.repeat(200_000 / word.length)}`;
    expect(processorTimeOf(() => read(429, text))).toBeLessThan(2_000);
  },
);
