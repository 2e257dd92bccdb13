import { hasOption, optionName } from "./options";

const readOnlySubcommands = new Set(
  (
    "status log diff show branch remote tag blame grep shortlog describe ls-files ls-tree cat-file rev-parse rev-list " +
    "merge-base name-rev show-ref for-each-ref diff-tree check-ignore count-objects"
  ).split(" "),
);

/** These read only with one of the given words behind them. */
const readOnlyForms = new Map([
  ["stash", ["list", "show"]],
  ["worktree", ["list"]],
  ["reflog", ["show"]],
  ["config", ["--get", "--get-all", "--get-regexp", "--list", "-l"]],
]);

/** They write, delete, start programs or ask on a terminal, whichever subcommand knows them. */
const refusedOptions = {
  names: [
    "--output",
    "--ext-diff",
    "--textconv",
    "--exec-path",
    "--upload-pack",
    "--open-files-in-pager",
    "--edit-description",
    "--set-upstream-to",
    "--unset-upstream",
    "--delete",
    "--move",
    "--force",
    "--create-reflog",
    "--recurse-submodules",
    "--rebase",
    "--interactive",
    // A program that checks signatures; a viewer for manuals.
    "--show-signature",
    "--help",
  ],
};

/** A full name of its own, though it begins "--textconv". */
const textOption = "--text";

/** Placeholders for which the same program checks signatures. */
const signaturePlaceholder = /%G|%\(signature/;

const listingOptions = new Set([
  "-l",
  "--list",
  "--contains",
  "--no-contains",
  "--merged",
  "--no-merged",
  "--points-at",
]);

const sharedListOptions = [
  "--list",
  "--contains",
  "--no-contains",
  "--merged",
  "--no-merged",
  "--points-at",
  "--format",
  "--sort",
  "--column",
  "--no-column",
  "--omit-empty",
  "--color",
  "--no-color",
  "--ignore-case",
];

const branchOptions = new Set([
  ...sharedListOptions,
  "-a",
  "-r",
  "-v",
  "--all",
  "--remotes",
  "--verbose",
  "--show-current",
  "--abbrev",
  "--no-abbrev",
]);

const tagOptions = new Set([...sharedListOptions, "-l", "-n"]);

/** `words` are what follows "git". The subcommand comes first: options before it change what git runs, and where. */
export function isReadOnlyGitCommand(words: readonly string[]): boolean {
  const [subcommand = "", ...rest] = words;
  if (subcommand === "--version") return rest.length === 0;
  if (subcommand === "reflog" && rest.every((word) => /^-(\d+|n)$|^\d+$/.test(word))) return true;
  if (!readOnlySubcommands.has(subcommand) && !readOnlyForms.get(subcommand)?.includes(rest[0] ?? "")) return false;
  // Options of one subcommand each: a viewer for the matches; filters; whatever changes a setting.
  if (subcommand === "grep" && hasOption(rest, { letters: "O", names: [] })) return false;
  if (subcommand === "cat-file" && hasOption(rest, { names: ["--filters"] })) return false;
  if (subcommand === "config" && rest.slice(1).some((word) => word.startsWith("-"))) return false;
  if (rest.some((word) => signaturePlaceholder.test(word))) return false;
  if (
    hasOption(
      rest.filter((word) => word !== textOption),
      refusedOptions,
    )
  )
    return false;
  if (subcommand === "branch") return isListing(rest, branchOptions);
  if (subcommand === "tag") return isListing(rest, tagOptions);
  if (subcommand === "remote") return isRemoteQuery(rest);
  return true;
}

/** With a name and nothing that asks for a list, these subcommands create what is named. */
function isListing(words: readonly string[], allowed: ReadonlySet<string>): boolean {
  const options = words.filter((word) => word.startsWith("-")).flatMap(takeApart);
  const hasName = words.some((word) => !word.startsWith("-"));
  return (
    options.every((option) => allowed.has(optionName(option)) && !takesNextWord(option)) &&
    (!hasName || options.some((option) => listingOptions.has(optionName(option))))
  );
}

/** "-avv" is "-a -v -v", "-n5" is "-n" with a number. */
function takeApart(option: string): string[] {
  if (option.startsWith("--") || option === "-") return [option];
  return [...option.slice(1).replace(/(?<=n)\d+$/, "")].map((letter) => `-${letter}`);
}

/** In "--format --list x" git takes "--list" for the format, and creates x. */
function takesNextWord(option: string): boolean {
  return option === "--format" || option === "--sort";
}

/** A remote's name. An address in its place would be called. */
const remoteName = /^\w[\w.-]*$/;

function isRemoteQuery([query, ...rest]: readonly string[]): boolean {
  const isEach = (...options: string[]) => rest.every((word) => options.includes(word) || remoteName.test(word));
  switch (query) {
    case undefined:
      return true;
    case "-v":
    case "--verbose":
      return rest.length === 0;
    case "show":
      return isEach("-n");
    case "get-url":
      return isEach("--all", "--push");
    default:
      return false;
  }
}
