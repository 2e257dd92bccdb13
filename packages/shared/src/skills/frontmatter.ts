/** What a SKILL.md says about itself, between the two lines of dashes at its top. */
export type SkillFrontmatter = Partial<Record<(typeof KEYS)[number], string>>;

const KEYS = ["name", "description", "version", "group", "icon"] as const;

const BLOCK = /^---[ \t]*\r?\n([\s\S]*?\r?\n)(?:---|\.\.\.)[ \t]*(?:\r?\n|$)/;

/** Reads the few keys that the product uses, with the forms of text that people write there. Other lines are skipped. */
export function parseFrontmatterFields(skillText: string): SkillFrontmatter {
  const fields: SkillFrontmatter = {};
  const lines = BLOCK.exec(skillText.replace(/^\uFEFF/, ""))?.[1]?.split(/\r?\n/) ?? [];
  for (const [index, line] of lines.entries()) {
    const colon = line.indexOf(":");
    const key = KEYS.find((known) => known === line.slice(0, colon).trim());
    if (!key || colon < 0 || /^\s/.test(line)) continue;
    const value = line.slice(colon + 1).trim();
    const form = /^([|>])[+-]?\d*$/.exec(value)?.[1];
    const text = form ? indentedText(lines.slice(index + 1), form === "|" ? "\n" : " ") : unquoted(value);
    if (text) fields[key] = text;
  }
  return fields;
}

function indentedText(following: readonly string[], separator: string): string {
  const end = following.findIndex((line) => /^\S/.test(line));
  const lines = end < 0 ? following : following.slice(0, end);
  return lines
    .map((line) => line.trim())
    .join(separator)
    .trim();
}

function unquoted(value: string): string {
  return value.replace(/^["']/, "").replace(/["']$/, "");
}
