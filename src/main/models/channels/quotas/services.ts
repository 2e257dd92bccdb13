/** Where each provider tells a plan's quota, and how its answer is read. A reader throws a sentence when there is none. */
import { isRecord, asTextOrNumber } from "@riziro/shared";
import type { PlanQuotaResult, PlanQuotaWindow } from "@riziro/shared/messages";
import type { QuotaService as QuotaServiceName } from "@riziro/shared/providers";

export type Quota = Pick<PlanQuotaResult, "planName" | "windows" | "message">;

/**
 * One provider's half of a quota query: addresses says where to ask, read turns the answer into
 * windows or throws a sentence for the person.
 */
export interface QuotaService {
  /** As failures name it. */
  subject: string;
  /**
   * Null stands for a channel without a usable address, and each service then falls back to its
   * usual host. Kimi and Codex ignore the channel altogether.
   */
  addresses(channel: URL | null): string[];
  takesBareKey?: true;
  read(answer: unknown): Quota;
}

type Period = Pick<PlanQuotaWindow, "type" | "label">;

const FIVE_HOURS: Period = { type: "5h", label: "每 5 小时" };
const WEEK: Period = { type: "weekly", label: "每周额度" };
const custom = (label: string): Period => ({ type: "custom", label });

/**
 * Whatever is not a record becomes an empty one, so readers can take answers apart without
 * checking each level first.
 */
const fields = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});
/**
 * Elements that are no records turn into empty ones and keep their place; a value that is no list
 * gives no entries.
 */
const entries = (value: unknown) => (Array.isArray(value) ? value.map(fields) : []);
const wordOf = (value: unknown) => asTextOrNumber(value).trim();

/**
 * Blank text is ruled out first, since Number("") is 0 and a missing figure would pass for a real
 * zero.
 */
function numberOf(value: unknown): number | undefined {
  return wordOf(value) !== "" && Number.isFinite(Number(value)) ? Number(value) : undefined;
}

/** Seconds, milliseconds or a date in words. */
function timeOf(value: unknown): number | undefined {
  const time = numberOf(value) ?? Date.parse(wordOf(value));
  // Below 1e10 a number counts as seconds: 7 becomes 7000, while 2e12 stays as milliseconds. Zero,
  // negatives and the NaN of an unreadable date all fail the first comparison and give undefined.
  return time > 0 ? (time < 1e10 ? time * 1000 : time) : undefined;
}

/**
 * Rounds and keeps within 0 to 100, so 140 becomes 100; NaN becomes 0.
 */
const percent = (share: number) => Math.min(100, Math.max(0, Math.round(share) || 0));

/**
 * Without a figure of its own, used is what the rounded remainder leaves, so 74 remaining gives 26
 * used. A given one is clamped separately, and the two need not add up to 100.
 */
function windowOf(
  period: Period,
  remaining: number,
  resetAt?: number,
  used = 100 - percent(remaining),
): PlanQuotaWindow {
  return { ...period, remainingPercent: percent(remaining), usedPercent: percent(used), ...(resetAt && { resetAt }) };
}

const KIMI_UNITS = new Map([
  ["TIME_UNIT_MINUTE", "分钟"],
  ["TIME_UNIT_HOUR", "小时"],
  ["TIME_UNIT_DAY", "天"],
  ["TIME_UNIT_MONTH", "月"],
]);

const kimi: QuotaService = {
  subject: "Kimi 额度",
  addresses: () => ["https://api.kimi.com/coding/v1/usages"],
  read(answer) {
    const { code, usage, limits } = fields(answer);
    if (code) throw new Error(`Kimi 额度查询失败: ${wordOf(code)}`);
    if (!usage) throw new Error("Kimi 未返回订阅额度数据");
    // A missing remainder counts as 0 here, whereas MiniMax's reader takes a missing share as 100.
    const read = (period: Period, { remaining, used, resetTime }: Record<string, unknown>) =>
      windowOf(period, numberOf(remaining) ?? 0, timeOf(resetTime), numberOf(used));
    const others = entries(limits).map(({ window, detail }) => {
      const { duration, timeUnit } = fields(window);
      // A unit that the map lacks appears in the label as the service wrote it.
      const label = `${wordOf(duration)} ${KIMI_UNITS.get(wordOf(timeUnit)) ?? wordOf(timeUnit)}`;
      // The period is recognised by its finished label, so 300 minutes and 5 hours both become the
      // five-hour window, while 2 days stays "2 天".
      return read(["5 小时", "300 分钟"].includes(label) ? FIVE_HOURS : custom(label), fields(detail));
    });
    return { planName: "Kimi For Coding", windows: [read(WEEK, fields(usage)), ...others] };
  },
};

