/**
 * The servers of a project lie with their keys in its hidden folder, and most searches through the project never come
 * there. Those that could are asked about.
 */
import { having } from "./options";

const FOLDER = ".riziro";
/** With copies of them: backups, what a write has left, and damaged ones. */
const FILES = ["mcp.json", "mcp.local.json"].flatMap((file) =>
  ["", ".bak", ".tmp", ".damaged-2026"].map((ending) => file + ending),
);

/** For ripgrep's `--glob`: so the runtimes' own searches leave them out. */
export const WITHOUT_SERVER_KEYS = `!**/${FOLDER}/mcp*.json*`;

const matches = (pattern: string, name: string) =>
  new RegExp(
    `^${pattern
      .replace(/[.+^${}()|\\]/g, "\\$&")
      .replace(/\[[^\]]*\]?|\?/g, ".")
      .replace(/\*/g, ".*")}$`,
    "i",
  ).test(name);

/** Whether a search below a project leaves its servers' keys out. The words are those behind the program's name. */
export function passesOverServerKeys(program: string, words: readonly string[]): boolean {
  if (program === "rg") return !having("-u -. --hidden --unrestricted")(words);
  if (program === "find") return isFindElsewhere(words);
  const valuesOf = (name: string) =>
    words.flatMap((word, at) =>
      word === name ? (words[at + 1] ?? []) : word.startsWith(`${name}=`) ? word.slice(name.length + 1) : [],
    );
  const wanted = valuesOf("--include");
  return (
    (wanted.length > 0 && !wanted.some((pattern) => FILES.some((file) => matches(pattern, file)))) ||
    valuesOf("--exclude-dir").some((pattern) => matches(pattern, FOLDER)) ||
    FILES.every((file) => valuesOf("--exclude").some((pattern) => matches(pattern, file)))
  );
}

/** Whether a search has a place behind its pattern, and so does not go through the working folder. */
export function namesPlace(words: readonly string[]): boolean {
  const isOption = (word = "") => word.startsWith("-");
  const takesNext = (word = "") => /^-[a-z]*[ABCDdefmgtTj]$/i.test(word) || /^--[a-z-]+$/.test(word);
  const operands = words.filter((word, at) => !isOption(word) && !takesNext(words[at - 1]));
  const hasPattern = words.some((word) => /^(-[a-z]*[ef]$|--(regexp|file)\b)/i.test(word));
  return operands.length > (hasPattern ? 0 : 1);
}

/** Each alternative of such a search asks for other names, or the search stays out of hidden folders. */
function isFindElsewhere(words: readonly string[]): boolean {
  const isNot = (at: number) => /^(!|-not)$/.test(words[at - 1] ?? "");
  const hidden = words.some(
    (word, at) => /^-i?path$/.test(word) && isNot(at) && matches(words[at + 1] ?? "", `./${FOLDER}/${FILES[0]}`),
  );
  const names = words.flatMap((word, at) => (/^-i?name$/.test(word) && !isNot(at) ? (words[at + 1] ?? []) : []));
  const alternatives = 1 + words.filter((word) => /^(-o|-or|,)$/.test(word)).length;
  return (
    hidden || (names.length >= alternatives && !names.some((pattern) => FILES.some((file) => matches(pattern, file))))
  );
}
