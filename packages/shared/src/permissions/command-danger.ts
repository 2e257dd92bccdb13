/** What a person should see before it runs, however often it was allowed: it cannot be taken back. */
import { programName, readCall, rowOf, unwrapped } from "./programs";
import { asWritten } from "./remembered-command";
import { readShellScript } from "./shell-script";

/** Of one command, as a shell hands it over. */
function isDangerousCall(given: readonly string[]): boolean {
  const { rows, command } = readCall(unwrapped(given).words);
  return rows.some(
    ({ row, words }) =>
      row.dangerous?.(words, command) ||
      row
        .starts?.(words)
        .some((started) =>
          typeof started === "string" ? dangerousPart(started) !== undefined : isDangerousCall(started),
        ),
  );
}

/** The command of the line that cannot be taken back, as it is to be shown. `isHarmless` knows better of some. */
export function dangerousPart(
  line: string,
  isHarmless: (words: readonly string[]) => boolean = () => false,
): string | undefined {
  const script = readShellScript(line);
  if (!script) return guess(line);
  for (const pipeline of script.pipelines) {
    // A variable in front may hold nothing, and then the next word is the program.
    const calls = pipeline.map(({ words }) => {
      const start = words.findIndex(({ isUnknown }) => !isUnknown);
      return words.slice(Math.max(start, 0)).map(({ text }) => text);
    });
    const texts = calls.map((words) => words.map((word) => asWritten(word, plain)).join(" "));
    const found = calls.findIndex((words) => isDangerousCall(words) && !isHarmless(words));
    if (found !== -1) return texts[found];
    // What somebody else's machine answers would run.
    const source = calls.findIndex(([program = ""]) => /^(curl|wget)$/.test(programName(program)));
    const runs = calls.some((words, at) => at > source && runsWhatItGets(words));
    if (source !== -1 && runs) return texts.join(" | ");
  }
  return undefined;
}

const publishes = (words: readonly string[]) =>
  readCall(unwrapped(words).words).command.some((word) => /^(push|publish|deploy)$/.test(word));

/** The command of the line that puts something where others have it: a push, a release. */
export function publishingPart(line: string): string | undefined {
  const part = dangerousPart(line, (words) => !publishes(words));
  return part !== undefined && publishes(part.split(" ")) ? part : undefined;
}

/** With a script or a module of its own, it only reads that. */
const runsWhatItGets = ([program = "", ...rest]: readonly string[]) =>
  rowOf(program).runsScripts === true &&
  (rest.every((word) => word.startsWith("-")) || rest.some((word) => /^(-\w*s|-|\/dev\/stdin)$/.test(word)));

/** In quotes a pattern would be a name. */
const plain = /^[\w\p{L}\p{N}@%+=:,./~*?[\]{}$-]+$/u;

/** Of a line that is not understood: each place where a program may stand. */
function guess(line: string): string | undefined {
  return line
    .split(/[\n;|&(){}`]+|\b(?:then|do|else)\b/)
    .map((part) => part.trim())
    .find((part) => {
      const words = part.split(/[\s"']+/).filter(Boolean);
      const start = words.findIndex((word) => !/^\w+=|^\$\w+$|^(!|if|elif|while|until|time)$/.test(word));
      return start !== -1 && isDangerousCall(words.slice(start));
    });
}
