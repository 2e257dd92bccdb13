/** What a search for files hands on to another program. */
import { passesOverServerKeys } from "../passed-over";
import type { Argument } from "../shell-expansion";
import type { SimpleCommand } from "../shell-script";
import type { FileChange, Found } from "./changes";
import { here, passingOver, pathsIn, textsOf, type Look, type PathUse, type Reach } from "./looks";
import type { Programs } from "./program";

/** What a command looks at when it is run on all that `find` finds with these words. */
function lookAtFound(find: readonly Argument[], [program, ...rest]: readonly Argument[], table: Programs) {
  const row = program?.isPattern ? undefined : table.get(program?.text ?? "");
  const own = row?.takesAnyFile ? row.reads!(rest, []) : undefined;
  // A link that is found is handed on as a path, and so it is followed.
  const found = startsOf(find, "linked tree");
  return own && [...own.paths, ...(passesOverServerKeys("find", textsOf(find)) ? found.map(passingOver) : found)];
}

function startsOf(words: readonly Argument[], reach: Reach): PathUse[] {
  const end = words.findIndex(({ text }) => /^[-(!]/.test(text));
  const starts = end === -1 ? words : words.slice(0, end);
  // With options in front, any word may be where it starts.
  return starts.length > 0 ? pathsIn(starts, reach) : [here(reach), ...pathsIn(words, reach)];
}

export function findsFiles(words: readonly Argument[], table: Programs): Look | undefined {
  const texts = textsOf(words);
  const start = texts.indexOf("-exec");
  const end = start === -1 ? -1 : texts.findIndex((text, at) => at > start && (text === ";" || text === "+"));
  const own = start === -1 ? words : [...words.slice(0, start), ...words.slice(end + 1)];
  if (own.some(({ text }) => /^-(exec|ok|delete|fprint|fls|files0)/.test(text))) return undefined;
  if (start === -1) return { paths: startsOf(own, "names") };

  // The found name stands last and alone, where it is nothing but a path.
  const command = words.slice(start + 1, end - 1);
  if (end === -1 || texts[end - 1] !== "{}") return undefined;
  if (command.some(({ text, isPattern }) => isPattern || text.includes("{}"))) return undefined;
  const paths = lookAtFound(own, command, table);
  return paths && { paths };
}

/** A search by name or type that deletes all that it finds. */
export function removesFound(words: readonly Argument[]): FileChange | undefined {
  const start = words.findIndex(({ text }) => text.startsWith("-"));
  if (start < 1 || words.slice(start).some(({ isPattern }) => isPattern)) return undefined;
  const found: Found = {};
  const rest = textsOf(words.slice(start)).filter((text) => text !== "-prune" && text !== "-print");
  for (let at = 0; at < rest.length; at += 2) {
    const [test, value = ""] = rest.slice(at);
    const isLast = at === rest.length - 1;
    if ((test === "-delete" && isLast) || /^-exec rm( -[rfv]+)* \{\} [;+]$/.test(rest.slice(at).join(" "))) {
      return { does: "removes", files: words.slice(0, start), found };
    }
    if (/^-i?name$/.test(test!) && !found.name && !/[?[\\]/.test(value)) {
      const name = value.split("*").map((part) => part.replace(/[^\p{L}\p{N}_]/gu, String.raw`\$&`));
      found.name = new RegExp(`^${name.join(".*")}$`, test === "-iname" ? "is" : "s");
    } else if (test === "-type" && /^[fd]$/.test(value)) found.type = value === "f" ? "file" : "folder";
    else if (test === "-maxdepth" && /^\d+$/.test(value)) found.deepest = Number(value);
    else return undefined;
  }
  return undefined;
}

/** For `xargs`: only behind a `find` whose output is the paths that it found, some or all of them. */
export function takesFoundFiles(
  words: readonly Argument[],
  [source, ...filters]: readonly SimpleCommand[],
  table: Programs,
): Look | undefined {
  const [program, ...find] = source?.words ?? [];
  if (program?.text !== "find" || find.some(({ text }) => /^-(printf|ls|exec)$/.test(text))) return undefined;
  const keepsLines = /^(sort|head( -n)?( -?\d+)?|grep -v [^-\s]\S*)$/;
  const isFilter = ({ words, inputs }: SimpleCommand) =>
    keepsLines.test(textsOf(words).join(" ")) && inputs.length === 0 && !words.some(({ isPattern }) => isPattern);
  if (!filters.every(isFilter)) return undefined;

  const start = words.findIndex(({ text }) => !/^(-0|-r|-n\d+)$/.test(text));
  const paths = lookAtFound(find, words.slice(Math.max(start, 0)), table);
  const splitsNames = textsOf(words.slice(0, start)).includes("-0") ? undefined : /[ \t\n"'\\]/;
  return paths && { paths: paths.map((use) => (use.reach === "linked tree" ? { ...use, splitsNames } : use)) };
}
