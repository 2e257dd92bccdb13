/** What an agent types into pages may be a password. A session's log only says how long it was. */
import { isRecord } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { isKeyPress } from "@riziro/shared/page-visitor";

const typedFields: Readonly<Record<string, string>> = {
  BrowserFill: "text",
  BrowserDomAction: "text",
  BrowserPress: "key",
};

export function withoutTypedTexts(message: SDKMessage): SDKMessage {
  if (message.type !== "assistant") return message;
  const content = message.message.content.map((block) => {
    const field = block.type === "tool_use" && typedFields[block.name];
    if (!field || !isRecord(block.input)) return block;
    const text = block.input[field];
    if (typeof text !== "string" || (field === "key" && isKeyPress(text))) return block;
    return { ...block, input: { ...block.input, [field]: `（${[...text].length} 个字符，已脱敏）` } };
  });
  return { ...message, message: { ...message.message, content } };
}
