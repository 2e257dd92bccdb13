/*
 * Turns a Markdown file into one complete HTML page with its style inside. The text is parsed with
 * the GitHub extensions, changed into an HTML tree and then written out as a string.
 */
import { readFile, stat } from "node:fs/promises";

/** The host does nothing else while it reads one. */
const MOST_BYTES = 1_000_000;

const style = `
  :root { font: 15px/1.7 system-ui, sans-serif; }
  body { max-width: 46em; margin: auto; padding: 16px 20px; overflow-wrap: anywhere; }
  img { max-width: 100%; }
  pre { overflow-x: auto; padding: 10px 12px; border-radius: 6px; background: #8882; }
  code { font-family: ui-monospace, monospace; font-size: 0.9em; }
  table { border-collapse: collapse; }
  th, td { padding: 4px 10px; border: 1px solid #8886; }
  blockquote { margin-inline: 0; padding-inline-start: 14px; border-inline-start: 3px solid #8886; }`;

/** A Markdown file as it is meant to be read. HTML in it is left out. */
export async function readMarkdownAsPage(path: string): Promise<string> {
  // The size is checked before the content is read, so a huge file is never loaded.
  if ((await stat(path)).size > MOST_BYTES) throw new Error("文件太大，只能显示原文。");
  // Loaded on the first use, so that starting the application doesn't pay for them.
  const [{ unified }, { default: parse }, { default: gfm }, { default: toTree }, { toHtml }] = await Promise.all([
    import("unified"),
    import("remark-parse"),
    import("remark-gfm"),
    import("remark-rehype"),
    import("hast-util-to-html"),
  ]);
  const reader = unified().use(parse).use(gfm).use(toTree);
  // `parse` and `run` are called separately because no compiler is attached, which `process` would
  // need.
  const tree = await reader.run(reader.parse(await readFile(path, "utf8")));
  return `<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark"><base target="_blank"><style>${style}</style>${toHtml(tree)}`;
}
