/** Replaces what an agent has quoted, and nothing else. A quotation that only looks like the text is no match. */
export interface ExactEdit {
  oldText: string;
  newText: string;
}

interface Replacement extends ExactEdit {
  start: number;
  end: number;
}

/** All are looked for in the text as it was. */
export function applyEdits(text: string, edits: readonly ExactEdit[]): string {
  if (edits.length === 0) throw new Error("没有给出要替换的内容（edits）");
  const replacements = edits
    .map((edit, index) => locate(text, edit, edits.length > 1 ? `edits[${index}].oldText` : "oldText"))
    .sort((one, other) => one.start - other.start);
  let result = "";
  let done = 0;
  for (const { start, end, newText } of replacements) {
    if (start < done) throw new Error("有两处替换互相重叠，文件没有改动。请把它们合并为一处");
    result += text.slice(done, start) + newText.replace(/\r?\n/g, lineBreakAt(text, start));
    done = end;
  }
  result += text.slice(done);
  if (result === text) throw new Error("替换前后的内容相同，文件没有改动");
  return result;
}

function locate(text: string, { oldText, newText }: ExactEdit, name: string): Replacement {
  if (!oldText) throw new Error(`${name} 不能为空`);
  // Models see and write "\n" only, whatever the file has.
  const source = oldText.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/\r?\n/g, "(?:\\r?\\n|\\r)");
  const [found, ...others] = text.matchAll(new RegExp(source, "g"));
  if (!found) throw new Error(`${name} 与文件内容不一致，文件没有改动。${wordingOf(text, oldText)}`);
  if (others.length > 0) {
    throw new Error(`${name} 在文件中出现了 ${others.length + 1} 次，文件没有改动。请多引用一些上下文，使它唯一`);
  }
  return { oldText, newText, start: found.index, end: found.index + found[0].length };
}

/** The break at the end of the line, or of the one before when it is the last. */
function lineBreakAt(text: string, place: number): string {
  const next = text.indexOf("\n", place);
  const lineFeed = next < 0 ? text.lastIndexOf("\n", place) : next;
  if (lineFeed < 0) return text.includes("\r") ? "\r" : "\n";
  return text[lineFeed - 1] === "\r" ? "\r\n" : "\n";
}

/** Many models cannot tell “ from ", or ： from :, until they see which of them stands there. */
function wordingOf(text: string, quotation: string): string {
  const start = plain(text).indexOf(plain(quotation));
  if (start < 0) return "请重新读取这一段，核对空格、缩进和换行后再试";
  const wording = text.slice(start, start + quotation.length);
  return `文件中的原文是下面这样（注意引号、标点和空格），请原样引用后再试：\n${wording}`;
}

const ALIKE: Record<string, string> = Object.fromEntries([
  ...[..."“”„‟«»「」『』"].map((sign) => [sign, '"']),
  ...[..."‘’‚‛"].map((sign) => [sign, "'"]),
  ...[..."‐‑‒–—―−"].map((sign) => [sign, "-"]),
]);

/** Each character stays one, so that a place in it is one in the text. */
const plain = (text: string) =>
  text.replace(/[^\0-\x7f]/g, (character) => ALIKE[character] ?? character.normalize("NFKC")[0]!);
