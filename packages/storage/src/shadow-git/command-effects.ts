/**
 * What a command line says about the files that it changes. The disk does not tell who wrote, and the person may save a
 * file of their own while a command runs. This guesses and never decides what may run, so it reads any line somehow.
 */
import { posix, sep, win32 } from "node:path";
import { withDriveLetter } from "@riziro/shared/paths";

export interface CommandEffects {
  /** Paths and patterns that it writes, moves or removes by name. */
  targets: RegExp[];
  /** All else that may be a path, such as the arguments of other programs. */
  mentions: RegExp[];
  /** Of both, those that are spelled out. */
  paths: string[];
  /** What it moves away. Empty texts for what only the shell can spell out. */
  movedPaths: string[];
  /** What it removes, written in the same way. */
  removedPaths: string[];
  /** It may change what it does not name. */
  isOpenEnded: boolean;
  line: string;
  /** All that it writes into files stands in the line. */
  isLiteral: boolean;
  /** Those of the targets that get what its programs print. */
  printedInto: RegExp[];
}

const wordsOf = (list: string) => new Set(list.split(/\s+/));
const LEADING = wordsOf("if then elif else while until do ! { } time sudo command exec nohup env");
const HARMLESS = wordsOf(`: [ [[ true false test sleep wait echo printf cat ls pwd head tail grep rg wc cut tr seq date
  diff cmp stat which read set export exit break fi done for mkdir rmdir basename dirname base64 sha256sum md5sum`);
const CHANGE_ALL_OPERANDS = wordsOf(`rm unlink mv touch truncate chmod tee
  remove-item move-item rename-item new-item set-content add-content out-file`);
/** What they write stands in the line, or comes from each other. */
const PLAIN = wordsOf("echo printf tee : [ [[ true false test sleep wait cd mkdir rmdir touch rm exit break fi done");
/** With these, files get something else than what stands there. */
const EXPANDED = /[$`%]|\\\w|\{[^{}]*(,|\.\.)[^{}]*\}/;
const CHANGE_LAST_OPERAND = wordsOf("cp ln install copy-item");
const IN_PLACE = /^(--write|--fix|--in-place.*)$/;

const HERE_DOCUMENT = /(<<-?\s*(['"]?)(\w+)\2)(.*\n)(?:[^]*?\n)??\t*\3(?=\n|$)/g;
const TOKEN = /#.*|\d?>&[\d-]|[\d&]?>[>|]?|<+|[;&|()`\n]|(?:"(?:\\[^]|[^"\\])*"|'[^']*'|\\[^]|[^\s;&|<>()`"'\\])+/g;

