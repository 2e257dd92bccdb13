/**
 * What each program does, in one table: every check of a command takes its answer from here. A program that is not in it
 * may do anything, and is remembered letter by letter.
 */
import type { Argument } from "../shell-expansion";
import type { SimpleCommand } from "../shell-script";
import { code } from "./code";
import { files } from "./files";
import { git } from "./git";
import type { FileChange } from "./changes";
import { textsOf, type Look } from "./looks";
import { ofVersionManagers, type ObeyedFiles } from "./obeyed-files";
import { machine } from "./machine";
import { lookOf, type Named, type Program, type Programs } from "./program";
import { services } from "./services";

const table: Programs = new Map([...files, ...git, ...code, ...machine, ...services]);

export const programName = (word: string) => word.replace(/^.*[\\/]|\.(exe|cmd)$/gi, "").toLowerCase();

/** "python3.12" is a "python3". */
export const rowOf = (word: string): Program => {
  const name = programName(word);
  return table.get(name) ?? table.get(name.replace(/\.\d+$/, "")) ?? {};
};

/** As the system has it. A project can have a program of any name, so there is none for one in another folder. */
const systemRowOf = (word: string): Program => (isElsewhere(word) ? {} : rowOf(word));
export const isElsewhere = (word: string) => /[\\/]/.test(word.replace(/^(\/usr)?\/bin\//, ""));

/** Of the command that these words name. */
export const rowFor = (words: readonly Argument[]): Program => readCall(textsOf(words)).rows.at(-1)!.row;

/** The files of a project that decide with the words what a call of the program does. */
export const obeyedBy = (words: readonly string[]): ObeyedFiles[] => [
  ofVersionManagers,
  ...readCall(words).rows.flatMap(({ row }) => row.obeys ?? []),
];

/** What a command looks at, when that is all it does. */
export function readsOnly(
  [program, ...rest]: readonly Argument[],
  earlier: readonly SimpleCommand[],
): Look | undefined {
  const row = program?.isPattern || program?.isUnknown ? undefined : table.get(program?.text ?? "");
  if (!row || (program!.text !== "echo" && rest.some(({ isUnknown }) => isUnknown))) return undefined;
  return lookOf(row, rest, earlier);
}

/** What a command does to the files that it names, when it does nothing else. */
export function changesOnly([program, ...rest]: readonly Argument[]): FileChange | undefined {
  if (!program || program.isPattern || rest.some(({ isUnknown }) => isUnknown)) return undefined;
  return systemRowOf(program.text).changes?.(rest);
}

/** Without the programs that only start another one: "timeout 60 env CI=1 npm test" is "npm test" with a setting. */
export function unwrapped(given: readonly string[]): { settings: string[]; words: readonly string[] } {
  const settings: string[] = [];
  let words = given;
  for (;;) {
    const { onlyStarts, starts } = systemRowOf(words[0] ?? "");
    const [started] = onlyStarts ? starts!(words.slice(1)) : [];
    if (!started || typeof started === "string") return { settings, words };
    settings.push(...words.slice(1, words.length - started.length).filter((word) => /^\w+=/.test(word)));
    words = started;
  }
}

/** Options that stand before a command, with a value of their own. */
const takesValue =
  /^(--filter|-F|--dir|-C|--prefix|-w|--workspace|--cwd|-f|--file|-p|--project-name|--project|--profile|--env-file|-n|--namespace|--context|--region|-R|--repo|-H|--host|--directory|--with)$/;

interface Call extends Named {
  /** The program's first, then its command's, and that of a command which belongs to that one; each with what follows. */
  rows: { row: Program; words: readonly string[] }[];
  /** The words that name the command. */
  command: readonly string[];
}

export function readCall([program = "", ...words]: readonly string[]): Call {
  const first = rowOf(program);
  const rows = [{ row: first, words }];
  // A program in another folder is the same only by its whole path.
  const name = [/[\\/]/.test(program) ? program : (first.name ?? program)];
  const command: string[] = [];
  const rest = [...words];
  const take = (count: number) => {
    name.push(...rest.splice(0, count));
    command.push(name.at(-1)!);
  };
  for (let row = first; row.commands || row.hasManyCommands; row = rows.at(-1)!.row) {
    const at = rest.findIndex((word, at) => !word.startsWith("-") && !takesValue.test(rest[at - 1] ?? ""));
    if (at === -1) break;
    take(at + 1);
    if (row.hasManyCommands) {
      while (command.length < 4 && /^[a-z][a-z-]*$/i.test(rest[0] ?? "")) take(1);
      break;
    }
    rows.push({ row: row.commands!.get(command.at(-1)!) ?? { hasManyCommands: true }, words: [...rest] });
  }
  return { rows, name, command, rest };
}
