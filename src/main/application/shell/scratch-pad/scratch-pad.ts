import { lstatSync, readFileSync, readlinkSync, realpathSync, statSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { atomicWriteFileSync, errorCode } from "@riziro/storage/files";
import { mergeTexts } from "./merge-texts";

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
