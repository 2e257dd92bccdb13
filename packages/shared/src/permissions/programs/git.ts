/** Git, command by command. */
import { having, optionName } from "../options";
import type { Argument } from "../shell-expansion";
import { here, passingOver, pathsIn, textsOf, type Look, type Reader } from "./looks";
import {
  always,
  anyOf,
  byName,
  lookOf,
  namingAddress,
  programs,
  saying,
  usual,
  type Programs,
  type Row,
} from "./program";

/**
 * With these a command of git writes, deletes, starts programs or asks on a terminal, whichever of them knows the
 * option.
 */
const refused = having(
  "--output --ext-diff --textconv --exec-path --upload-pack --open-files-in-pager --edit-description --set-upstream-to " +
    "--unset-upstream --delete --move --force --create-reflog --recurse-submodules --rebase --interactive " +
    // A program that checks signatures; a viewer for manuals.
    "--show-signature --help",
);
/** A full name of its own, though it begins "--textconv". */
const textOption = "--text";
/** Placeholders for which the same program checks signatures. */
const signaturePlaceholder = /%G|%\(signature/;

/** What it shows is in the repository, where everybody can read it. */
function inRepository(words: readonly Argument[]): Look | undefined {
  const texts = textsOf(words).filter((word) => word !== textOption);
  if (refused(texts) || texts.some((word) => signaturePlaceholder.test(word))) return undefined;
  return { paths: [here("tree"), ...pathsIn(words, "tree")].map(passingOver), gitFolder: "." };
}
const when =
  (isQuery: (words: readonly string[]) => boolean): Reader =>
  (words) =>
    isQuery(textsOf(words)) ? inRepository(words) : undefined;
const unlessHaving = (options: string) => when((words) => !having(options)(words));

const LISTING = "--list --contains --no-contains --merged --no-merged --points-at";
const LISTS = `${LISTING} --format --sort --column --no-column --omit-empty --color --no-color --ignore-case`;
const listing = new Set(["-l", ...LISTING.split(" ")]);

/** With a name and nothing that asks for a list, these commands create what is named. */
function lists(more: string): Reader {
  const allowed = new Set(`${LISTS} ${more}`.split(" "));
  return when((words) => {
    const options = words.filter((word) => word.startsWith("-")).flatMap(takeApart);
    const hasName = words.some((word) => !word.startsWith("-"));
    return (
      options.every((option) => allowed.has(optionName(option)) && !takesNextWord(option)) &&
      (!hasName || options.some((option) => listing.has(optionName(option))))
    );
  });
}

/** "-avv" is "-a -v -v", "-n5" is "-n" with a number. */
function takeApart(option: string): string[] {
  if (option.startsWith("--") || option === "-") return [option];
  return [...option.slice(1).replace(/(?<=n)\d+$/, "")].map((letter) => `-${letter}`);
}

/** In "--format --list x" git takes "--list" for the format, and creates x. */
const takesNextWord = (option: string) => option === "--format" || option === "--sort";

/** Remotes' names. An address in their place would be called. */
const remotes =
  (...options: string[]): Reader =>
  (words) =>
    when((texts) => texts.every((word) => options.includes(word) || /^\w[\w.-]*$/.test(word)))(words);

const forced = having("-f --force");
/** A branch or tag of ours can be written over by one of theirs. */
const namingTarget = anyOf(namingAddress, forced, saying(/(^| )\+|\S:\S/));

const commands: Record<string, Row> = {
  "status log diff show blame shortlog describe ls-files ls-tree rev-parse rev-list": { reads: inRepository },
  "merge-base name-rev show-ref for-each-ref diff-tree check-ignore count-objects": { reads: inRepository },
  // A viewer for the matches; filters.
  grep: { reads: unlessHaving("-O") },
  "cat-file": { reads: unlessHaving("--filters") },
  branch: {
    reads: lists("-a -r -v --all --remotes --verbose --show-current --abbrev --no-abbrev"),
    dangerous: having("-D -d --delete -f --force -M"),
    remembered: byName,
    unless: having("-m --move -c -C --copy"),
  },
  tag: { reads: lists("-l -n"), dangerous: having("-d --delete -f --force"), remembered: byName },
  remote: {
    reads: when((words) => words.length === 0 || /^(-v|--verbose)$/.test(words.join(" "))),
    commands: {
      show: {
        reads: (words) => {
          const look = remotes("-n")(words);
          return look && (textsOf(words).includes("-n") ? look : { ...look, callsServer: true, sends: true });
        },
      },
      "get-url": { reads: remotes("--all", "--push") },
      "remove rm": { dangerous: always },
      "add rename set-url update prune": { remembered: byName, unless: namingAddress },
    },
  },
  config: {
    commands: {
      // Whatever changes a setting is an option too.
      "--get --get-all --get-regexp --list -l": { reads: when((words) => !words.some((word) => word.startsWith("-"))) },
    },
  },
  reflog: {
    reads: when((words) => words.every((word) => /^-(\d+|n)$|^\d+$/.test(word))),
    commands: { show: { reads: inRepository }, "expire delete": { dangerous: always } },
  },
  stash: {
    bringsFiles: true,
    remembered: byName,
    // With these git also takes files away that it does not know.
    unless: having("-a --all -u --include-untracked"),
    commands: {
      "list show": { reads: inRepository },
      "drop clear": { dangerous: always },
      "push save pop apply branch": { bringsFiles: true, remembered: byName },
    },
  },
  worktree: {
    commands: {
      list: { reads: inRepository },
      remove: { dangerous: always },
      "add prune lock unlock": usual,
    },
  },

  "add init": usual,
  commit: { remembered: byName, unless: having("--amend") },
  mv: { bringsFiles: true, remembered: byName },
  "fetch ls-remote": { remembered: byName, unless: namingTarget },
  pull: { bringsFiles: true, remembered: byName, unless: namingTarget },
  "merge am cherry-pick revert": { bringsFiles: true, remembered: byName },
  apply: { bringsFiles: true, remembered: byName, unless: having("-R --reverse --unsafe-paths") },
  push: { dangerous: always },
  clean: {
    dangerous: anyOf(
      having("-e --exclude"),
      (words) => !words.some((word) => /^(-[dfqx]*n[dfqx]*|--dry-run)$/i.test(word)),
    ),
  },
  reset: {
    dangerous: having("--hard --merge --keep"),
    remembered: byName,
    // With these git takes commits back.
    unless: anyOf(having("--soft"), saying(/[~^@]|\b[0-9a-f]{7,}\b/)),
  },
  rebase: {
    dangerous: (words) => !words.some((word) => /^--(abort|continue|skip|show-current-patch)$/.test(word)),
    remembered: byName,
  },
  rm: { dangerous: (words) => forced(words) && !words.includes("--cached") },
  // Unless it makes a branch, or goes to one that everybody has, it may throw changes away.
  checkout: {
    bringsFiles: true,
    dangerous: (words) =>
      forced(words) ||
      (!words.some((word) => /^(-b|--orphan|--track|-t)$/.test(word)) &&
        !/^(-|main|master|dev(elop)?)$/.test(words.join(" "))),
    remembered: byName,
  },
  switch: {
    bringsFiles: true,
    dangerous: having("-f --force --discard-changes -C --force-create"),
    remembered: byName,
  },
  restore: {
    bringsFiles: true,
    dangerous: (words) => !words.some((word) => /^(--staged|-S)$/.test(word)) || having("-W --worktree")(words),
    remembered: byName,
  },
  gc: { dangerous: having("--prune"), remembered: byName },
  "filter-branch filter-repo update-ref": { dangerous: always },
};

/** In front of its command, these two only say where it runs and how it shows what it finds. */
function reads(words: readonly Argument[]): Look | undefined {
  if (textsOf(words).join(" ") === "--version") return { paths: [] };
  const rest = [...words];
  const skipPager = () => rest[0]?.text === "--no-pager" && rest.shift();
  skipPager();
  const folder = rest[0]?.text === "-C" ? rest.splice(0, 2)[1] : undefined;
  skipPager();
  // The shell fills patterns in where it stands itself, not where git goes.
  if (folder && [folder, ...rest].some(({ isPattern }) => isPattern)) return undefined;
  const look = rest.length < words.length ? lookOf(git.get("git")!, rest) : undefined;
  return look && { ...look, ...(folder && { gitFolder: folder.text }) };
}

export const git: Programs = programs({
  git: {
    reads,
    commands,
    // With these git starts programs.
    unless: having("--upload-pack --receive-pack --template --open-files-in-pager --ext-diff --textconv"),
  },
});
