/** An answer that a program will read: the model is told its shape, and what it says is held against that. */
import { parseJson } from "@riziro/shared";
import type { OutputFormat } from "../contract";
import type { FailedEnd } from "../run-limits";
import { violationsOf } from "./json-schema";

export function appendOutputFormatPrompt(prompt: string, format: OutputFormat | undefined): string {
  if (!format) return prompt;
  const { name, description, schema } = format;
  return [
    prompt,
    "",
    "<output_format>",
    "你必须只输出一个 JSON 值，不要输出 Markdown 代码块、前后解释或额外文本。",
    `该 JSON 必须符合 ${name ? `「${name}」` : "指定 JSON Schema"}：`,
    ...(description ? [`说明：${description}`] : []),
    JSON.stringify(schema, null, 2),
    "</output_format>",
  ].join("\n");
}

/** Undefined when the answer has the shape, or none was asked for. */
export function outputFailure(answer: string, format: OutputFormat | undefined): FailedEnd | undefined {
  if (!format) return undefined;
  const value = parseJson(answer);
  const errors = value === undefined ? ["$: 不是有效的 JSON"] : violationsOf(value, format.schema, "$");
  if (errors.length === 0) return undefined;
  return { subtype: "error_during_execution", is_error: true, terminal_reason: "output_validation_failed", errors };
}
