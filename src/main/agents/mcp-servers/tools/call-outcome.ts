import type { ToolContent, ToolOutcome } from "@riziro/agent-core/contract";
import { wholePictureTypeOf } from "@riziro/shared/conversations";
import type { CallResult } from "../connections/open-connection";

const text = (value: string): ToolContent => ({ type: "text", text: value });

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

/** A picture that providers refuse would be in every later request, and end the conversation. */
function picture(data: string, named: string): ToolContent {
  const bytes = Buffer.from(data, "base64");
  const mimeType = wholePictureTypeOf(bytes);
  if (mimeType) return { type: "image", data: bytes.toString("base64"), mimeType };
  return text(`（模型无法查看的图片：${named}，已损坏或格式不受支持）`);
}

/** A server's answer in the form that all runtimes give to the model. */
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
