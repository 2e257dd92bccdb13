/** A tab with a longer title could not move to another window. */
const MAX_TITLE_LENGTH = 300;

/** A title that a person gave, on one line. */
export function checkedTitle(given: unknown): string {
  const title = typeof given === "string" ? given.replace(/\s+/g, " ").trim() : "";
  if (title === "") throw new Error("标题不能为空");
  if (title.length > MAX_TITLE_LENGTH) throw new Error(`标题不能超过 ${MAX_TITLE_LENGTH} 个字`);
  return title;
}
