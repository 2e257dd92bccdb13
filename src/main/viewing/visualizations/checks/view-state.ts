/*
 * Accepts a value as view state only if it is plain, finite JSON within limits on nodes, depth and
 * bytes. The walk comes first, so JSON.stringify meets nothing cyclic; the result is parsed from
 * that text and shares nothing with the argument.
 */
import { isRecord } from "@riziro/shared";
import { VISUALIZATION_LIMITS } from "@riziro/shared/limits";
import type { ViewState } from "@riziro/shared/charts";
import { assertPlainArray, bytesOf, refuse } from "./fields";

const MOST_VALUES = 2000;
const DEEPEST = 32;
const { maxStateBytes } = VISUALIZATION_LIMITS;
const TOO_LARGE = "可视化视图状态超过 16 KiB 限制";

export function validateViewState(state: unknown): ViewState {
  if (!isRecord(state)) refuse("可视化视图状态必须是普通 JSON 对象");
  let count = 0;
  function visit(value: unknown, depth: number): void {
    // The state itself is node 1 at depth 0. A cycle ends here, at the depth limit.
    if (++count > MOST_VALUES || depth > DEEPEST) refuse("可视化视图状态超出节点或深度限制");
    if (value === null || typeof value === "boolean" || Number.isFinite(value)) return;
    if (typeof value === "string") return value.length > maxStateBytes ? refuse(TOO_LARGE) : undefined;
    if (typeof value !== "object") refuse("可视化视图状态不是有限 JSON");
    if (Array.isArray(value)) assertPlainArray(value, "视图状态", MOST_VALUES);
    else if (!isBare(value)) refuse("可视化视图状态必须是普通 JSON");
    for (const each of Object.values(value)) visit(each, depth + 1);
  }
  visit(state, 0);
  const text = JSON.stringify(state);
  if (bytesOf(text) > maxStateBytes) refuse(TOO_LARGE);
  return JSON.parse(text) as ViewState;
}

/**
 * Lets through object literals and objects without a prototype; a Date, a Map or a class instance
 * fails.
 */
const isBare = (value: object) => [Object.prototype, null].includes(Object.getPrototypeOf(value) as object | null);
