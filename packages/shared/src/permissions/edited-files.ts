import { systemProgram } from "./program-words";
import type { Argument } from "./shell-expansion";
import { filesOfSed } from "./text-scripts";

export interface EditedFiles {
  files: string[];
  /** When the last one is a folder, what is written lies in it. */
  inFolder?: string[];
  /** Whole folders would bring along what nobody has looked at. */
  sources?: string[];
}

/** What a command writes that does nothing but that. Undefined for every other one. */
export function editedFiles(words: readonly Argument[]): EditedFiles | undefined {
  if (words.some(({ isPattern, isUnknown }) => isPattern || isUnknown)) return undefined;
  const [program = "", ...rest] = words.map(({ text }) => text);
  const operandsWith = (options: RegExp) => {
    const operands = rest.filter((word) => !options.test(word));
    return operands.some((word) => word.startsWith("-")) ? [] : operands;
  };
  const name = systemProgram(program);
  switch (name) {
    case "sed":
      return filesOr(editedBySed(rest));
    case "tee":
      return filesOr(operandsWith(/^(-a|--append)$/));
    case "mkdir":
      return filesOr(operandsWith(/^(-[pv]+|--parents)$/));
    case "cp":
    case "mv": {
      const operands = operandsWith(/^-[fnvpu]+$/);
      const target = operands.at(-1)!;
      const sources = operands.slice(0, -1);
      if (sources.length === 0) return undefined;
      const inFolder = sources.map((source) => `${target}/${source.replace(/\/+$/, "").replace(/^.*\//, "")}`);
      return { files: [...(name === "mv" ? sources : []), target], inFolder, sources };
    }
    default:
      return undefined;
  }
}

const filesOr = (files: string[] | undefined) => (files && files.length > 0 ? { files } : undefined);

/** A script can also run commands, and write into files that the line does not name. */
function editedBySed(words: readonly string[]): string[] | undefined {
  const start = words.findIndex((word) => /^(-[nErsz]*i[.\w]*|--in-place(=[.\w]+)?)$/.test(word));
  if (start === -1) return undefined;
  // On a Mac an empty word may follow.
  const others = words.toSpliced(start, words[start + 1] === "" ? 2 : 1);
  return filesOfSed(others.map((text) => ({ text, isPattern: false, isUnknown: false })))?.map(({ text }) => text);
}
