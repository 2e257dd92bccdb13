import { readsOnly } from "./programs";
import { pathsIn, textsOf, type Look } from "./programs/looks";
import type { Argument } from "./shell-expansion";
import { readShellScript, type SimpleCommand } from "./shell-script";

export interface ReadingStep extends Look {
  program: string;
  /** No file that they match may be called like an option. */
  patterns: string[];
  /** The command may print the value of any variable. */
  showsEnvironment?: true;
}

/**
 * What a line looks at, when that is all it does. A mistake here runs what nobody allowed, so there is an answer only
 * for what is understood to its last character. What depends on the disk is left to the caller: see `ReadingStep`.
 */
export function readCommandLine(line: string): ReadingStep[] | undefined {
  const script = readShellScript(line);
  if (!script || script.hasBackground) return undefined;
  const steps = script.pipelines.flatMap((pipeline) =>
    pipeline.map((command, index) => readStep(command, pipeline.slice(0, index))),
  );
  if (!steps.every((step) => step !== undefined)) return undefined;
  // Last, so that they are looked for in every folder that the line has entered.
  const looped = pathsIn(script.loopPatterns, "names").map((use) => ({ ...use, splitsNames: /[ \t\n"'\\*?[]/ }));
  return looped.length > 0 ? [...steps, { program: "", paths: looped, patterns: [] }] : steps;
}

/** A command of a line that does more than look. */
export interface ActingCommand {
  words: readonly Argument[];
  /** The files into which its output goes. */
  outputs: readonly Argument[];
  settings: readonly string[];
  /** The command gets the output of another one, a file or a text, which could be a program. */
  isFed: boolean;
  /** Without its outputs it would only look. */
  onlyLooks: boolean;
  /** Where the line goes before it acts, or git by itself. */
  folder?: string;
}

interface MixedLine {
  steps: ReadingStep[];
  acting: ActingCommand[];
  /** Some of it may run long after somebody has looked at the disk. */
  isDelayed: boolean;
}

/**
 * A line that looks and acts, command by command. Undefined when it is not understood, or its folder cannot be told. It
 * begins in `start`, which agents like to enter once more.
 */
export function readMixedLine(line: string, start?: string): MixedLine | undefined {
  const script = readShellScript(line);
  if (!script || script.loopPatterns.length > 0) return undefined;
  const mixed: MixedLine = { steps: [], acting: [], isDelayed: script.hasBackground };
  for (const pipeline of script.pipelines) {
    for (const [index, command] of pipeline.entries()) {
      mixed.isDelayed ||= waits.test(textsOf(command.words).join(" "));
      const { words, outputs, settings, inputs, hasDocument } = command;
      const earlier = pipeline.slice(0, index);
      const step = readStep({ ...command, outputs: [], hasDocument: false }, earlier);
      if (step) mixed.steps.push(step);
      if (step && outputs.length === 0 && !hasDocument) continue;
      const isFed = index > 0 || inputs.length > 0 || hasDocument;
      mixed.acting.push({ words, outputs, settings, isFed, onlyLooks: step !== undefined });
    }
  }
  const entered = mixed.steps.flatMap(({ enters }) => enters ?? []);
  if (entered.every((folder) => folder === start)) return { ...mixed, acting: mixed.acting.map(whereGitGoes) };
  const [folder, another] = entered;
  // Anywhere else it may be skipped, or hold for a part of the line only; and quotes make another folder of "~".
  const isAlone = another === undefined && !script.hasBackground;
  const isSure = isAlone && /^\s*(cd\s+[^\s'"\\]+\s+&&|\(cd\s+[^\s'"\\()]+\s+&&[^()]*\)\s*$)/.test(line);
  return isSure ? { ...mixed, acting: mixed.acting.map((command) => ({ ...command, folder })) } : undefined;
}

const waits = /^(sleep|tail .*(-[a-z]*f|--follow))/i;

/** Git runs what the repository there names. */
function whereGitGoes(command: ActingCommand): ActingCommand {
  const [program, option, folder, ...rest] = command.words;
  const goes = program?.text === "git" && option?.text === "-C" && folder && !folder.isPattern && !folder.isUnknown;
  return goes ? { ...command, words: [program, ...rest], folder: folder.text } : command;
}

/** These variables tell a program how to write, and nothing else. */
const language = /^(LC_ALL|LANG)=[\w.-]+$/;

function readStep(command: SimpleCommand, earlier: readonly SimpleCommand[]): ReadingStep | undefined {
  const { words, inputs, outputs, hasDocument, settings } = command;
  if (outputs.length > 0 || hasDocument || !settings.every((setting) => language.test(setting))) return undefined;
  // Shells open connections for some names below /dev.
  if (inputs.some(({ text, isUnknown }) => isUnknown || /^\/dev\/(?!null$)/.test(text))) return undefined;
  const step = readsOnly(words, earlier);
  if (!step || (inputs.length > 0 && step.gitFolder !== undefined)) return undefined;
  const paths = [...step.paths, ...pathsIn(inputs, "file")];
  if ([step.gitFolder ?? "", ...paths.map(({ path }) => path)].some(namesNetworkFolder)) return undefined;
  const patterns = textsOf(words.filter(({ text, isPattern }) => isPattern && !text.startsWith("-")));
  return {
    ...step,
    program: words[0]!.text,
    paths,
    patterns,
    ...(showsEnvironment(words) && { showsEnvironment: true }),
  };
}

function showsEnvironment([program, ...rest]: readonly Argument[]): boolean {
  if (/^(jq|g?awk)$/.test(program!.text)) return rest.some(({ text }) => /env/i.test(text));
  return /^(print)?env$/.test(program!.text) || rest.some(({ isUnknown }) => isUnknown);
}

/** "\\server\share": only to look there, Windows logs in, and so hands the server what proves the user's password. */
function namesNetworkFolder(text: string): boolean {
  return /^[\\/]{2}[^\\/\s]+[\\/.]/.test(text);
}
