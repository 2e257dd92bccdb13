import { lstatSync, readFileSync, readlinkSync, realpathSync, statSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { atomicWriteFileSync, errorCode } from "@riziro/storage/files";
import { diff3Merge } from "node-diff3";

/** One text for all windows, in a file that a person may also open elsewhere. */
export interface ScratchPad {
  /** Empty as long as there is no file. Throws when there is one that cannot be read. */
  load(): string;
  /**
   * `base` is the text that the window had from here, or saved here, before its changes: what others wrote since then
   * stays. Throws when nothing was written.
   */
  save(text: string, base?: string): void;
}

export function createScratchPad({ path, changed }: { path: string; changed(): void }): ScratchPad {
  function load(): string {
    let bytes: Buffer;
    try {
      bytes = readFileSync(path);
    } catch (error) {
      if (errorCode(error) === "ENOENT") return "";
      throw new Error(`无法读取Scratch Pad 文件，为免覆盖不会写入。请检查或移走它，然后重试：${path}`, {
        cause: error,
      });
    }
    try {
      return withPlainLineEnds(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
    } catch {
      throw new Error(`Scratch Pad 文件不是 UTF-8 文本，为免覆盖不会写入。请转换或移走它，然后重试：${path}`);
    }
  }

  return {
    load,
    save(given, base) {
      const stored = load();
      const text = withPlainLineEnds(given);
      const next = base === undefined ? text : mergeTexts(withPlainLineEnds(base), stored, text);
      if (next === stored) return;
      // People link it into the folder that holds their other notes.
      const target = followLinks(path);
      atomicWriteFileSync(target, next, statSync(target, { throwIfNoEntry: false })?.mode);
      changed();
    },
  };
}

/** Also to a file that does not exist yet. A circle of links has failed the reading before. */
function followLinks(path: string): string {
  if (!lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) return path;
  return followLinks(resolve(realpathSync(dirname(path)), readlinkSync(path)));
}

const withPlainLineEnds = (text: string) => text.replaceAll("\r\n", "\n");

/**
 * Puts together what two windows made of the same text, line by line. Where both changed the same lines, both versions
 * stay: one too many is easily deleted, a lost one cannot be brought back.
 */
function mergeTexts(base: string, stored: string, written: string): string {
  if (stored === base) return written;
  const [before, ...sides] = [base, stored, written].map((text) => text.split("\n")) as [string[], string[], string[]];
  return diff3Merge(sides[0], before, sides[1])
    .flatMap(({ ok, conflict }) => ok ?? joined(conflict!.o, conflict!.a, conflict!.b))
    .join("\n");
}

/** Notes are saved while a line is still being typed, so that what stands beside it or began it counts as no change. */
function joined(before: string[], stored: string[], written: string[]): string[] {
  const beside = replaced(stored, before, written) ?? replaced(written, before, stored);
  if (beside) return beside;
  const isBeginning = (line: string) => line !== "" && written.some((longer) => longer.startsWith(line));
  return [...stored.filter((line) => !isBeginning(line)), ...written];
}

/** Undefined when `lines` no longer has them all in a row. */
function replaced(lines: string[], former: string[], next: string[]): string[] | undefined {
  if (former.length === 0) return undefined;
  const start = lines.findIndex((_, at) => former.every((line, index) => lines[at + index] === line));
  return start < 0 ? undefined : lines.toSpliced(start, former.length, ...next);
}
