import { parseFrontmatterFields } from "@riziro/shared/skills";

interface ImportedMarkdown {
  slug: string;
  name: string;
  description: string;
  text: string;
}

/** What a Markdown file becomes as a Skill. */
export function readImportedMarkdown(filename: string, text: string): ImportedMarkdown {
  const { name, description = "" } = parseFrontmatterFields(text);
  const slug = slugOf(filename);
  const title = filename.replace(/\.md$/i, "").trim();
  return { slug, name: name || (hasLostLetters(title) ? title : slug), description, text };
}

export function slugOf(filename: string): string {
  const title = filename.replace(/\.md$/i, "").trim();
  return title ? slugFromTitle(title, "imported") : `imported-${Date.now()}`;
}

/** Letters that cannot stand in a slug leave a mark of their own, or two Chinese names would have the same one. */
export function slugFromTitle(title: string, wordForLost: string): string {
  const lowerCase = title.toLowerCase();
  const readable = lowerCase.replace(/[^a-z0-9_-]+/g, "-");
  if (!hasLostLetters(title)) return readable;
  return [readable.replace(/^-+|-+$/g, "") || wordForLost, markOf(lowerCase)].join("-");
}

const hasLostLetters = (title: string) => /[^\p{ASCII}]/u.test(title);

/** A mark that is the same for the same title, so that a file is not imported twice. */
function markOf(title: string): string {
  let hash = 0x811c9dc5;
  for (const byte of new TextEncoder().encode(title)) hash = Math.imul(hash ^ byte, 0x01000193) >>> 0;
  return hash.toString(36);
}
