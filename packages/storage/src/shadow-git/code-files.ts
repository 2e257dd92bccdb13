/**
 * The files that the code of a command speaks of: a script that it runs, or one that stands in its line. A program's
 * operands may be what it only reads, but what code names and the run then changes is its work.
 */
import { posix } from "node:path";
import { readPlainFile } from "../files";

const SCRIPT = /\.(py|m?js|cjs|ts|sh|bash|ps1|rb|pl|php|r|lua|bat|cmd)$/i;
const LONGEST_SCRIPT = 256 * 1024;
const MOST_NAMES = 1000;

const HERE_DOCUMENT = /<<-?\s*(['"]?)(\w+)\1.*\n([^]*?)\n\t*\2(?=\n|$)/g;
const ARGUMENT = /\s-(?:c|e|-eval|Command)\s+("(?:\\[^]|[^"\\])*"|'[^']*')/gi;
/** "report.docx"; "*.docx" and "{name}.docx" are ".docx". */
const NAME = /[^\s"'`/\\,;:()[\]{}<>|=*?]*\.\w{1,8}(?!\w)/g;

/** `paths` are those that the line spells out. */
export async function filesInCode(line: string, paths: readonly string[]): Promise<string[]> {
  const scripts = await Promise.all(paths.filter((path) => SCRIPT.test(path)).map(readScript));
  const inline = [...line.matchAll(HERE_DOCUMENT), ...line.matchAll(ARGUMENT)].map((match) => match.at(-1)!);
  const code = [...inline, ...scripts];
  return [...new Set(code.flatMap((text) => text.match(NAME) ?? []))].slice(0, MOST_NAMES);
}

async function readScript(path: string): Promise<string> {
  try {
    return (await readPlainFile(path, LONGEST_SCRIPT, { followsLinks: true })).toString();
  } catch {
    return "";
  }
}

/** Who edits one of these holds it in a program of its own, and no other program reads them by the way. */
const DOCUMENT = /\.(docx?|dotx|xlsx?|xlsm|pptx?|pdf|od[tsp]|rtf|wps|et|dps|png|jpe?g|webp|gif|mp[34]|wav)$/i;
export const isDocument = (path: string) => DOCUMENT.test(path);

/** While one of these is open, its program keeps a small file beside it. */
const OFFICE = /\.(docx?|docm|dotx|xlsx?|xlsm|pptx?|pptm|od[tsp]|rtf|wps|et|dps)$/i;
export const isOfficeDocument = (path: string) => OFFICE.test(path);

/** "~$report.xlsx", or "~$port.docx" for a longer name, ".~report.xlsx" and ".~lock.report.odt#". */
const MARK = /^(?:~\$|\.~lock\.|\.~)(.+?)#?$/;
export const isOpenMark = (path: string) => MARK.test(posix.basename(path));

/** Whether one of these marks says that somebody has the document open. */
export function isOpenBy(marks: readonly string[], path: string): boolean {
  const isFor = (mark: string) => posix.basename(path).endsWith(MARK.exec(posix.basename(mark))![1]!);
  return marks.some((mark) => posix.dirname(mark) === posix.dirname(path) && isFor(mark));
}

export function speaksOf(names: readonly string[], path: string): boolean {
  const name = posix.basename(path);
  const ending = isDocument(name) && posix.extname(name);
  // A name with spaces has come apart.
  return names.some((each) => each === name || each === ending || (each.length > 4 && name.endsWith(` ${each}`)));
}
