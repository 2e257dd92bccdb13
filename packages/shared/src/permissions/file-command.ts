import type { ActingCommand } from "./command-line";
import { systemProgram } from "./program-words";
import type { Argument } from "./shell-expansion";
import { filesOfSed } from "./text-scripts";

/** What a command does that only handles the files that it names. */
export interface FileCommand {
  does: "writes" | "makes folders" | "removes" | "copies" | "moves";
  files: readonly Argument[];
  /** Where copies go, and what is moved. */
  target?: Argument;
}

/** With any other option they do more, or take a file's name from it. */
const commands = new Map<string, [FileCommand["does"], options: RegExp]>([
  ["tee", ["writes", /^(-a|--append)$/]],
  ["touch", ["writes", /^-[acm]+$/]],
  ["mkdir", ["makes folders", /^(-[pv]+|--parents)$/]],
  ["rm", ["removes", /^(-[rRfv]+|--recursive|--force)$/]],
  ["rmdir", ["removes", /^-v$/]],
  ["cp", ["copies", /^-[fnvpurRa]+$/]],
  ["mv", ["moves", /^-[fnvu]+$/]],
]);

/** Undefined for every other command. */
export function readFileCommand({
  words: [program, ...rest],
  settings,
}: Pick<ActingCommand, "words" | "settings">): FileCommand | undefined {
  // With a setting, its name can mean another program.
  if (!program || program.isPattern || settings.length > 0 || rest.some(({ isUnknown }) => isUnknown)) return undefined;
  const name = systemProgram(program.text) ?? "";
  if (name === "sed") {
    const files = editedBySed(rest) ?? [];
    return files.length > 0 ? { does: "writes", files } : undefined;
  }
  const [does, options] = commands.get(name) ?? [];
  const files = rest.filter(({ text }) => !options?.test(text));
  if (!does || files.length === 0 || files.some(({ text }) => text.startsWith("-"))) return undefined;
  if (does !== "copies" && does !== "moves") return { does, files };
  const target = files.pop()!;
  return files.length > 0 && !target.isPattern ? { does, files, target } : undefined;
}

/** What is kept beside the file must not be called like one that programs obey: "-iS.md" makes "AGENTS.md" of "AGENT". */
const inPlace = /^(-[nErsz]*i|--in-place=?)(\.(bak|old|orig|tmp|backup))?$/;

/** A script can also run commands, and write into files that the line does not name. */
function editedBySed(words: readonly Argument[]): Argument[] | undefined {
  const start = words.findIndex(({ text }) => inPlace.test(text));
  if (start === -1) return undefined;
  // On a Mac an empty word may follow.
  return filesOfSed(words.toSpliced(start, words[start + 1]?.text === "" ? 2 : 1));
}
