/** While a document is open, its program keeps a small file beside it: Office, LibreOffice and WPS, vim and nano, Emacs. */
import { posix } from "node:path";

/** "~$report.xlsx", or "~$port.docx" for a longer name; ".~lock.report.odt#", ".~report.xlsx", ".notes.md.swp", ".#notes.md". */
const MARK = /^(?:~\$(.+)|\.~lock\.(.+)#|\.~(.+)|\.(.+)\.sw[a-p]|\.#(.+))$/;
export const isOpenMark = (path: string) => MARK.test(posix.basename(path));

/** Whether one of these marks says that somebody has the document open. */
export function isOpenBy(marks: readonly string[], path: string): boolean {
  const isFor = (mark: string) => {
    const [, ...names] = MARK.exec(posix.basename(mark))!;
    return posix.basename(path).endsWith(names.find(Boolean)!);
  };
  return marks.some((mark) => posix.dirname(mark) === posix.dirname(path) && isFor(mark));
}
