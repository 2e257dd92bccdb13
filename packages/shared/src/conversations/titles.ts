/** Of a conversation that nobody has named yet. */
export const DEFAULT_CONVERSATION_TITLE = "新对话";

const TITLE_LENGTH = 40;

/** A title out of the first thing that a person wrote, or undefined when that holds nothing to read. */
export function titleFromText(text: string): string | undefined {
  const characters = Array.from(text.slice(0, 1000).replace(/\s+/g, " ").trim());
  const title = characters.length > TITLE_LENGTH ? [...characters.slice(0, TITLE_LENGTH), "…"] : characters;
  return title.join("") || undefined;
}

/** A tab with a longer title could not move to another window. */
const MAX_TITLE_LENGTH = 300;

/** A title that a person gave, on one line. */
export function checkedTitle(given: unknown): string {
  const title = typeof given === "string" ? given.replace(/\s+/g, " ").trim() : "";
  if (title === "") throw new Error("标题不能为空");
  if (title.length > MAX_TITLE_LENGTH) throw new Error(`标题不能超过 ${MAX_TITLE_LENGTH} 个字`);
  return title;
}
