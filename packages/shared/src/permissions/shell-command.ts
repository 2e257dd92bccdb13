/** The programs that only read, the options with which they would do more, and what of the disk each looks at. */
import { hasOption, optionName, type RefusedOptions } from "./options";
import { namesPlace, passesOverServerKeys } from "./passed-over";
import { each } from "./program-words";
import type { Argument } from "./shell-expansion";
import { filesOfAwk, filesOfSed } from "./text-scripts";

/**
 * How far a program looks from a path: at "names" alone, into the "file", into every file of the "tree" below it, or
 * into the "linked tree", where it also follows the links that it meets.
 */
export type Reach = "names" | "file" | "tree" | "linked tree";

export interface PathUse {
  path: string;
  isPattern: boolean;
  reach: Reach;
  /** The names that are found go through a shell's word splitting. */
  splitsNames?: boolean;
  /** It reads what lies below, but not the keys of a project's servers. */
  passesOverServerKeys?: boolean;
}

/** What a call looks at; undefined when it may do more than look. It gets the words behind the program's name. */
type Rule = (words: readonly Argument[]) => PathUse[] | undefined;

export const textsOf = (words: readonly Argument[]) => words.map(({ text }) => text);

/** Whatever could be the value of an option that stands in the same word: too many do no harm. */
export function valuesIn(word: string): string[] {
  if (!word.startsWith("-")) return [];
  const letters = /^-[a-z\d]{0,12}/i.exec(word)![0].length;
  return (
    word.startsWith("--")
      ? [word.slice(optionName(word).length + 1)]
      : Array.from({ length: letters - 1 }, (_, index) => word.slice(index + 2))
  ).filter(Boolean);
}

/** Every word counts as a path, and so do the values of options. */
export function pathsIn(words: readonly Argument[], reach: Reach): PathUse[] {
  return words.flatMap(({ text, isPattern }): PathUse[] => {
    if (!text.startsWith("-")) return [{ path: text, isPattern, reach }];
    // Behind "--", the word itself is a path.
    return [text, ...valuesIn(text)].map((path) => ({ path, isPattern: false, reach }));
  });
}

export const here = (reach: Reach): PathUse => ({ path: ".", isPattern: false, reach });

const reads =
  (reach: Reach, refused?: RefusedOptions): Rule =>
  (words) =>
    refused && hasOption(textsOf(words), refused) ? undefined : pathsIn(words, reach);
const noFiles: Rule = () => [];
/** The words, joined by blanks, are of this form. */
const only =
  (form: RegExp, rule = noFiles): Rule =>
  (words) =>
    form.test(textsOf(words).join(" ")) && !words.some(({ isPattern }) => isPattern) ? rule(words) : undefined;
const alone: Rule = (words) => (words.length === 0 ? [] : undefined);
const scripted =
  (filesOf: typeof filesOfSed): Rule =>
  (words) => {
    const files = filesOf(words);
    return files && pathsIn(files, "file");
  };

/** A search without a path goes through the working folder. */
function searches(
  program: string,
  refused: RefusedOptions,
  descends: RefusedOptions | "always",
  follows: RefusedOptions,
): Rule {
  return (words) => {
    const texts = textsOf(words);
    if (hasOption(texts, refused)) return undefined;
    if (descends !== "always" && !hasOption(texts, descends)) return pathsIn(words, "file");
    const reach = hasOption(texts, follows) ? "linked tree" : "tree";
    // The values of these are names, and never opened.
    const named = pathsIn(
      words.filter(({ text }) => !/^--(include|exclude|exclude-dir)=/.test(text)),
      reach,
    );
    if (passesOverServerKeys(program, texts)) return [here(reach), ...named].map(passingOver);
    return [namesPlace(texts) ? passingOver(here(reach)) : here(reach), ...named];
  };
}
const passingOver = (use: PathUse): PathUse => ({ ...use, passesOverServerKeys: true });

/** A second operand is a file to write. */
const readsOneFile =
  (options: RegExp): Rule =>
  (words) => {
    const rest = textsOf(words).join("\0").replace(options, "");
    const isOne = !rest.includes("\0") && !rest.startsWith("-") && !words.some(({ isPattern }) => isPattern);
    return isOne ? pathsIn(words, "file") : undefined;
  };

