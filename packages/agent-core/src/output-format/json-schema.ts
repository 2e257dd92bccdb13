/** The part of JSON Schema in which answers are described. A keyword that is unknown or malformed asks for nothing. */
import { isDeepStrictEqual } from "node:util";
import { isRecord } from "@riziro/shared";

type Schema = Record<string, unknown>;
/**
 * The "#" in the words is replaced by the bound from the schema.
 */
type Bound = readonly [keyword: string, isBroken: (amount: number, bound: number) => boolean, words: string];

const TYPES = new Map<unknown, (value: unknown) => boolean>([
  ["object", isRecord],
  ["array", Array.isArray],
  ["string", (value) => typeof value === "string"],
  ["number", Number.isFinite],
  ["integer", Number.isInteger],
  ["boolean", (value) => typeof value === "boolean"],
  ["null", (value) => value === null],
]);

const isBelow = (amount: number, bound: number) => amount < bound;
const isAbove = (amount: number, bound: number) => amount > bound;
/**
 * Division of decimals is inexact: 0.3 / 0.1 gives 2.9999999999999996, which the tolerance accepts
 * as 3. 1.25 / 0.5 gives 2.5 and is refused. A step of zero or less asks for nothing.
 */
const isNoMultiple = (amount: number, step: number) =>
  step > 0 && Math.abs(amount / step - Math.round(amount / step)) > 1e-9;

const TEXT_BOUNDS: Bound[] = [
  ["minLength", isBelow, "字符串长度不足，至少 #"],
  ["maxLength", isAbove, "字符串长度超出，至多 #"],
];
const NUMBER_BOUNDS: Bound[] = [
  ["minimum", isBelow, "小于最小值 #"],
  ["maximum", isAbove, "大于最大值 #"],
  ["exclusiveMinimum", (amount, bound) => amount <= bound, "须大于 #"],
  ["exclusiveMaximum", (amount, bound) => amount >= bound, "须小于 #"],
  ["multipleOf", isNoMultiple, "须为 # 的整数倍"],
];
const LIST_BOUNDS: Bound[] = [
  ["minItems", isBelow, "元素数量不足，至少 #"],
  ["maxItems", isAbove, "元素数量超出，至多 #"],
];

/** Each violation as "<path>: <what is wrong>". */
export function violationsOf(value: unknown, schema: unknown, path: string): string[] {
  if (!isRecord(schema)) return [];
  const types = [schema.type].flat();
  // A type that is missing or not in the table counts as met. A wrong type ends the check, so that
  // one mistake does not bring a row of others that follow from it.
  if (!types.some((type) => TYPES.get(type)?.(value) ?? true)) return [`${path}: 类型应为 ${types.join(" 或 ")}`];
  // Only the faults of the value itself get the path here. Those of members, items and allOf come
  // from further calls that have already put theirs in front.
  return [
    ...[...ownFaults(value, schema), ...choiceFaults(value, schema)].map((fault) => `${path}: ${fault}`),
    ...(isRecord(value) ? memberViolations(value, schema, path) : []),
    ...listOf(value).flatMap((item, index) => violationsOf(item, schema.items, `${path}[${index}]`)),
    ...listOf(schema.allOf).flatMap((part) => violationsOf(value, part, path)),
  ];
}

/**
 * Makes a missing or malformed list an empty one, so callers need no check of their own.
 */
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function ownFaults(value: unknown, schema: Schema): string[] {
  const broken = (bounds: Bound[], amount: number) =>
    bounds.flatMap(([keyword, isBroken, words]) => {
      const bound = schema[keyword];
      // A bound that is no number is passed over: a minimum of "1" refuses nothing.
      return typeof bound === "number" && isBroken(amount, bound) ? words.replace("#", String(bound)) : [];
    });
  if (typeof value === "number") return broken(NUMBER_BOUNDS, value);
  if (Array.isArray(value)) return broken(LIST_BOUNDS, value.length);
  if (typeof value !== "string") return [];
  const { pattern } = schema;
  const mismatch = typeof pattern === "string" && !mayMatch(value, pattern) ? [`不匹配 pattern：${pattern}`] : [];
  // Length is counted in UTF-16 units, so many an emoji counts as two.
  return [...broken(TEXT_BOUNDS, value.length), ...mismatch];
}

function mayMatch(text: string, pattern: string): boolean {
  try {
    // Not anchored: the pattern may match anywhere in the text unless it has ^ or $ itself.
    return new RegExp(pattern).test(text);
  } catch {
    // A pattern that is no valid expression, such as "(", throws on construction and must not fail
    // the answer.
    return true;
  }
}

function choiceFaults(value: unknown, schema: Schema): string[] {
  const { anyOf, oneOf } = schema;
  // Only the number of fitting choices matters. Their violations are dropped, hence the path that
  // nobody reads.
  const fitting = (choices: unknown[]) =>
    choices.filter((choice) => isRecord(choice) && violationsOf(value, choice, "").length === 0).length;
  // Asks whether the key is there and not for its value, so that a const of null is held to as
  // well.
  const allowed = "const" in schema ? [schema.const] : schema.enum;
  return [
    Array.isArray(allowed) && !allowed.some((one) => isDeepStrictEqual(one, value)) && "不是允许的取值",
    Array.isArray(anyOf) && fitting(anyOf) === 0 && "不满足 anyOf 中任一 schema",
    Array.isArray(oneOf) && fitting(oneOf) !== 1 && "不满足 oneOf 的唯一匹配要求",
  ].filter((fault) => fault !== false);
}

function memberViolations(value: Schema, { required, properties, additionalProperties }: Schema, path: string) {
  // Own keys only: a required "toString" is missing from {} although every plain object inherits
  // one.
  const missing = listOf(required).flatMap((key) =>
    typeof key === "string" && !Object.hasOwn(value, key) ? `${path}.${key}: 缺少必填字段` : [],
  );
  if (!isRecord(properties)) return missing;
  const faulty = Object.entries(value).flatMap(([key, member]) => {
    if (Object.hasOwn(properties, key)) return violationsOf(member, properties[key], `${path}.${key}`);
    return additionalProperties === false ? `${path}.${key}: 不允许的额外字段` : [];
  });
  return [...missing, ...faulty];
}
