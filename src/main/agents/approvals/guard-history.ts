/**
 * A project keeps the person's conversations, its memory and its Skills in a hidden folder that no rewind has. Git ignores
 * it, so who clears away all that is ignored takes that too, this very conversation among it.
 */
import { existsSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { isWithin, readPlainFile } from "@riziro/storage/files";
import { matchesOf } from "./real-path";

const FOLDER = ".riziro";
const LONGEST_LIST = 64 * 1024;
const isOurs = (word: string) => word.includes(FOLDER);

/** The refusal, when there is one. It reads the line roughly: it stops mistakes, in every mode. */
export async function guardProjectHistory(line: string, cwd: string): Promise<string | undefined> {
  const history = join(cwd, FOLDER);
  if (!existsSync(join(history, "sessions"))) return undefined;
  let folder = cwd;
  for (const part of line.split(/[\n;|&()]/)) {
    const words = (part.match(/"[^"]*"|'[^']*'|\S+/g) ?? []).map((word) => word.replace(/^(["'])(.*)\1$/s, "$2"));
    const start = words.findIndex((word) => /^(cd|git|rm)(\.exe)?$/.test(basename(word)));
    const [program = "", ...rest] = words.slice(Math.max(start, 0));
    if (program === "cd" && rest[0]) folder = resolve(folder, rest[0]);
    const isAbove = basename(program).startsWith("git") && isWithin(folder, history);
    const better = isAbove ? betterGit(part.trim(), rest, await isIgnoredIn(cwd)) : undefined;
    if (better) return `${REFUSAL} Leave that folder out: ${better}`;
    if (basename(program) === "rm" && (await removes(rest, folder, history)))
      return `${REFUSAL} Name what else shall go.`;
  }
  return undefined;
}

const REFUSAL =
  "This command would take away .riziro, where this project keeps the person's conversations, memory and Skills.";

/** The folder, one of its parts, or one conversation; what an agent has put into its own session's folder may go. */
async function removes(words: readonly string[], folder: string, history: string): Promise<boolean> {
  for (const word of words) {
    if (word.startsWith("-")) continue;
    for (const match of [word, ...((/[*?[]/.test(word) && (await matchesOf(word, folder))) || [])]) {
      const path = resolve(folder, match);
      const isPart = dirname(path) === history || dirname(path) === join(history, "sessions");
      if (isWithin(path, history) || (isPart && existsSync(path))) return true;
    }
  }
  return false;
}

/** Whether the project leaves the whole folder out of Git. Its usual lines name only parts of it. */
async function isIgnoredIn(cwd: string): Promise<boolean> {
  const text = await readPlainFile(join(cwd, ".gitignore"), LONGEST_LIST).then(String, () => "");
  const lines = text.split(/\s*\n/);
  return lines.some((line) => /^\/?\.riziro\/?$/.test(line)) && !lines.some((line) => /^!.*\.riziro/.test(line));
}

/** How a `git clean` or `git stash` that takes the folder can be written so that it does not. */
function betterGit(command: string, words: readonly string[], isIgnored: boolean): string | undefined {
  const start = words.findIndex((word) => word === "clean" || word === "stash");
  const [verb, ...rest] = words.slice(Math.max(start, 0));
  const options = new Set<string>();
  const values: string[] = [];
  const paths: string[] = [];
  // What an option has as its value says nothing about the command: "-e.env" asks for no dry run.
  for (let at = 0; at < rest.length; at++) {
    const word = rest[at]!;
    const [, letters, value] = /^-([a-z]*?)(?:[em](.*))?$/i.exec(word) ?? [];
    if (letters === undefined && !word.startsWith("--")) paths.push(word);
    else if (letters === undefined) options.add(word.split("=", 1)[0]!);
    for (const letter of letters ?? "") options.add(letter);
    if (value !== undefined || /^--(exclude|message)$/.test(word)) values.push(value || (rest[++at] ?? ""));
    if (word.includes("=")) values.push(word);
  }
  const has = (letter: string, name: string) => options.has(letter) || options.has(name);
  const named = paths.filter((word) => word !== "push" && word !== "save");
  if ((named.length > 0 && !named.includes(".")) || [...values, ...paths].some(isOurs)) return undefined;
  const spares = isIgnored && !options.has("x") && !options.has("X");
  if (verb === "clean" && !spares && has("f", "--force") && !has("n", "--dry-run")) return `${command} -e ${FOLDER}`;
  return verb === "stash" && has("a", "--all") ? `git stash push --all -- ':!${FOLDER}'` : undefined;
}