const minimax: QuotaService = {
  subject: "MiniMax Token Plan 额度",
  // The pattern accepts minimax.io and its subdomains but not a name that merely ends alike, such
  // as notminimax.io. Any other host, or none, leads to minimaxi.com.
  addresses: (channel) => [
    `https://www.${/(^|\.)minimax\.io$/.test(channel?.hostname ?? "") ? "minimax.io" : "minimaxi.com"}/v1/token_plan/remains`,
  ],
  read(answer) {
    const { base_resp: outcome, model_remains: models } = fields(answer);
    // An answer without base_resp passes; one that has it must carry the number 0, not the text
    // "0".
    if (isRecord(outcome) && outcome["status_code"] !== 0) {
      throw new Error(wordOf(outcome["status_msg"]) || "MiniMax Token Plan 额度查询失败");
    }
    const windows = entries(models)
      .filter((model) => model["model_name"] === "general")
      .flatMap((model) => {
        const read = (period: Period, share: string, end: string) =>
          windowOf(period, numberOf(model[share]) ?? 100, timeOf(model[end]));
        const week = read(WEEK, "current_weekly_remaining_percent", "weekly_end_time");
        const hours = read(FIVE_HOURS, "current_interval_remaining_percent", "end_time");
        // The week is shown once its count is present, even as 0; null or absent leaves the
        // five-hour window alone.
        return model["current_weekly_total_count"] == null ? [hours] : [hours, week];
      });
    if (windows.length === 0) throw new Error("MiniMax Token Plan 未返回通用额度数据");
    return { planName: "MiniMax Token Plan", windows };
  },
};

const deepseek: QuotaService = {
  subject: "DeepSeek 余额",
  addresses: (channel) => [`${channel?.origin ?? "https://api.deepseek.com"}/user/balance`],
  read(answer) {
    const { error, balance_infos: infos, is_available: isAvailable } = fields(answer);
    if (fields(error)["message"]) throw new Error(wordOf(fields(error)["message"]));
    const balances = entries(infos).map((balance) => ({
      currency: wordOf(balance["currency"]).toUpperCase(),
      total: numberOf(balance["total_balance"]) ?? 0,
      base: (numberOf(balance["granted_balance"]) ?? 0) + (numberOf(balance["topped_up_balance"]) ?? 0),
    }));
    // Currencies at zero step aside only when another holds money. If none does, the full list
    // stays, and CNY is preferred from it.
    const filled = balances.filter(({ total }) => total > 0);
    // Whoever has only dollars does not have nothing.
    const [balance] = (filled.length > 0 ? filled : balances).toSorted(
      (one, other) => Number(other.currency === "CNY") - Number(one.currency === "CNY"),
    );
    if (!balance) throw new Error("DeepSeek 未返回余额数据");
    const { total, base } = balance;
    // With 3 left of 1 granted and 5 topped up this is 50. Without a base no share can be formed,
    // so it is 0 for an unavailable account and 100 otherwise, and the progress bar is hidden.
    const remaining = base > 0 ? (total / base) * 100 : isAvailable === false ? 0 : 100;
    const inWords = ({ currency, total }: (typeof balances)[number]) =>
      (currency === "CNY" ? "¥" : currency === "USD" ? "$" : `${currency} `) + total.toFixed(2);
    // The label joins every filled currency in the order received, though the percentage comes
    // from the one picked above.
    const shown = {
      remainingLabel: (filled.length > 0 ? filled : [balance]).map(inWords).join(" + "),
      showProgress: base > 0,
    };
    return {
      planName: "DeepSeek 账户余额",
      windows: [{ ...windowOf(custom("账户余额"), remaining), ...shown }],
      ...(isAvailable === false && { message: "DeepSeek 账户余额不可用" }),
    };
  },
};

