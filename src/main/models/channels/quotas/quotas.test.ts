/*
 * Feeds canned provider answers to getChannelPlanQuota through a fake store, key and HTTP client,
 * and compares what comes out as flat lists of strings. quotaOf builds the fakes from a row's
 * provider, base URL and answer, then puts the first address asked in front of the plan name,
 * message and windows. One row thus checks where the request goes and how the answer is read. A
 * separate test covers a refused HTTP status.
 */
import type { HttpClient } from "@riziro/desktop/network";
import { expect, test } from "vitest";
import { getChannelPlanQuota, type QuotaPorts } from ".";

/**
 * One row has the service repeat this key inside its error and expects "bad ***", so the key must
 * be masked before a message reaches the page.
 */
const KEY = "sk-secret-0123456789";

/**
 * Absent parts are dropped at the end, so a provider without a quota service gives a list of just
 * its message: no address was asked.
 */
async function quotaOf(provider: string, baseUrl: string, answer: unknown, status = 200) {
  const asked: string[] = [];
  const send = async ({ url }: { url: string }) => {
    asked.push(url);
    // A string goes out as it stands, which lets a row answer with a body that is not JSON, such
    // as "<html>".
    return { status, readText: async () => ({ text: typeof answer === "string" ? answer : JSON.stringify(answer) }) };
  };
  const ports = {
    store: { find: () => ({ provider, baseUrl, updatedAt: 1 }), keyOf: () => KEY },
    subscriptions: { credentialsOf: async () => ({ apiKey: KEY }) },
    http: { send } as unknown as HttpClient,
  } as unknown as QuotaPorts;
  const { planName, message, windows } = await getChannelPlanQuota(ports, "channel");
  // The label in words wins over the percentage. A remaining 0 still shows, because ?? passes over
  // only null and undefined.
  const lines = windows.map((one) =>
    [one.label, one.remainingLabel ?? one.remainingPercent, one.resetAt].join(" ").trim(),
  );
  return [asked[0], planName, message, ...lines].filter(Boolean);
}

/**
 * The share is a string with a fraction on purpose: "12.6" used is read as 13, which leaves the 87
 * that the Codex row expects.
 */
const limit = (limit_window_seconds: unknown, reset_at?: number) => ({
  used_percent: "12.6",
  limit_window_seconds,
  reset_at,
});

// Columns are provider, base URL, answer and expected strings, whose order counts. In the GLM row
// the week stands first because its reset, 4, comes before 9.
test.each<[string, string, unknown, string[]]>([
  [
    "custom",
    "https://api.kimi.com/coding/v1",
    {
      usage: { remaining: "74", resetTime: "2027-01-01T00:00:00Z" },
      limits: [
        { window: { duration: 300, timeUnit: "TIME_UNIT_MINUTE" }, detail: { remaining: 140 } },
        { window: { duration: 2, timeUnit: "TIME_UNIT_DAY" } },
      ],
    },
    [
      "https://api.kimi.com/coding/v1/usages",
      "Kimi For Coding",
      "每周额度 74 1798761600000",
      "每 5 小时 100",
      "2 天 0",
    ],
  ],
  [
    "minimax",
    "https://api.minimax.io/anthropic",
    {
      model_remains: [
        { model_name: "video" },
        { model_name: "general", current_interval_remaining_percent: 40, end_time: 5, current_weekly_total_count: 0 },
      ],
    },
    ["https://www.minimax.io/v1/token_plan/remains", "MiniMax Token Plan", "每 5 小时 40 5000", "每周额度 100"],
  ],
  [
    "deepseek",
    "https://relay.example/anthropic",
    {
      is_available: false,
      balance_infos: [
        { currency: "USD", total_balance: "3" },
        { currency: "cny", total_balance: "0" },
      ],
    },
    ["https://relay.example/user/balance", "DeepSeek 账户余额", "DeepSeek 账户余额不可用", "账户余额 $3.00"],
  ],
  ["deepseek", "", { error: { message: `bad ${KEY}` } }, ["https://api.deepseek.com/user/balance", "bad ***"]],
  [
    "zhipu-coding",
    "https://open.bigmodel.cn/api/anthropic",
    {
      success: true,
      code: 200,
      data: {
        limits: [
          { type: "TOKENS_LIMIT", percentage: 10, nextResetTime: 9 },
          { type: "TOKENS_LIMIT", percentage: 70, nextResetTime: 4 },
          { type: "TIME_LIMIT", remaining: 30, currentValue: 90 },
        ],
      },
    },
    [
      "https://open.bigmodel.cn/api/monitor/usage/quota/limit",
      "GLM Coding Plan",
      "每周额度 30 4000",
      "每 5 小时 90 9000",
      "MCP 每月 25",
    ],
  ],
  [
    "openai-codex",
    "https://elsewhere.example",
    { plan_type: "pro_lite", rate_limit: { primary_window: limit(5400, 7), secondary_window: limit("3600", 2e12) } },
    [
      "https://chatgpt.com/backend-api/wham/usage",
      "ChatGPT Pro Lite (Codex)",
      "每 1.5 小时 87 7000",
      "每 60 分钟 87 2000000000000",
    ],
  ],
  ["kimi-coding", "", "<html>", ["https://api.kimi.com/coding/v1/usages", "Kimi 额度响应格式错误"]],
  ["openai", "https://api.kimi.com.example/coding", {}, ["当前渠道不支持订阅 Plan 额度查询"]],
])("%s at %s", async (provider, baseUrl, answer, expected) => {
  expect(await quotaOf(provider, baseUrl, answer)).toEqual(expected);
});

test("a refusal names its status", async () => {
  // The body is an empty record, which the reader would refuse without naming a status, so this
  // passes only if the status is looked at first.
  expect(await quotaOf("zhipu-coding", "", {}, 401)).toContain("智谱 Coding Plan 额度查询失败: HTTP 401");
});
