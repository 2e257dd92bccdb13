/** What a command line would do that does more than read. */
import { existsSync, lstatSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { isWithin, realPathOf } from "@riziro/session-store/files";
import {
  dangerousPart,
  exactScopeOf,
  interpreter,
  readCommandLine,
  readFileCommand,
  readMixedLine,
  scopeOf,
  textsOf,
  type ActingCommand,
  type ReadingStep,
} from "@riziro/shared/permissions";
import type { AgentGrant } from "@riziro/shared/sessions";
import { concernOfNamed } from "./concerns";
import { changesOf } from "./file-changes";
import type { CallPlace } from "./inspect-call";
import { inspectReading } from "./inspect-reading";
import { folderGrant, grantsOfWriting, isUsedByPrograms } from "./ordinary-files";
import type { ProtectedPaths } from "./protected-paths";
import type { CallFacts } from "./verdict";

const MAX_GUESSED_WORDS = 100;

/** One command of a line. */
interface Deed extends Pick<CallFacts, "concern" | "grants"> {
  command: ActingCommand;
  /** Files that it is known to change. */
  touched?: readonly string[];
  /** It takes away files that a rewind brings back, and does nothing else. */
  onlyRemoves?: boolean;
}

export async function inspectCommand(command: string, place: CallPlace, paths: ProtectedPaths): Promise<CallFacts> {
  const steps = readCommandLine(command);
  const reading = steps && (await inspectReading(steps, place, paths));
  if (reading) return reading;

  const line = steps ? undefined : readMixedLine(command);
  const looks = line && (await inspectReading(line.steps, place, paths));
  const deeds: Deed[] = [];
  for (const one of looks ? line!.acting : []) deeds.push(await inspectDeed(one, place, paths));
  const bringsFiles = deeds.some(({ command, grants }) => grants?.length !== 0 && mayBringFiles(command));
  // What comes in front of it may be in nobody's keeping yet.
  const danger = dangerOf(command, bringsFiles ? [] : deeds.filter(({ onlyRemoves }) => onlyRemoves));
  if (danger) return danger;

  if (!line || !looks) {
    const concern = await concernOfWords(command, place.cwd, paths);
    return { effect: "acts", concern, ...(!concern && !steps && { grants: [exactGrant(command)] }) };
  }
  const concern = looks.concern ?? deeds.find((deed) => deed.concern)?.concern;
  if (concern) return { effect: "acts", concern };
  const isUnsure = bringsFiles && (readsWhatComes(line.steps, place.cwd, paths) || deeds.some(writesWhereItComes));
  if (isUnsure || deeds.some(({ grants }) => !grants)) return { effect: "acts", grants: [exactGrant(command)] };
  const grants = deeds.flatMap((deed) => deed.grants!);
  const distinct = grants.filter((grant, at) => at === grants.findIndex((other) => isDeepStrictEqual(other, grant)));
  return distinct.length === 0 ? { effect: "edits" } : { effect: "acts", grants: distinct };
}

/** But for what a rewind brings back. */
export function dangerOf(line: string, harmless: readonly Deed[] = []): CallFacts | undefined {
  const texts = harmless.map(({ command }) => textsOf(command.words));
  const culprit = dangerousPart(line, (words) => texts.some((known) => isDeepStrictEqual(known, words)));
  return culprit === undefined ? undefined : { effect: "acts", concern: "dangerous", culprit };
}

const mayBringFiles = ({ words }: ActingCommand) =>
  /^(mv|cp|ln|tar|unzip|7z|rsync|git (pull|merge|checkout|switch|stash|apply|am|cherry-pick|restore|mv)\b.*)$/.test(
    words[0]!.text === "git" ? `git ${words[1]?.text}` : words[0]!.text,
  );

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

/** A turn has copies of its Skills among our files, and an agent can install what their scripts need beside the originals. */
const inSkill = /^(?:agent-workspaces\/[^/]+\/(?:runtime-skills\/[0-9a-f]{16}\/)?skills|global-skills)\/([^/]+)\/./;

/** Undefined for a file of that name anywhere else, which an agent may have written. */
function skillOf(path: string, { configDir }: CallPlace): string | undefined {
  return inSkill.exec(relative(configDir, resolve(path)).replaceAll(sep, "/"))?.[1];
}

async function inspectDeed(command: ActingCommand, place: CallPlace, paths: ProtectedPaths): Promise<Deed> {
  const { words, outputs, onlyLooks } = command;
  const cwd = await realPathOf(place.cwd);
  const folder = command.folder === undefined ? cwd : await realPathOf(paths.placesOf(command.folder, cwd)[0]!);
  const texts = textsOf(words);
  const skills = texts.map((text) => skillOf(paths.placesOf(text, folder)[0]!, place));
  // To run a script of theirs is no change of ours; to write there is.
  const script = interpreter.test(texts[0]!) ? 1 : 0;
  const named = skills[script] ? texts.toSpliced(script, 1) : texts;
  const placesOf = (path: string) => paths.placesOf(path, folder);
  const fileCommand = readFileCommand(command);
  const changes = fileCommand && (await changesOf(fileCommand, folder, placesOf));
  const isKnown = typeof changes === "object";
  const goal = fileCommand?.target?.text;
  const concern =
    (await concernOfNamed([...named.filter((text) => text !== goal), ...textsOf(outputs)], folder, paths)) ??
    // Nothing is read where something is only put.
    (goal === undefined
      ? undefined
      : await concernOfNamed([goal, ...(isKnown ? changes.touched : [])], folder, paths, "names"));
  if (concern) return { command, concern };
  if (changes === "links" || outputs.some(({ isPattern, isUnknown }) => isPattern || isUnknown)) return { command };

  const touched = [
    ...(await Promise.all(textsOf(outputs).flatMap(placesOf).map(realPathOf))),
    ...(isKnown ? changes.touched : []),
  ];
  const ofWriting = await grantsOfWriting(touched, [await realPathOf(resolve(place.planDirectory, "../..")), cwd]);
  if (fileCommand?.does === "removes") {
    const isFree = isKnown && ofWriting?.length === 0 && (await place.canBringBack(changes.lost));
    return isFree ? { command, touched, onlyRemoves: true, grants: [] } : { command };
  }
  if (!ofWriting || onlyLooks || isKnown) return { command, touched, grants: ofWriting };
  const inFolder = (text: string) => (isAbsolute(text) && isWithin(folder, text) ? relative(folder, text) : text);
  const renamed = texts.map((text, at) =>
    // The scripts of a Skill are allowed together, and one's own however it is spelled.
    skills[at] ? `skills/${skills[at]}` : script === 1 && at === 1 ? inFolder(text) : text,
  );
  const ofRunning = await grantsOfRunning(
    { ...command, words: words.map((word, at) => ({ ...word, text: renamed[at]! })) },
    folder,
    placesOf,
  );
  const here = ofRunning?.map((grant) => (grant.command && folder !== cwd ? { ...grant, folder } : grant));
  return { command, touched, grants: here && [...ofWriting, ...here] };
}

const movesFiles =
  /^(cp|mv|ln|install|rsync|tar|unzip|zip|gzip|gunzip|7z|tee|touch|mkdir|chmod|ffmpeg|convert|magick|pandoc|soffice|libreoffice)$/;

/** What only moves files about would be free to do so on the whole disk, so it is remembered for the folder alone. */
async function grantsOfRunning(
  command: ActingCommand,
  folder: string,
  placesOf: (path: string) => string[],
): Promise<AgentGrant[] | undefined> {
  const scope = scopeOf(command);
  if (!scope) return undefined;
  const program = { toolName: "Bash", ...scope };
  const [name, ...rest] = textsOf(command.words);
  if (scope.isExact || !movesFiles.test(name!)) return [program];
  const operands = rest.map((text) => text.replace(/^-[\w-]*=?/, ""));
  const reached = await Promise.all(operands.flatMap(placesOf).map(realPathOf));
  const scratch = await realPathOf(tmpdir());
  const isScratch = (real: string) => real === scratch || dirname(real) === scratch;
  const isUsed = (real: string) => isUsedByPrograms(`/${relative(folder, join(real, "pre-"))}`);
  if (reached.some((real) => !isScratch(real) && (!isWithin(folder, real) || isUsed(real)))) {
    return [{ toolName: "Bash", ...exactScopeOf(command) }];
  }
  return reached.some(isScratch) ? [folderGrant(scratch), program] : [program];
}

/** Of a line that is not understood, and is asked about anyway: a guess at its words only serves the warning. */
async function concernOfWords(line: string, cwd: string, paths: ProtectedPaths): Promise<CallFacts["concern"]> {
  const guessed = line.replaceAll("$HOME", "~").split(/[\s"'<>|;&()]+/, MAX_GUESSED_WORDS);
  return concernOfNamed(guessed, cwd, paths, "file");
}
