import { hasOption, optionName, type RefusedOptions } from "./options";

type Rule = (words: readonly string[]) => boolean;

const always: Rule = () => true;
const alone: Rule = (words) => words.length === 0;
const only =
  (...expected: string[][]): Rule =>
  (words) =>
    expected.some((line) => line.length === words.length && line.every((word, index) => word === words[index]));
const without =
  (options: RefusedOptions): Rule =>
  (words) =>
    !hasOption(words, options);

/** What stands beside an option is why it is refused. */
const rules = new Map<string, Rule>([
  ["ls", always],
  ["head", always],
  ["tail", always],
  ["wc", always],
  ["stat", always],
  ["du", always],
  ["df", always],
  ["which", always],
  ["uname", always],
  ["whoami", alone],
  ["pwd", alone],
  ["env", alone], // with arguments it runs them
  [
    "grep",
    // Not of grep itself, but of a program that answers to its name on some machines: start others, write settings.
    without({ names: ["--filter", "--pager", "--view", "--save-config"] }),
  ],
  [
    "rg",
    // All of them start programs.
    without({ letters: "z", names: ["--pre", "--pre-glob", "--hostname-bin", "--search-zip"] }),
  ],
  [
    "file",
    // Writes a compiled list; writes times; starts programs that unpack.
    without({
      letters: "CpzZ",
      names: ["--compile", "--preserve-date", "--uncompress", "--uncompress-noreport"],
    }),
  ],
  [
    "tree",
    // Writes a file; writes one into every folder.
    without({ letters: "oR", names: ["--output"] }),
  ],
  ["node", only(["--version"])],
  ["bun", only(["--version"], ["pm", "ls"])],
  ["npm", isReadOnlyNpmCommand],
]);

/** For the words of any command but git. A program that is not in the table may do anything. */
export function isReadOnlyShellCommand(words: readonly string[]): boolean {
  const [program = "", ...rest] = words;
  return rules.get(program)?.(rest) ?? false;
}

/** Whatever stands behind the program's name, it only reads. */
export function readsWithAnyOption(program: string): boolean {
  return rules.get(program) === always;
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
  return (
    npmQueries.has(query) &&
    rest.every((word) => (word.startsWith("-") ? npmOptions.has(optionName(word)) : npmOperand.test(word)))
  );
}
