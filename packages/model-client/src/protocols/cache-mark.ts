export interface FormedMessage {
  role: string;
  content: string | object[];
}

/** A text in the place of another part, with its mark. */
export const textInstead = ({ cache_control: mark }: Readonly<Record<string, unknown>>, text: string): object => ({
  type: "text",
  text,
  ...(mark ? { cache_control: mark } : {}),
});

/** Claude's providers keep what stands before a mark for the next question, and charge a tenth for it then. */
export function withCacheMark(messages: readonly FormedMessage[]): FormedMessage[] {
  const last = messages.at(-1);
  if (!last) return [];
  const parts = typeof last.content === "string" ? [{ type: "text", text: last.content }] : last.content;
  const marked = { ...parts.at(-1), cache_control: { type: "ephemeral" } };
  return [...messages.slice(0, -1), { ...last, content: [...parts.slice(0, -1), marked] }];
}
