/*
 * Turns a goal's limits into the text of form fields, and the typed text back into limit changes.
 * The way back brings the signs into plain form, checks pattern and range, and throws a message at
 * the first field that is wrong.
 */
import type { AgentGoal, GoalLimitChanges } from "@riziro/shared/goals";
import { plainSigns } from "../../../lib/typed-number";

/** The limits as they stand in their fields; an empty one is no limit. */
interface GoalLimitsForm {
  maxIterations: string;
  maxDurationMinutes: string;
  maxConsecutiveFailures: string;
  maxTokens: string;
}

const MINUTE = 60_000;
const written = (value: number | undefined) => (value === undefined ? "" : String(value));

/**
 * An unset duration passes through the && as undefined and becomes an empty field; 90,000 ms
 * become "1.5".
 */
export const goalLimitsForm = ({ limits }: AgentGoal): GoalLimitsForm => ({
  maxIterations: written(limits.maxIterations),
  maxDurationMinutes: written(limits.maxDurationMs && limits.maxDurationMs / MINUTE),
  maxConsecutiveFailures: written(limits.maxConsecutiveFailures),
  maxTokens: written(limits.maxTokens),
});

function positiveWhole(label: string, typed: string): number {
  const plain = plainSigns(typed);
  // Anything but digits becomes 0, which the range check refuses with the same message.
  const value = /^\d+$/.test(plain) ? Number(plain) : 0;
  if (!Number.isSafeInteger(value) || value < 1) throw new Error(`${label}必须是正整数`);
  return value;
}

function duration(typed: string): number {
  // Whole milliseconds, though 1.1 × 60,000 is none in the arithmetic of computers.
  const plain = plainSigns(typed);
  const exact = /^\d+(\.\d+)?$/.test(plain) ? Number(plain) * MINUTE : 0;
  const value = Math.round(exact);
  // The gap allowed grows with the value: 0.000000066 ms at 66,000, enough for noise in the
  // arithmetic.
  if (!Number.isSafeInteger(value) || value < 1 || Math.abs(exact - value) > exact * 1e-12) {
    throw new Error("运行时长必须是有效正数，精确到毫秒且不能超出安全范围");
  }
  return value;
}

/** Throws with what is wrong. */
export function parseGoalLimitsForm(form: GoalLimitsForm) {
  const { maxIterations, maxDurationMinutes, maxConsecutiveFailures, maxTokens } = form;
  // null stands for no limit; the failure limit has no such state, so its empty field throws.
  return {
    maxIterations: maxIterations.trim() ? positiveWhole("轮次上限", maxIterations) : null,
    maxDurationMs: maxDurationMinutes.trim() ? duration(maxDurationMinutes.trim()) : null,
    maxTokens: maxTokens.trim() ? positiveWhole("Token 上限", maxTokens) : null,
    maxConsecutiveFailures: positiveWhole("连续无进展上限", maxConsecutiveFailures),
  } satisfies GoalLimitChanges;
}
