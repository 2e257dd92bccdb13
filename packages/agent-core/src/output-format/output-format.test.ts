/*
 * Holds whole answers against small schemas and compares the complete list of violations. The
 * order counts too, so moving a bound within its table or a check within violationsOf can break a
 * row.
 */
import { expect, test } from "vitest";
import { outputFailure } from ".";

const person = { required: ["name"], properties: { name: { type: "string" } }, additionalProperties: false };

// The row with 0.3 passes for three reasons at once: the tolerance for multiples, a minimum that
// is no number, and a type nobody knows.
test.each<[answer: string, schema: Record<string, unknown>, errors: string[] | undefined]>([
  ["好的", {}, ["$: 不是有效的 JSON"]],
  ["null", { type: ["string", "null"] }, undefined],
  ["1.5", { type: "integer" }, ["$: 类型应为 integer"]],
  ["0.3", { multipleOf: 0.1, minimum: "1", type: "unheard" }, undefined],
  ["1.25", { multipleOf: 0.5, exclusiveMaximum: 1.25 }, ["$: 须小于 1.25", "$: 须为 0.5 的整数倍"]],
  ['"ab"', { minLength: 3, pattern: "(" }, ["$: 字符串长度不足，至少 3"]],
  ['"ab"', { allOf: [{ pattern: "^b" }, { enum: ["a"] }] }, ["$: 不匹配 pattern：^b", "$: 不是允许的取值"]],
  [
    "1",
    { anyOf: [{ const: 2 }], oneOf: [{}, {}] },
    ["$: 不满足 anyOf 中任一 schema", "$: 不满足 oneOf 的唯一匹配要求"],
  ],
  [
    '[{"name": 1}, {"toString": 1}]',
    { maxItems: 1, items: person },
    [
      "$: 元素数量超出，至多 1",
      "$[0].name: 类型应为 string",
      "$[1].name: 缺少必填字段",
      "$[1].toString: 不允许的额外字段",
    ],
  ],
])("%s against %j", (answer, schema, errors) => {
  expect(outputFailure(answer, { schema })?.errors).toEqual(errors);
});