/** With it a program reads files that the line does not name. */
const listOfFiles = "--files0-from";

/** What stands beside an option is why it is refused. */
const rules = new Map<string, Rule>([
  ...each("echo true false basename dirname seq sleep tr which type uname id nproc free uptime printenv", noFiles),
  ...each("ls stat df realpath readlink", reads("names")),
  ...each("cat head tail nl tac rev cut paste column comm cmp fold expand od hexdump", reads("file")),
  ...each("md5sum sha1sum sha256sum shasum cksum", reads("file", { letters: "c", names: ["--check"] })),
  ...each("wc du", reads("file", { names: [listOfFiles] })),
  // With arguments, env runs them and hostname sets it.
  ...each("whoami env hostname", alone),
  ["pwd", only(/^(-[LP])?$/)],
  ["command", only(/^-v( [\w.+-]+)+$/)],
  // Any other operand is a time to set.
  ["date", (words) => (words.every(({ text }) => /^(\+.*|-u|-R|-I\w*)$/.test(text)) ? [] : undefined)],
  // Other options show the environment of other processes.
  ["ps", only(/^(aux|-ef)?$/)],
  // Shells take "-v" and "%n" for variables to set, and numbers for arithmetic that can set them.
  ["printf", readPrintf],
  ["test", only(/^(! )?-[defrswxL] \S+$/)],
  ["[", only(/^(! )?-[defrswxL] \S+ \]$/)],
  ...each(
    "grep egrep fgrep",
    searches(
      "grep",
      // Not of grep itself, but of a program that answers to its name on some machines: start others, write settings.
      { names: ["--filter", "--pager", "--view", "--save-config"] },
      { letters: "rRd", names: ["--recursive", "--dereference-recursive", "--directories"] },
      { letters: "RS", names: ["--dereference-recursive"] },
    ),
  ),
  [
    "rg",
    // All of them start programs.
    searches("rg", { letters: "z", names: ["--pre", "--pre-glob", "--hostname-bin", "--search-zip"] }, "always", {
      letters: "L",
      names: ["--follow"],
    }),
  ],
  ["diff", reads("linked tree", { letters: "l", names: ["--paginate"] })],
  // Writes a file; writes into a folder; starts a program.
  [
    "sort",
    reads("file", { letters: "oT", names: ["--output", "--temporary-directory", "--compress-program", listOfFiles] }),
  ],
  ["uniq", readsOneFile(/^(-[cdui]+(\0|$))*/)],
  ["xxd", readsOneFile(/^((-[pu]|-[lscg]\0?\d\w*)(\0|$))*/)],
  [
    "file",
    // Writes a compiled list; writes times; starts programs that unpack.
    reads("file", {
      letters: "CpzZ",
      names: ["--compile", "--preserve-date", "--uncompress", "--uncompress-noreport"],
    }),
  ],
  // Writes a file; writes one into every folder.
  ["tree", reads("file", { letters: "oR", names: ["--output"] })],
  ["fd", reads("names", { letters: "xXl", names: ["--exec", "--exec-batch", "--list-details"] })],
  ["find", readFind],
  ["sed", scripted(filesOfSed)],
  ...each("awk gawk", scripted(filesOfAwk)),
  ["jq", readJq],
  ["lsof", noFiles],
  ["fc-list", noFiles],
  ["pdfinfo", reads("file")],
  // To the terminal, and not into a file.
  ["pdftotext", (words) => (words.length > 1 && words.at(-1)!.text === "-" ? reads("file")(words) : undefined)],
  ["iconv", reads("file", { letters: "o", names: ["--output"] })],
  ["unzip", only(/^-[lZpv]1? \S/, reads("file"))],
  ...each("pip pip3", only(/^(--version|(list|freeze)( --\w[\w-]*)*|show( [\w.-]+)+)$/)),
  ["node", only(/^(--version|-v)$/)],
  ...each("python python3", only(/^(--version|-V)$/)),
  ["bun", only(/^(--version|pm ls)$/)],
  ["npm", (words) => (isReadOnlyNpmCommand(textsOf(words)) ? [] : undefined)],
]);

/** What it does beside that, nobody expects of it. */
export const usuallyReads = (program: string): boolean => rules.has(program);

