import { withoutMark } from "../text-encoding";

/** What a SKILL.md says about itself, between the two lines of dashes at its top. */
export type SkillFrontmatter = Partial<Record<(typeof KEYS)[number], string>>;

const KEYS = ["name", "description", "version", "group", "icon"] as const;

const BLOCK = /^---[ \t]*\r?\n((?:[\s\S]*?\r?\n)??)(?:---|\.\.\.)[ \t]*(?:\r?\n|$)/;

/** Reads the few keys that the product uses, with the forms of text that people write there. Other lines are skipped. */
export function parseFrontmatterFields(skillText: string): SkillFrontmatter {
  const fields: SkillFrontmatter = {};
  const lines = splitFrontmatter(skillText).frontmatter?.split(/\r?\n/) ?? [];
  for (const [index, line] of lines.entries()) {
    const colon = line.indexOf(":");
    const key = KEYS.find((known) => known === line.slice(0, colon).trim());
    if (!key || colon < 0 || /^\s/.test(line)) continue;
    const value = line.slice(colon + 1).trim();
    const form = /^([|>])[+-]?\d*$/.exec(value)?.[1];
    const following = indentedText(lines.slice(index + 1), form === "|" ? "\n" : " ");
    const text = form ? following : unquoted([value, following].filter(Boolean).join(" "));
    if (text) fields[key] = text;
  }
  return fields;
}

/** The body begins with its first line that is not blank. Without front matter it is the whole text. */
export function splitFrontmatter(text: string): { frontmatter: string | null; body: string } {
  const whole = withoutMark(text);
  const found = BLOCK.exec(whole);
  if (!found) return { frontmatter: null, body: whole };
  const body = whole.slice(found[0].length).replace(/^(?:[ \t]*\r?\n)+/, "");
  return { frontmatter: found[1]!.replace(/\r?\n$/, ""), body };
}

/** Keeps every other line of the front matter. A text without any is returned as it is. */
export function patchSkillMdFrontmatter(
  skillText: string,
  { body, ...fields }: SkillFrontmatter & { body?: string },
): string {
  const parts = splitFrontmatter(skillText);
  if (parts.frontmatter === null) return skillText;
  let lines = parts.frontmatter ? parts.frontmatter.split(/\r?\n/) : [];
  for (const key of KEYS) {
    const value = fields[key];
    if (value === undefined) continue;
    const missing = fieldLine(key, value);
    lines = withField(lines, key, value) ?? (key === "name" ? [missing, ...lines] : [...lines, missing]);
  }
  return ["---", ...lines, "---", body ?? parts.body].join("\n");
}

/** The same for any text: one that has no front matter gets it, and is kept whole below. */
export function withFrontmatter(skillText: string, fields: SkillFrontmatter): string {
  const { frontmatter, body } = splitFrontmatter(skillText);
  return frontmatter === null ? composeSkillMd(fields, body) : patchSkillMdFrontmatter(skillText, fields);
}

/** A new text of a Skill. */
export function composeSkillMd(fields: SkillFrontmatter, body: string): string {
  const lines = KEYS.flatMap((key) => (fields[key] === undefined ? [] : [fieldLine(key, fields[key])]));
  return `---\n${lines.join("\n")}\n---\n\n${body}`;
}

const fieldLine = (key: string, value: string) => `${key}: ${yamlText(value)}`;

/** Undefined when no line has the key. The indented lines that belong to the old value go with it. */
function withField(lines: readonly string[], key: string, value: string): string[] | undefined {
  const place = lines.findIndex((line) => line.startsWith(`${key}:`));
  if (place < 0) return undefined;
  const following = lines.slice(place + 1);
  const next = following.findIndex((line) => /^\S/.test(line));
  return [...lines.slice(0, place), fieldLine(key, value), ...(next < 0 ? [] : following.slice(next))];
}

const WORDS_WITH_A_MEANING = /^(?:true|false|yes|no|on|off|null|y|n)$/i;

/** For some readers of YAML a line ends with these, too. */
const LINE_ENDS = /[\u0085\u2028\u2029]/g;

/** One line that every YAML reader takes for exactly this text, in the plainest form that does. */
function yamlText(value: string): string {
  const isPlain =
    /^\p{L}[^:#"'\p{C}\p{Zl}\p{Zp}]*$/u.test(value) && value.trim() === value && !WORDS_WITH_A_MEANING.test(value);
  if (isPlain) return value;
  if (!/['\p{C}\p{Zl}\p{Zp}]/u.test(value)) return `'${value}'`;
  return JSON.stringify(value).replace(LINE_ENDS, (end) => `\\u${end.charCodeAt(0).toString(16).padStart(4, "0")}`);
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
  if (/^".*"$/s.test(value)) {
    try {
      return JSON.parse(value) as string;
    } catch {
      // Written by a hand that does not know the escapes.
    }
  }
  if (/^'.*'$/s.test(value)) return value.slice(1, -1).replaceAll("''", "'");
  return /^(["'])(.*)\1$/s.exec(value)?.[2] ?? value;
}