export function readCommandEffects(line: string, cwd: string, platform = process.platform): CommandEffects {
  const { resolve, patternOf } = pathsOn(platform);
  const effects: CommandEffects = {
    targets: [],
    mentions: [],
    paths: [],
    movedPaths: [],
    removedPaths: [],
    isOpenEnded: false,
    line,
    isLiteral: !EXPANDED.test(line),
    printedInto: [],
  };
  let folder = cwd;
  const wildcards: RegExp[] = [];
  const target = (word: string) => {
    if (word.includes("$")) effects.isOpenEnded = true;
    else if (hasWildcard(word)) wildcards.push(patternOf(folder, word));
    else if (word !== "/dev/null") {
      effects.targets.push(patternOf(folder, word));
      effects.paths.push(resolve(folder, word));
    }
  };

  function read(given: readonly string[]): void {
    const start = given.findIndex((word) => !LEADING.has(word) && !/^\w+=/.test(word));
    if (start === -1) return;
    const program = given[start]!.replace(/.*[/\\]/, "").toLowerCase();
    const rest = given.slice(start + 1);
    const operands = rest.filter((word) => !word.startsWith("-"));
    effects.isLiteral &&= PLAIN.has(program) || (program === "cat" && operands.length === 0);
    const isInPlace = /^(sed|perl)$/.test(program) && rest.some((word) => /^-[a-zA-Z]*i/.test(word));
    if (program === "cd") folder = resolve(folder, operands[0] ?? ".");
    else if (isInPlace) operands.slice(1).forEach(target);
    else if (CHANGE_ALL_OPERANDS.has(program)) operands.forEach(target);
    else if (CHANGE_LAST_OPERAND.has(program)) operands.slice(-1).forEach(target);
    else if (!HARMLESS.has(program)) {
      effects.isOpenEnded = true;
      const rewrites = rest.some((word) => IN_PLACE.test(word));
      const isOutput = (word: string) => /^(-o|--output)$/i.test(rest[rest.indexOf(word) - 1] ?? "");
      operands.filter((word) => (rewrites && !hasWildcard(word)) || isOutput(word)).forEach(target);
    }
    if (/^(mv|cp|ln)$/.test(program) && operands.length > 1) {
      // The last one may be the folder that the others go into.
      for (const word of operands.slice(0, -1)) target(`${operands.at(-1)}/${word.replace(/.*\/(?=.)/, "")}`);
    }
    const pathOf = (word: string) => (/^~|\$/.test(word) ? "" : resolve(folder, word));
    if (/^(mv|move-item)$/.test(program)) effects.movedPaths.push(...operands.slice(0, -1).map(pathOf));
    if (/^(rm|unlink|remove-item)$/.test(program)) effects.removedPaths.push(...operands.map(pathOf));
    if (program === "mkdir" || !HARMLESS.has(program)) {
      const spelledOut = operands.filter((word) => !hasWildcard(word));
      effects.mentions.push(...spelledOut.map((word) => patternOf(folder, word)));
      effects.paths.push(...spelledOut.map((word) => resolve(folder, word)));
    }
  }

  let words: string[] = [];
  let redirection: string | undefined;
  for (const token of [...(line.replace(HERE_DOCUMENT, "$1$4").match(TOKEN) ?? []), ";"]) {
    if (/^(#|\d?>&)/.test(token)) continue;
    if (/^[;&|()`\n]$/.test(token)) {
      read(words);
      words = [];
    } else if (/^[\d&]?[<>]/.test(token)) {
      redirection = token;
      effects.isLiteral &&= token !== "<";
    } else if (token !== "\\\n") {
      if (/^[^']*\$\(/.test(token)) effects.isOpenEnded = true;
      effects.isLiteral &&= !/^[^'"]*[*?]/.test(token);
      const word = unquoted(token);
      if (!redirection) words.push(word);
      else if (redirection.includes(">")) {
        target(word);
        effects.printedInto.push(patternOf(folder, word));
      }
      redirection = undefined;
    }
  }
  // While another program of the line runs, the person may save a file that fits as well.
  if (!effects.isOpenEnded) effects.targets.push(...wildcards);
  return effects;
}

const hasWildcard = (word: string) => /[*?]/.test(word);

const unquoted = (word: string) =>
  word.replace(/"((?:\\[^]|[^"\\])*)"|'([^']*)'|\\(\W)/g, (_, ...parts: string[]) => parts[0] ?? parts[1] ?? parts[2]!);

function pathsOn(platform: NodeJS.Platform) {
  const isWindows = platform === "win32";
  const resolve = (folder: string, word: string) =>
    (isWindows ? win32 : posix).resolve(folder, withDriveLetter(word, platform));

  /** For absolute paths with "/". */
  function patternOf(folder: string, word: string): RegExp {
    const path = resolve(folder, word.slice(0, 1000));
    const source = (isWindows ? path.replaceAll("\\", "/") : path)
      .replace(/[.+^$()|\\[\]{}]/g, "\\$&")
      .replace(/\\\{([^{}]*,[^{}]*)\\\}/g, (_, choices: string) => `(?:${choices.replaceAll(",", "|")})`)
      .replace(/\?(?!:)/g, "[^/]")
      .replace(/\*+/g, "[^/]*");
    // A program's text among the words could hold enough stars to make matching endless.
    if ((word.match(/\*+/g) ?? []).length > 4) return /$^/;
    // Most desktops' disks do not tell capitals from small letters.
    return new RegExp(`^${source}$`, platform === "linux" ? "" : "i");
  }
  return { resolve, patternOf };
}

export const withSlashes = (path: string) => path.replaceAll(sep, "/");
