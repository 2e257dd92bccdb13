import type { ToolContent, ToolOutcome } from "@riziro/agent-core/contract";
import type { CallResult } from "../connections/open-connection";

/** Of one text. More would push the conversation out of the model's window. */
const MOST_CHARACTERS = 100_000;

const text = (value: string): ToolContent => ({
  type: "text",
  text:
    value.length > MOST_CHARACTERS
      ? `${value.slice(0, MOST_CHARACTERS)}\n…（结果共 ${value.length} 个字符，其余已省略）`
      : value,
});

const LONGEST_BINARY = 1_000;
/** Sound and files say nothing to a model as letters, and cost as much as a book. */
const json = (value: unknown) =>
  text(
    JSON.stringify(value, (key, one: unknown) =>
      typeof one === "string" && (key === "blob" || key === "data") && one.length > LONGEST_BINARY
        ? `（${one.length} 个字符的二进制数据）`
        : one,
    ),
  );

const MODEL_PICTURES = /^image\/(png|jpeg|gif|webp)$/;

/** A picture that providers refuse would be in every later request, and end the conversation. */
const picture = (data: string, mimeType: string): ToolContent =>
  MODEL_PICTURES.test(mimeType) ? { type: "image", data, mimeType } : text(`（模型无法查看的图片：${mimeType}）`);

/** A server's answer in the form that both runtimes give to the model. */
export function outcomeOf(result: CallResult): ToolOutcome {
  const content: ToolContent[] = [];
  if (Array.isArray(result.content)) {
    for (const item of result.content) {
      if (item.type === "text") content.push(text(item.text));
      else if (item.type === "image") content.push(picture(item.data, item.mimeType));
      else content.push(json(item));
    }
  } else if ("toolResult" in result) content.push(json(result.toolResult));
  if (result.structuredContent) content.push(text(`structuredContent:\n${JSON.stringify(result.structuredContent)}`));
  if (content.length === 0) content.push(json(result));
  if (result.isError === true) content.unshift(text("MCP tool returned isError=true."));
  return { content, ...(result.isError === true && { isError: true }) };
}
