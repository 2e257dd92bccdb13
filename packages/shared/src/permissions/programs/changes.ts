/** What programs do that only handle the files that they are given. */
import type { Argument } from "../shell-expansion";
import { filesOfSed } from "../text-scripts";

export interface FileChange {
  does: "writes" | "makes folders" | "removes" | "copies" | "moves";
  files: readonly Argument[];
  /** Where copies go, and what is moved. */
  target?: Argument;
  /** Not the files themselves, but what is found there. */
  found?: Found;
}

/** Which files a search finds in the folders where it starts, and below. */
export interface Found {
  name?: RegExp;
  type?: "file" | "folder";
  deepest?: number;
}

/** With any other option such a program does more, or takes a file's name from it. */
export const handles =
  (does: FileChange["does"], options: RegExp) =>
  (words: readonly Argument[]): FileChange | undefined => {
    const files = words.filter(({ text }) => !options.test(text));
    if (files.length === 0 || files.some(({ text }) => text.startsWith("-"))) return undefined;
    if (does !== "copies" && does !== "moves") return { does, files };
    const target = files.pop()!;
    return files.length > 0 && !target.isPattern ? { does, files, target } : undefined;
  };

/** What is kept beside the file must not be called like one that programs obey: "-iS.md" makes "AGENTS.md" of "AGENT". */
const inPlace = /^(-[nErsz]*i|--in-place=?)(\.(bak|old|orig|tmp|backup))?$/;

/** A script of sed can also run commands, and write into files that the line does not name. */
export function editsInPlace(words: readonly Argument[]): FileChange | undefined {
  const start = words.findIndex(({ text }) => inPlace.test(text));
  if (start === -1) return undefined;
  // On a Mac an empty word may follow.
  const files = filesOfSed(words.toSpliced(start, words[start + 1]?.text === "" ? 2 : 1));
  return files?.length ? { does: "writes", files } : undefined;
}
