/*
 * Checks which options a query finds and in what order, and which ones are recognised inside a
 * longer question.
 */
import { expect, test } from "vitest";
import { findKnownWords, findOptions } from "./option";

const options = [
  { value: "deep-think", label: "深度思考", keywords: ["推理"] },
  { value: "quick", label: "快速思考" },
  { value: "think", label: "思考" },
];

// "思考" occurs in all three, but only the label of "think" begins with it, so that one moves to the
// front and the others keep their order.
test.each([
  ["", ["deep-think", "quick", "think"]],
  ["  思考 ", ["think", "deep-think", "quick"]],
  ["THINK", ["deep-think", "think"]],
  ["思考 深度", ["deep-think"]],
  ["推理", ["deep-think"]],
  ["写作", []],
])("“%s” finds %j", (query, values) => {
  expect(findOptions(options, query).map(({ value }) => value)).toEqual(values);
});

// Here the query contains the known word, not the other way round. Case and spaces do not count,
// so "APIkey" matches "API Key".
test.each([
  ["推理模型", ["deep-think"]],
  ["APIkey 填哪里", ["key"]],
  ["写作", []],
])("“%s” says a known word of %j", (query, values) => {
  const known = [...options, { value: "key", label: "渠道", keywords: ["API Key"] }];
  expect(findKnownWords(known, query).map(({ value }) => value)).toEqual(values);
});

test("a query that names a group too begins with the option that has that name", () => {
  const services = [
    { value: "known", label: "有名的", group: "厂商" },
    { value: "ollama", label: "Ollama", group: "本地与自定义" },
    { value: "custom", label: "自定义", group: "本地与自定义" },
  ];
  expect(findOptions(services, "自定义").map(({ value }) => value)).toEqual(["custom", "ollama"]);
});
