import { readTypedNumber } from "../lib/typed-number";
import type { ReadText } from "./typed-value";

export interface NumberRange {
  /** 0 when absent. */
  least?: number | undefined;
  most: number;
  /** Otherwise only whole numbers make sense. */
  hasDecimals?: boolean | undefined;
  unit: string;
}

/** What is typed into a field that holds `value`. An emptied one means 0, where that is possible. */
export function readNumber(
  text: string,
  value: number,
  { least = 0, most, hasDecimals = false, unit }: NumberRange,
): ReadText<number> {
  const number = text.trim() === "" ? Math.max(least, 0) && value : readTypedNumber(text, unit);
  const isFine = number !== undefined && number >= least && number <= most && (hasDecimals || Number.isInteger(number));
  if (!isFine) return { problem: `请填 ${least} 到 ${most} 的${hasDecimals ? "数" : "整数"}` };
  return { value: number === value ? undefined : number };
}
