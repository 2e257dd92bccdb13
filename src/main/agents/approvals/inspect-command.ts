/** What a command line would do that does more than read: each of its commands may, or the line as it stands. */
import { existsSync, lstatSync } from "node:fs";
import { dirname } from "node:path";
import { isDeepStrictEqual } from "node:util";
import {
  changesOnly,
  dangerousPart,
  readCommandLine,
  readMixedLine,
  rowFor,
  textsOf,
  type ActingCommand,
  type PathUse,
  type ReadingStep,
} from "@riziro/shared/permissions";
import { isWithin, realPathOf } from "@riziro/storage/files";
import type { AgentGrant } from "@riziro/shared/sessions";
import { concernOfNamed, nameKeysOfProject } from "./concerns";
import type { CallPlace } from "./inspect-call";
import { areObeyed } from "./doubtful-files";
import { inspectDeed, type Deed } from "./inspect-deed";
import { inspectReading } from "./inspect-reading";
import type { ProtectedPaths } from "./protected-paths";
import type { CallFacts } from "./verdict";

const MAX_GUESSED_WORDS = 100;
const betweenWords = /[\s"'<>|;&()]+/;

export async function inspectCommand(command: string, place: CallPlace, paths: ProtectedPaths): Promise<CallFacts> {
  const steps = readCommandLine(command);
  const reading = steps && (await inspectReading(steps, place, paths));
  if (reading) return reading;

  const line = steps ? undefined : readMixedLine(command, place.cwd);
  const looks = line && (await inspectReading(line.steps, place, paths));
  const deeds: Deed[] = [];
  for (const one of looks ? line!.acting : []) deeds.push(await inspectDeed(one, place, paths, deeds));
  const bringsFiles = deeds.some(({ command, grants }) => grants?.length !== 0 && mayBringFiles(command));
  // What comes in front of it, or until then, may be in nobody's keeping yet.
  const danger = dangerOf(command, bringsFiles || line?.isDelayed ? [] : deeds);
  if (danger) {
    const cwd = await realPathOf(place.cwd);
    const removed = deeds.flatMap((deed) => deed.removed ?? []);
    return { ...danger, removed: removed.map((file) => (isWithin(cwd, file) ? file.slice(cwd.length + 1) : file)) };
  }

  if (!line || !looks) {
    const concern = await concernOfWords(command, place.cwd, paths);
    return { effect: "acts", concern, ...(!concern && !steps && { grants: [exactGrant(command)] }) };
  }
  const concern = looks.concern ?? deeds.find((deed) => deed.concern)?.concern;
  const { sends, culprit } = looks;
  if (concern) return { effect: "acts", concern, ...(culprit && { culprit }) };
  const words = deeds.flatMap(({ command }) =>
    command.words.map(({ text, isPattern }) => ({ path: text, isPattern, folder: command.folder })),
  );
  const folders = new Set([
    place.cwd,
    ...words.flatMap(({ folder }) => (folder ? paths.placesOf(folder, place.cwd) : [])),
  ]);
  const readsKeys =
    looks.readsKeys ||
    (await nameKeysOfProject(words, folders, paths)) ||
    (await nameKeysOfProject(deeds.flatMap(workedOnBy), folders, paths, "parts"));
  const obeyed = line.steps.flatMap(({ obeys }) => obeys ?? []);
  const touched = deeds.flatMap((deed) => deed.touched ?? []);
  const isUnsure =
    (bringsFiles && (readsWhatComes(line.steps, place.cwd, paths) || deeds.some(writesWhereItComes))) ||
    areObeyed(touched, obeyed);
  const isWhole = isUnsure || deeds.some((deed) => !deed.grants);
  const needed = isWhole ? [exactGrant(command)] : deeds.flatMap((deed) => deed.grants!);
  const grants = needed.filter((grant, at) => at === needed.findIndex((other) => isDeepStrictEqual(other, grant)));
  return { sends, readsKeys, ...(grants.length === 0 ? { effect: "edits" } : { effect: "acts", grants }) };
}

/** But for deeds that are known to be harmless. */
export function dangerOf(line: string, deeds: readonly Deed[] = []): CallFacts | undefined {
  const culprit = dangerousPart(line, (words) => {
    const same = deeds.filter(({ command }) => isDeepStrictEqual(textsOf(command.words), words));
    return same.length > 0 && same.every(({ isHarmless }) => isHarmless);
  });
  return culprit === undefined ? undefined : { effect: "acts", concern: "dangerous", culprit };
}

/** What a program is given, which may show it in any form, also within a line of code. Its script is not among that. */
function workedOnBy({ command: { words, onlyLooks } }: Deed): Pick<PathUse, "path" | "isPattern">[] {
  if (onlyLooks || changesOnly(words)) return [];
  const given = words.slice(rowFor(words).runsScripts && !words[1]?.text.startsWith("-") ? 2 : 1);
  return given.flatMap(({ text, isPattern }) => [
    { path: text, isPattern },
    ...text.split(betweenWords, MAX_GUESSED_WORDS).map((path) => ({ path, isPattern: false })),
  ]);
}

const mayBringFiles = ({ words }: ActingCommand) => rowFor(words).bringsFiles === true;

/** Among what is unpacked or fetched can be a link, and nobody knows yet where it will lead. */
const readsWhatComes = (steps: readonly ReadingStep[], cwd: string, paths: ProtectedPaths) =>
  steps
    .filter(({ gitFolder }) => gitFolder === undefined)
    .flatMap((step) => step.paths)
    .some(
      ({ path, reach }) =>
        reach !== "names" &&
        !/^(-.*|\d+)$/.test(path) &&
        !paths.placesOf(path, cwd).some((place) => lstatSync(place, { throwIfNoEntry: false })),
    );
const writesWhereItComes = ({ touched = [] }: Deed) => touched.some((path) => !existsSync(dirname(path)));

/** A line that is allowed as it stands, and no other. */
const exactGrant = (line: string): AgentGrant => ({ toolName: "Bash", command: line.trim(), isExact: true });

/** Of a line that is not understood, and is asked about anyway: a guess at its words only serves the warning. */
async function concernOfWords(line: string, cwd: string, paths: ProtectedPaths): Promise<CallFacts["concern"]> {
  const guessed = line.replaceAll("$HOME", "~").split(betweenWords, MAX_GUESSED_WORDS);
  const named = guessed.map((path) => ({ path, isPattern: false }));
  return concernOfNamed(named, cwd, paths, "file");
}