/** For the words of any command but git and cd. A program that is not in the table may do anything. */
export function readShellCommand([program, ...rest]: readonly Argument[]): PathUse[] | undefined {
  if (!program || program.isPattern || program.isUnknown) return undefined;
  if (program.text !== "echo" && rest.some(({ isUnknown }) => isUnknown)) return undefined;
  return rules.get(program.text)?.(rest);
}

/** They do no more than read, whichever files they are given behind their own words. */
const takesFoundFiles = new Set([
  "cat",
  "head",
  "tail",
  "wc",
  "grep",
  "ls",
  "stat",
  "file",
  "du",
  "basename",
  "dirname",
]);

/** What `command` looks at when it is run on all that `find` finds with these words. */
export function readFoundFiles(find: readonly Argument[], command: readonly Argument[]): PathUse[] | undefined {
  const own = takesFoundFiles.has(command[0]?.text ?? "") ? readShellCommand(command) : undefined;
  // A link that is found is handed on as a path, and so it is followed.
  const found = startsOfFind(find, "linked tree");
  return own && [...own, ...(passesOverServerKeys("find", textsOf(find)) ? found.map(passingOver) : found)];
}

function startsOfFind(words: readonly Argument[], reach: Reach): PathUse[] {
  const end = words.findIndex(({ text }) => /^[-(!]/.test(text));
  const starts = end === -1 ? words : words.slice(0, end);
  // With options in front, any word may be where it starts.
  return starts.length > 0 ? pathsIn(starts, reach) : [here(reach), ...pathsIn(words, reach)];
}

function readFind(words: readonly Argument[]): PathUse[] | undefined {
  const texts = textsOf(words);
  const start = texts.indexOf("-exec");
  const end = start === -1 ? -1 : texts.findIndex((text, at) => at > start && (text === ";" || text === "+"));
  const own = start === -1 ? words : [...words.slice(0, start), ...words.slice(end + 1)];
  if (own.some(({ text }) => /^-(exec|ok|delete|fprint|fls|files0)/.test(text))) return undefined;
  if (start === -1) return startsOfFind(own, "names");

  // The found name stands last and alone, where it is nothing but a path.
  const command = words.slice(start + 1, end - 1);
  if (end === -1 || texts[end - 1] !== "{}") return undefined;
  return command.some(({ text, isPattern }) => isPattern || text.includes("{}"))
    ? undefined
    : readFoundFiles(own, command);
}

function readPrintf(words: readonly Argument[]): PathUse[] | undefined {
  const format = words[words[0]?.text === "--" ? 1 : 0];
  return format && !format.isPattern && /^(?!-[^-])([^%]|%%|%-?\d*s)*$/.test(format.text) ? [] : undefined;
}

function readJq(words: readonly Argument[]): PathUse[] | undefined {
  // A filter can load files, so it must stand in the line.
  const filter = words.find(({ text }) => !text.startsWith("-"));
  if (filter?.isPattern || words.some(({ text }) => /\b(import|include|modulemeta)\b/.test(text))) return undefined;
  return reads("file", { letters: "fL", names: ["--from-file", "--library-path", "--run-tests"] })(words);
}

const npmQueries = new Set(["list", "ls", "view", "info", "outdated"]);

/** npm takes each of its settings as an option, and among them are programs to start and the server to ask. */
const npmOptions = new Set(
  (
    "-a --all -g --global -l --long -p --parseable -s --silent -w --workspace --workspaces " +
    "--depth --dev --include --json --omit --production"
  ).split(" "),
);

/** A package, a version of it, or a field. Addresses, folders and repositories would be fetched and unpacked. */
const npmOperand = /^(@[\w.~-]+\/)?\w[\w.~-]*(@[\w.^~*+-]+)?$/;

function isReadOnlyNpmCommand([query = "", ...rest]: readonly string[]): boolean {
  if (query === "--version" || query === "-v") return rest.length === 0;
  // Without a package, it takes the name from the project, where it may be a repository to fetch.
  const named = rest[0] === "--json" ? rest[1] : rest[0];
  if (/^(view|info)$/.test(query) && (!named || /^(-.*|true|false|null)$/.test(named))) return false;
  return (
    npmQueries.has(query) &&
    rest.every((word) => (word.startsWith("-") ? npmOptions.has(optionName(word)) : npmOperand.test(word)))
  );
}
