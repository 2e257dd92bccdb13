/** The lines between "---" and "---" with which a Markdown file may begin, and what follows them. */
export function splitFrontMatter(text: string): { frontMatter: string | null; body: string } {
  const [all, frontMatter = "", body = ""] =
    text.replace(/^\uFEFF/, "").match(/^---\s*\n(?:([\s\S]*?)\n)??---\s*(?:\n([\s\S]*))?$/) ?? [];
  return all === undefined ? { frontMatter: null, body: text } : { frontMatter, body };
}
