/** Of a conversation that nobody has named yet. */
export const DEFAULT_CONVERSATION_TITLE = "新对话";

const TITLE_LENGTH = 40;

/** A title out of the first thing that a person wrote, or undefined when that holds nothing to read. */
export function titleFromText(text: string): string | undefined {
  const characters = Array.from(text.slice(0, 1000).replace(/\s+/g, " ").trim());
  const title = characters.length > TITLE_LENGTH ? [...characters.slice(0, TITLE_LENGTH), "…"] : characters;
  return title.join("") || undefined;
}
