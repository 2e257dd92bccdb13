import { isRecord } from "./foreign-input";

/** The words in what somebody has said or a tool has answered, without the calls, thoughts and pictures beside them. */
export function textsIn(content: unknown): string[] {
  if (typeof content === "string") return [content];
  const parts = Array.isArray(content) ? content.filter(isRecord) : [];
  return parts.flatMap(({ type, text }) => (type === "text" && typeof text === "string" ? [text] : []));
}