const zhipu: QuotaService = {
  subject: "智谱 Coding Plan 额度",
  takesBareKey: true,
  addresses(channel) {
    // The host must match exactly; an unknown one gets bigmodel.cn and then open.bigmodel.cn, each
    // without and with the query.
    const own = ["api.z.ai", "open.bigmodel.cn"].find((host) => host === channel?.hostname) ?? "bigmodel.cn";
    // A key of the international service is not shown to the Chinese one.
    const hosts = own === "api.z.ai" ? [own] : [own, "open.bigmodel.cn"];
    return hosts.flatMap((host) =>
      ["", "?type=1"].map((query) => `https://${host}/api/monitor/usage/quota/limit${query}`),
    );
  },
  read(answer) {
    const { success, code, msg, data } = fields(answer);
    if (success !== true || code !== 200) throw new Error(wordOf(msg) || "智谱 Coding Plan 额度查询失败");
    const limits = entries(fields(data)["limits"]);
    const windows = limits
      .filter(({ type }) => type === "TOKENS_LIMIT")
      .flatMap(({ unit, percentage, nextResetTime }, place) => {
        // Without a unit, the place among the token limits decides: first five hours, then week. A
        // unit other than 3 or 6 gives index -1, hence no period, and the limit is left out.
        const period = [FIVE_HOURS, WEEK][unit == null ? place : [3, 6].indexOf(Number(unit))];
        return period ? windowOf(period, 100 - (numberOf(percentage) ?? 0), timeOf(nextResetTime)) : [];
      })
      .sort((one, other) => (one.resetAt && other.resetAt ? one.resetAt - other.resetAt : 0));
    const calls = limits.find(({ type }) => type === "TIME_LIMIT");
    if (calls) {
      const [remaining = 0, usage = 0, current = 0] = ["remaining", "usage", "currentValue"].map((name) =>
        numberOf(calls[name]),
      );
      // Without a stated total, what remains and what was used make it up: 30 and 90 give 120, so
      // 25 percent remains.
      const total = usage > 0 ? usage : remaining + current;
      // Added after the sorting, so it stays last whatever the reset times are.
      windows.push(windowOf(custom("MCP 每月"), total > 0 ? (remaining / total) * 100 : 0));
    }
    if (windows.length === 0) throw new Error("智谱 Coding Plan 未返回窗口额度数据");
    return { planName: "GLM Coding Plan", windows };
  },
};

/**
 * Expects more than zero seconds. The week is tested before whole days, or it would read "每 7 天".
 * 5400 gives 1.5 hours, but 3600 stays 60 minutes because the comparison is strict.
 */
function periodOf(seconds: number): Period {
  if (seconds === 18_000) return FIVE_HOURS;
  if (seconds === 604_800) return WEEK;
  if (seconds % 86_400 === 0) return custom(`每 ${seconds / 86_400} 天`);
  if (seconds % 60 !== 0) return custom("用量额度");
  return custom(seconds > 3600 ? `每 ${Number((seconds / 3600).toFixed(2))} 小时` : `每 ${seconds / 60} 分钟`);
}

const codex: QuotaService = {
  subject: "ChatGPT Codex 额度",
  addresses: () => ["https://chatgpt.com/backend-api/wham/usage"],
  read(answer) {
    const { rate_limit: limit, plan_type: plan } = fields(answer);
    const windows = entries([fields(limit)["primary_window"], fields(limit)["secondary_window"]]).flatMap((window) => {
      const [used, seconds = 0, wait = 0] = ["used_percent", "limit_window_seconds", "reset_after_seconds"].map(
        (name) => numberOf(window[name]),
      );
      // A window without a used share or a length is dropped, not shown as full or empty.
      if (used === undefined || seconds <= 0) return [];
      // The stated moment wins; a wait in seconds is counted from this computer's clock.
      const resetAt = timeOf(window["reset_at"]) ?? (wait > 0 ? Date.now() + wait * 1000 : undefined);
      return windowOf(periodOf(seconds), 100 - percent(used), resetAt);
    });
    if (windows.length === 0) throw new Error("ChatGPT 未返回 Codex 订阅额度数据");
    // Underscores must go first: they count as word characters, so in "pro_lite" the second word
    // would keep its small letter.
    const name = wordOf(plan)
      .replace(/[_-]+/g, " ")
      .replace(/\b\w/g, (letter) => letter.toUpperCase());
    return { planName: `ChatGPT ${name || "订阅"} (Codex)`, windows };
  },
};

/**
 * Keyed by the shared service names, so a name added there does not compile until it has a reader
 * here.
 */
export const QUOTA_SERVICES: Record<QuotaServiceName, QuotaService> = {
  "openai-codex": codex,
  deepseek,
  "kimi-coding": kimi,
  minimax,
  "zhipu-coding": zhipu,
};
