/**
 * What a command's line and the scripts that it runs speak of. It says what to save first, and decides whose a change is
 * only where somebody else may have been at work too.
 */
import { homedir } from "node:os";
import { posix, resolve } from "node:path";
import { withDriveLetter } from "@riziro/shared/paths";
import { readPlainFile, statsOf } from "../files";

export interface CommandWords {
  line: string;
  /** All that may be a path. Of a pattern, the folder that it is for. */
  places: string[];
  /** Those that are there before the command runs. */
  paths: string[];
  /** The names in the code that it runs, and of what it prints into. */
  written: string[];
  /** It speaks of moving, copying or removing files, or has a program write them that was there before. */
  worksUncounted: boolean;
  /** It goes through files one by one, and writes them: each may come long after the others. */
  repeats?: boolean;
  /** It may change what git records. */
  speaksOfGit: boolean;
  /** A tool of a server or plugin: many only look something up, and nobody counts what they write. */
  mayOnlyRead?: boolean;
}

const MOVING = /copy|rename|unlink|move|delete|\b(cp|mv|rmdir|rmtree|rm|ren|del|rd)\b/i;
const SERVED = /\b(docker|podman|gradlew?|bazel|buck2?|mvnd|dotnet|msbuild|flutter|sbt|bloop|systemctl)\b/i;
const GIT = /git|\bgh pr\b|\b(npm|pnpm|yarn) version\b/i;
const MOST_WORDS = 200;
const MOST_NAMES = 1000;
const SCRIPT = /\.(py|m?js|cjs|ts|sh|bash|ps1|rb|pl|php|r|lua|bat|cmd)$/i;
const LONGEST_SCRIPT = 256 * 1024;

const LOOP = /\b(for|while|until)\b[^]*\bdo\b|\bxargs\b|\s-exec(dir)?\s|\bforeach\b/i;
const WRITING = /\s-i\b|\s-o\b|>|\btee\b|--(write|fix|in-place|output)\b|\b(cp|mv)\b/;

const WORD = /(?:"(?:\\[^]|[^"\\])*"|'[^']*'|\\[^]|[^\s;&|<>()`"'\\])+/g;
const HERE_DOCUMENT = /<<-?\s*(['"]?)(\w+)\1.*\n([^]*?)\n\t*\2(?=\n|$)/g;
const CODE = /\s-(?:c|e|-eval|Command)\s+("(?:\\[^]|[^"\\])*"|'[^']*')/gi;
const OUTPUT = />>?\s*("[^"]*"|'[^']*'|[^\s;&|<>()]+)/g;
/** "report.docx"; "*.docx" and "{name}.docx" are ".docx". */
const NAME = /[^\s"'`/\\,;:()[\]{}<>|=*?]*\.\w{1,8}(?!\w)/g;

export async function readCommandWords(line: string, cwd: string): Promise<CommandWords> {
  const bare = line.replace(HERE_DOCUMENT, "\n");
  const words = (bare.match(WORD) ?? []).slice(0, MOST_WORDS).map(unquoted);
  let folder = cwd;
  const places = words.flatMap((word, index) => {
    const path = namedPath(folder, word.replace(/(^|\/)[^/]*[*?{$][^]*$/, ""));
    if (words[index - 1] === "cd") folder = path ?? folder;
    return path ?? [];
  });
  const isThere = await Promise.all(places.map(statsOf));
  const paths = [...new Set(places.filter((_, index) => isThere[index]))];

  const scripts = await Promise.all(paths.filter((path) => SCRIPT.test(path)).map(readScript));
  const inline = [...line.matchAll(HERE_DOCUMENT), ...line.matchAll(CODE)].map((match) => match.at(-1)!);
  const names = [...inline, ...scripts].flatMap((code) => code.match(NAME) ?? []);
  const speaksOf = (what: RegExp) => [line, ...scripts].some((text) => what.test(text));
  const outputs = [...bare.matchAll(OUTPUT)].map(([, word]) => posix.basename(unquoted(word!)));
  return {
    line,
    places: [...new Set(places)],
    paths,
    written: [...new Set([...outputs, ...names])].slice(0, MOST_NAMES),
    worksUncounted: speaksOf(MOVING) || speaksOf(SERVED),
    ...(speaksOf(LOOP) && speaksOf(WRITING) && { repeats: true }),
    speaksOfGit: speaksOf(GIT),
  };
}

/** The folder itself is no place that a command names. */
function namedPath(folder: string, word: string): string | undefined {
  if (!word || word.startsWith("-")) return undefined;
  const path = resolve(folder, withDriveLetter(word.replace(/^~(?=\/|$)/, homedir()), process.platform));
  return path === folder ? undefined : path;
}

const unquoted = (word: string) =>
  word.replace(/"((?:\\[^]|[^"\\])*)"|'([^']*)'|\\(\W)/g, (_, ...parts: string[]) => parts[0] ?? parts[1] ?? parts[2]!);

const readScript = (path: string) => readPlainFile(path, LONGEST_SCRIPT, { followsLinks: true }).then(String, () => "");

/** Who edits one of these holds it in a program of its own, and no command has it among its words by the way. */
const DOCUMENT = /\.(docx?|dotx|xlsx?|xlsm|pptx?|pdf|od[tsp]|rtf|wps|et|dps|png|jpe?g|webp|gif|mp[34]|wav)$/i;

export const isDocument = (path: string) => DOCUMENT.test(path);
export const isProse = (path: string) => isDocument(path) || /\.(md|txt)$/i.test(path);

/** What programs for packages write without being told its name, often long after their start. */
const PACKAGES =
  /^(package(-lock)?\.json|(yarn|pnpm-lock|bun|uv|poetry|cargo|composer|gemfile|podfile)\.?(lock|lockb|yaml|toml|json)|pyproject\.toml|go\.(mod|sum)|requirements.*\.txt)$/i;
const PACKAGING = /\b(npm|pnpm|yarn|bun|npx|uv|poetry|cargo|composer|bundle|pod|go|pip-compile)\b/;

/** Whether the command is likely to write this file, and not only to read it. */
export function writes({ line, written }: CommandWords, path: string): boolean {
  const name = posix.basename(path);
  if (PACKAGES.test(name) && PACKAGING.test(line)) return true;
  const ending = isDocument(name) && posix.extname(name);
  // A name with spaces has come apart.
  if (written.some((each) => each === name || each === ending || (each.length > 4 && name.endsWith(` ${each}`))))
    return true;
  // Who converts a document often names only the old file: the new one gets its name, with another ending.
  return ending !== false && line.includes(name.slice(0, -ending.length) + ".");
}
