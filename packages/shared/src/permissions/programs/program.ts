/** How the table of programs is written. What a row leaves out gets the careful answer. */
import type { Argument } from "../shell-expansion";
import type { SimpleCommand } from "../shell-script";
import type { FileChange } from "./changes";
import { textsOf, type Look, type Rewriting } from "./looks";
import type { ObeyedFiles } from "./obeyed-files";

/** A program, or one of the commands that it has. */
export interface Program {
  /** What it looks at with these words, when that is all it does. It also hears what stands before it in its pipeline. */
  reads?(words: readonly Argument[], earlier: readonly SimpleCommand[]): Look | undefined;
  /** What it obeys besides its words. It runs unasked only where all of that is known to be harmless. */
  obeys?: readonly ObeyedFiles[];
  /** How its output differs from what it reads. */
  rewrites?(words: readonly string[]): Rewriting | undefined;
  /** The program does no more than read, whichever files it is given behind its own words. */
  takesAnyFile?: true;
  /** What it does to the files that it is given, when it does nothing else. */
  changes?(words: readonly Argument[]): FileChange | undefined;
  /** Among what it brings can be a link, or a file that programs obey. */
  bringsFiles?: true;
  /** Whoever allows it thinks of files, and of those here. */
  worksOnFiles?: true;
  /** The last file that it is given is mostly the one that it writes. */
  writesLast?: true;
  /** What it has done cannot be taken back. */
  dangerous?: Test;
  /** The programs that it starts, each with its words; a text is a command line. */
  starts?(words: readonly string[]): readonly (readonly string[] | string)[];
  /** The program does nothing else than start another one. */
  onlyStarts?: true;
  /** What it does stands in a script that it is given. */
  runsScripts?: true;
  /** What "always allow" covers of it. Without this, only the same command letter by letter. */
  remembered?: Memory;
  /**
   * Words that make the program, or one of its commands, do more than its name says: then only the same command letter
   * by letter.
   */
  unless?: Test;
  commands?: Programs;
  /** Every word up to the first option names its command. */
  hasManyCommands?: true;
  /** As which it is known, however it was called. */
  name?: string;
}

export type Programs = ReadonlyMap<string, Program>;

/** As it is written. Names with blanks between them share a row; one that is a text says of which row it is another name. */
export interface Row extends Omit<Program, "commands"> {
  commands?: Record<string, Row | string>;
}

/** The words behind the program or its command, and those that name the command. */
type Test = (words: readonly string[], command: readonly string[]) => boolean;

export interface Named {
  /** The program and its command, with the options that stand between them. */
  name: readonly string[];
  rest: readonly string[];
}
export type Memory = (call: Named, remember: (words: readonly string[]) => string | undefined) => string | undefined;

export function programs(rows: NonNullable<Row["commands"]>): Programs {
  const table = new Map<string, Program>();
  for (const [names, row] of Object.entries(rows)) {
    const program =
      typeof row === "string"
        ? { name: row, ...table.get(row) }
        : { ...row, commands: row.commands && programs(row.commands) };
    for (const name of names.split(" ")) table.set(name, program);
  }
  return table;
}

/** What a call of the program looks at, when that is all it does. */
export function lookOf(
  program: Program,
  words: readonly Argument[],
  earlier: readonly SimpleCommand[] = [],
): Look | undefined {
  const [first, ...rest] = words;
  const command = first?.isPattern ? undefined : program.commands?.get(first?.text ?? "");
  const look = command ? lookOf(command, rest, earlier) : program.reads?.(words, earlier);
  if (!look) return undefined;
  const rewrites = look.rewrites ?? program.rewrites?.(textsOf(words));
  const obeys = [...(program.obeys ?? []), ...(look.obeys ?? [])];
  return { ...look, ...(rewrites && { rewrites }), ...(obeys.length > 0 && { obeys }) };
}

// What is dangerous.

export const always: Test = () => true;
export const saying =
  (pattern: RegExp): Test =>
  (words) =>
    pattern.test(words.join(" "));
export const anyOf =
  (...tests: Test[]): Test =>
  (words, command) =>
    tests.some((test) => test(words, command));

/** Another address can be told anything, and what comes from there can be anything. */
export const namingAddress: Test = (words) =>
  words.some(
    (word, at) =>
      /^[^-].*:\/\/|^[\w.-]+@[\w.-]+:/.test(word) &&
      !/^(-i|--(extra-)?index-url|--registry)$/.test(words[at - 1] ?? ""),
  );

// What is remembered.

export const byName: Memory = ({ name }) => name.join(" ");
export const usual: Row = { remembered: byName };
export const withWhatItStarts =
  (starts: NonNullable<Program["starts"]>): Memory =>
  ({ name, rest }, remember) => {
    const [started] = starts(rest);
    const inner = typeof started === "object" ? remember(started) : undefined;
    return inner && [...name, inner].join(" ");
  };

// What it starts.

/** The words behind its own options. Those of the given form have a value. */
export const behindOptions =
  (takesValue = /^$/, isOption = /^-./) =>
  (words: readonly string[]): (readonly string[])[] => {
    let at = 0;
    while (isOption.test(words[at] ?? "")) at += takesValue.test(words[at]!) ? 2 : 1;
    return at < words.length ? [words.slice(at)] : [];
  };
