/** What can be recognised in the answers of the tools that read and search files. */
import { joinPath, lastPartOf, pathBelow } from "../../lib/paths";
import type { CodeLine } from "../code/code-lines";

/** A blank is no sign of a number: lines of a text begin with "2026 年度报告" or "1 买菜". */
const numberedLine = /^\s*(\d{1,15})(?:\t|→\s?|$)/;

/** What runtimes, the library and our own reading tell the model below a file's text. */
const remark =
  /\n*(?:<system-reminder>[^]*<\/system-reminder>|\[(?:Showing lines \d|\d+ more lines? in file|有些字节不属于|文件的编码是 |以上是文档里的文字)[^\]\n]*\])\s*$/;

/** The text of the file alone. */
export function withoutRemarks(result: string): string {
  const shorter = result.replace(remark, "");
  return shorter === result ? result : withoutRemarks(shorter);
}

/** The lines of a file with their real numbers, whether the tool has written numbers in front of them or not. */
export function readLines(text: string, start: number): CodeLine[] {
  const lines = text.replace(/\r?\n$/, "").split(/\r?\n/);
  const marks = lines.map((line) => numberedLine.exec(line));
  const first = Number(marks[0]?.[1]);
  const isNumbered =
    first >= 1 && /\d[\t→]/.test(text) && marks.every((mark, index) => Number(mark?.[1]) === first + index);
  // Some tools count from 1 wherever they begin.
  const from = isNumbered && first > 1 ? first : start;
  return lines.map((line, index) => ({
    kind: "same",
    text: isNumbered ? line.slice(marks[index]![0].length) : line,
    number: from + index,
  }));
}

interface GrepMatchGroup {
  file: string;
  matches: { line: number; content: string }[];
}

export function parseGrepOutput(result: string): GrepMatchGroup[] {
  const groups = new Map<string, GrepMatchGroup>();
  for (const written of result.split(/\r?\n/)) {
    const [, file, line, content = ""] = /^(.+?):(\d+)[:-](.*)$/.exec(written) ?? [];
    if (!file) continue;
    if (!groups.has(file)) groups.set(file, { file, matches: [] });
    groups.get(file)!.matches.push({ line: Number(line), content });
  }
  return [...groups.values()];
}

/** As the person knows a file of the session. Some runtimes name every file from the root of the disk. */
export function pathInSession(path: string, sessionId: string, projectRoot: string | undefined): string {
  const ownFolder = sessionId.split(":").at(-1)!;
  const [, own] = path.split(new RegExp(`[\\\\/]${ownFolder}[\\\\/]`));
  return own || (projectRoot && pathBelow(projectRoot, path)) || path;
}

/** A search names what it finds from the folder that was searched, or from where the agent works. */
export function foundFile(searched: string, file: string): string {
  const folder = searched.replace(/^\.[\\/]|[\\/]+$/g, "");
  // On Windows an agent writes them either way, and the program that searches in its own.
  const [around, found] = [folder, file].map((path) => path.replaceAll("\\", "/")) as [string, string];
  if (!folder || folder === "." || pathBelow(around, found)) return file;
  return lastPartOf(folder) === file && /\.\w+$/.test(file) ? folder : joinPath(folder, file);
}

/** The search has stopped at its limit: there are more. */
export const isCutSearch = (result: string): boolean => /\n\[[^\n]*limit reached[^\n]*\]\s*$/.test(result);

export function limitGrepMatches(groups: readonly GrepMatchGroup[], limit: number): GrepMatchGroup[] {
  let left = limit;
  return groups.flatMap(({ file, matches }) => {
    const kept = matches.slice(0, left);
    left -= kept.length;
    return kept.length > 0 ? [{ file, matches: kept }] : [];
  });
}

/** What a program has written, without what it wrote for a terminal: colours, and progress that overwrites itself. */
export function plainOutput(output: string): string {
  return (
    output
      // eslint-disable-next-line no-control-regex -- the escape character is what is looked for
      .replace(/\u001b(?:\[[0-?]*[ -/]*[@-~]|\][^\u0007\u001b]*(?:\u0007|\u001b\\))/g, "")
      .split(/\r*\n/)
      .map((line) => line.slice(line.trimEnd().lastIndexOf("\r") + 1))
      .join("\n")
      .trimEnd()
  );
}

export const isErrorLine = (line: string) =>
  /^\s*(?:\w*error\b|fatal\b|npm err|not ok\b|fail(?:ed)?\b|[✖✗×])(?! 0\b)/i.test(line);
