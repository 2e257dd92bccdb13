/**
 * Short values in a Markdown document that the person and agents write in too: each is the first paragraph below a
 * heading of its own. All other lines stay as they are.
 */

interface Section {
  title: string;
  /** The line of the heading, and the first line behind the body. */
  start: number;
  end: number;
}

const isBlank = (line: string) => line.trim() === "";
const linesOf = (document: string) => document.split(/\r?\n/);

/** What stands in fences is no heading, whatever it looks like. */
function sectionsIn(lines: readonly string[]): Section[] {
  const sections: Section[] = [];
  let fence: string | undefined;
  for (const [place, line] of lines.entries()) {
    const mark = /^ {0,3}(`{3,}|~{3,})/.exec(line)?.[1];
    if (mark && (!fence || line.trim().startsWith(fence))) fence = fence ? undefined : mark;
    const heading = !fence && /^(#{1,2})\s+(.*?)(?:\s+#+)?\s*$/.exec(line);
    if (!heading) continue;
    const open = sections.at(-1);
    if (open && open.end === lines.length) open.end = place;
    if (heading[1] === "##") sections.push({ title: heading[2]!, start: place, end: lines.length });
  }
  return sections;
}

/** Marks the lines of comments, which may be several lines long. */
function commentLines(lines: readonly string[]): boolean[] {
  let isInside = false;
  return lines.map((line) => {
    const begins = !isInside && line.trimStart().startsWith("<!--");
    const isComment = isInside || begins;
    if (isComment) isInside = !line.includes("-->");
    return isComment;
  });
}

/** A list below the heading is no value: agents add what they learn as list entries at the end of the document. */
const isProse = (line: string) => !/^\s*([-*+>#|]|\d+[.)]\s|`{3}|~{3})/.test(line);

function valueLineOf(lines: readonly string[], { start, end }: Section): number | undefined {
  const isComment = commentLines(lines);
  for (let place = start + 1; place < end; place++) {
    if (isBlank(lines[place]!) || isComment[place]) continue;
    return isProse(lines[place]!) ? place : undefined;
  }
  return undefined;
}

const sectionCalled = (lines: readonly string[], title: string) =>
  sectionsIn(lines).find((section) => section.title === title);

export function readMarkdownSection(document: string, title: string): string {
  const lines = linesOf(document);
  const section = sectionCalled(lines, title);
  const place = section && valueLineOf(lines, section);
  return place === undefined ? "" : lines[place]!.trim().replace(ESCAPED, "$1");
}

const ESCAPED = /^(\d*)\\(?=[-*+>#|`~<.)\\])/;

/** One line of prose that is read back as it was written, also where it begins like a list or a heading. */
function asProse(value: string): string {
  const line = value.replace(/\s+/g, " ").trim();
  return isProse(line) && !/^(<!--|\d*\\)/.test(line) ? line : line.replace(/^\d*/, "$&\\");
}

export function setMarkdownSection(document: string, title: string, given: string): string {
  const value = asProse(given);
  const lines = linesOf(document);
  const section = sectionCalled(lines, title);
  if (!section) return value ? asDocument([...withoutBlankEnd(lines), "", `## ${title}`, "", value]) : document;

  const { start, end } = section;
  const place = valueLineOf(lines, section);
  if (place !== undefined) lines.splice(place, 1, ...(value ? [value] : []));
  else if (value) {
    const first = lines.findIndex((line, at) => at > start && at < end && !isBlank(line));
    lines.splice(first < 0 ? start + 1 : first, 0, ...(first < 0 ? ["", value] : [value, ""]));
  }
  const left = sectionCalled(lines, title)!;
  const isComment = commentLines(lines);
  const isEmpty = lines
    .slice(left.start + 1, left.end)
    .every((line, at) => isBlank(line) || isComment[left.start + 1 + at]);
  if (!value && isEmpty) lines.splice(left.start, left.end - left.start);
  return asDocument(lines);
}

function withoutBlankEnd(lines: readonly string[]): string[] {
  return lines.slice(0, lines.findLastIndex((line) => !isBlank(line)) + 1);
}
const asDocument = (lines: readonly string[]) => `${withoutBlankEnd(lines).join("\n")}\n`.replace(/^\n+/, "");

/** What the person or an agent has written beside the values of `titles`, and the headings of their own sections. */
export function readFreeText(document: string, titles: readonly string[]): { text: string; sections: string[] } {
  const lines = linesOf(document);
  const isComment = commentLines(lines);
  const sections = sectionsIn(lines);
  const values = sections.map((section) => titles.includes(section.title) && valueLineOf(lines, section));
  const text = lines.filter(
    (line, place) => !isBlank(line) && !isComment[place] && !/^#{1,2}\s/.test(line) && !values.includes(place),
  );
  return {
    text: text.map((line) => line.replace(/^\s*([-*+>]|#{3,})\s+/, "").trim()).join(" "),
    sections: sections.flatMap(({ title }) => (titles.includes(title) ? [] : title)),
  };
}
