/** What a page sends to change a goal. */
import { isRecord } from "@riziro/shared";
import type { GoalContract, GoalLimitChanges } from "@riziro/shared/goals";
import type { GoalPatch } from "@riziro/shared/messages";

/**
 * After a call TypeScript takes the condition as true, so the readers can use `unknown` values as
 * checked ones without a cast.
 */
function needs(isFine: boolean, message: string): asserts isFine {
  if (!isFine) throw new Error(message);
}
const hasOnly = (value: object, keys: readonly string[]) => Object.keys(value).every((key) => keys.includes(key));

const contractKeys = ["verification", "constraints", "stopWhen"];
const limitKeys = ["maxIterations", "maxDurationMs", "maxTokens", "maxConsecutiveFailures"];

export function readObjective(goal: unknown): string {
  // The length is taken before the trim, so blanks around the text count towards the 20,000.
  needs(typeof goal === "string" && goal.trim() !== "" && goal.length <= 20_000, "Goal 目标不能为空或过长");
  return goal.trim();
}

export function readContract(given: unknown): GoalContract {
  needs(isRecord(given), "无效的 Goal 契约");
  needs(hasOnly(given, contractKeys), "Goal 契约包含未知字段");
  const texts = contractKeys.flatMap((key) => {
    const text = given[key];
    // A field that was not sent gets no entry, while an empty text stays in the contract as "".
    if (text === undefined) return [];
    needs(typeof text === "string" && text.length <= 10_000, "Goal 契约必须为文本且不能过长");
    // The outer brackets are used up by `flatMap`, which flattens one level and leaves the pair
    // for `fromEntries`.
    return [[key, text.trim()]];
  });
  return Object.fromEntries(texts) as GoalContract;
}

function readLimits(given: unknown): GoalLimitChanges {
  needs(isRecord(given), "无效的 Goal 预算");
  needs(hasOnly(given, limitKeys), "Goal 预算包含未知字段");
  const limits = limitKeys.flatMap((key) => (given[key] === undefined ? [] : [[key, given[key]] as const]));
  for (const [key, limit] of limits) {
    // `null` gets through for three of the limits: `{ maxTokens: null }` passes, while `{
    // maxConsecutiveFailures: null }` throws, as do 0, 1.5 and "5".
    const isRemoved = limit === null && key !== "maxConsecutiveFailures";
    needs(isRemoved || (Number.isSafeInteger(limit) && Number(limit) > 0), "Goal 预算必须为有限的正整数");
  }
  return Object.fromEntries(limits) as GoalLimitChanges;
}

export function readGoalPatch(given: unknown): GoalPatch {
  needs(isRecord(given), "无效的 Goal 更新参数");
  needs(hasOnly(given, ["goal", "contract", "limits"]), "Goal 更新包含未知字段");
  const { goal, contract, limits } = given;
  // Fields that were not sent are left out rather than set to undefined, because spreading `false`
  // adds nothing. An empty patch is valid.
  return {
    ...(goal !== undefined && { goal: readObjective(goal) }),
    ...(contract !== undefined && { contract: readContract(contract) }),
    ...(limits !== undefined && { limits: readLimits(limits) }),
  };
}
