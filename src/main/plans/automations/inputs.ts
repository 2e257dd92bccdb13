import { isTime, withoutAbsent } from "@riziro/shared";
import { isDayOfMonth, isDayOfWeek, isTimeOfDay, isWhole, SCHEDULE_TYPES } from "@riziro/shared/automations";
import type { Automation } from "@riziro/shared/messages";
import { AGENT_RUNTIME_IDS } from "@riziro/shared/sessions";
import { assertAhead, isSameWritten } from "@riziro/shared/written-times";

type Fields = Readonly<Record<string, unknown>>;
const json = (value: unknown) => JSON.stringify(value);
const isCount = (value: unknown) => isWhole(value) && value >= 1;
/** What lies further away no calendar can show. */
const LONGEST_INTERVAL_MINUTES = 100 * 366 * 24 * 60;
const isOneOf = (values: readonly unknown[]) => (value: unknown) => values.includes(value);

/** In the order in which they are told. `hint` follows the refused value. */
const checks: readonly { field: string; isFine(value: unknown): boolean; hint?: string; asJson?: boolean }[] = [
  {
    field: "presetId",
    isFine: (value) => typeof value === "string" && value.length <= 200,
    hint: "（应为预设 ID 字符串；空字符串恢复默认）",
  },
  { field: "scheduleType", isFine: isOneOf(SCHEDULE_TYPES) },
  {
    field: "intervalMinutes",
    isFine: (value) => isCount(value) && (value as number) <= LONGEST_INTERVAL_MINUTES,
  },
  { field: "timeOfDay", isFine: isTimeOfDay, hint: "（需为 HH:MM 或最多 10 个的数组）", asJson: true },
  { field: "dayOfWeek", isFine: isDayOfWeek, hint: "（需为 0-6 整数或数组）", asJson: true },
  { field: "dayOfMonth", isFine: isDayOfMonth, hint: "（需为 1-31 整数或数组）", asJson: true },
  { field: "scheduledAt", isFine: isTime, hint: "（应为毫秒时间戳）" },
  { field: "maxRuns", isFine: isCount, hint: "（应为 ≥1 的整数）" },
  { field: "permissionMode", isFine: isOneOf(["auto", "bypassPermissions"]) },
  { field: "agentRuntime", isFine: isOneOf(AGENT_RUNTIME_IDS) },
  { field: "sessionMode", isFine: isOneOf(["daily", "reuse"]) },
];

/** Throws the formatter's own error for a zone that it does not know. */
export function checkTimeZone(timeZone: unknown): void {
  if (timeZone === undefined) return;
  if (typeof timeZone !== "string" || !timeZone.trim()) throw new Error("Automation时区无效");
  Intl.DateTimeFormat("zh-CN", { timeZone });
}

/** Fields that are not given pass. */
export function checkAutomationFields(input: Fields): void {
  for (const { field, isFine, hint = "", asJson } of checks) {
    const value = input[field];
    if (value !== undefined && !isFine(value))
      throw new Error(`非法的 ${field}: ${asJson ? json(value) : String(value)}${hint}`);
  }
}

/** A new schedule has all that its type needs. Pages always send lists, and agents also single values. */
export function assertSchedule(
  { scheduleType, intervalMinutes, timeOfDay, dayOfWeek, dayOfMonth, scheduledAt }: Fields,
  from: "page" | "agent",
): void {
  const forms = (single: string) => `（支持${from === "agent" ? `${single}或` : ""}数组）`;
  const needs = (isMissing: boolean, message: string) => {
    if (isMissing) throw new Error(message);
  };
  const isCalendar = ["daily", "weekly", "monthly"].includes(scheduleType as string);
  needs(scheduleType === "interval" && !isWhole(intervalMinutes), "scheduleType=interval 时 intervalMinutes 必填");
  needs(isCalendar && !isTimeOfDay(timeOfDay), `scheduleType=daily/weekly/monthly 时 timeOfDay 必填${forms("字符串")}`);
  needs(scheduleType === "weekly" && !isDayOfWeek(dayOfWeek), `scheduleType=weekly 时 dayOfWeek 必填${forms("数值")}`);
  needs(
    scheduleType === "monthly" && !isDayOfMonth(dayOfMonth),
    `scheduleType=monthly 时 dayOfMonth 必填${forms("数值")}`,
  );
  needs(scheduleType === "once" && !scheduledAt, "scheduleType=once 时 scheduledAt（触发时间）必填");
}

type SingleRun = Partial<Pick<Automation, "scheduleType" | "scheduledAt">>;

/** A single run whose time has passed starts at once, with all rights. Whoever wants that can ask for just that. */
export function assertNotDue(before: SingleRun, update: SingleRun, isSwitchedOn = false): void {
  const { scheduleType, scheduledAt = 0 } = { ...before, ...withoutAbsent(update) };
  const isNew = before.scheduleType !== "once" || !isSameWritten(scheduledAt, before.scheduledAt ?? 0);
  if (scheduleType === "once" && (isNew || isSwitchedOn)) assertAhead("触发时间", scheduledAt);
}
