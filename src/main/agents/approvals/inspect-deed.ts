/** What one command of a line would do, and what must have been allowed for it. */
import { existsSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { isWithin, realPathOf } from "@riziro/storage/files";
import {
  changesOnly,
  exactScopeOf,
  rowFor,
  scopeOf,
  textsOf,
  type ActingCommand,
  type Argument,
  type FileChange,
} from "@riziro/shared/permissions";
import type { AgentGrant } from "@riziro/shared/sessions";
import { concernOfNamed } from "./concerns";
import { changesOf, isFolder, type FileChanges } from "./file-changes";
import type { CallPlace } from "./inspect-call";
import { areKept, filesOfPerson, holdsPassingFiles, isPassing, isScratch, madeHere } from "./kept-files";
import { folderGrant, grantsOfWriting, isUsedByPrograms } from "./ordinary-files";
import type { ProtectedPaths } from "./protected-paths";
import type { CallFacts } from "./verdict";

export interface Deed extends Pick<CallFacts, "concern" | "grants"> {
  command: ActingCommand;
  /** Files that it is known to change. */
  touched?: readonly string[];
  moves?: FileChanges["moves"];
  /** What it takes away is the agent's own or can be made anew, and a rewind brings it back. */
  isHarmless?: boolean;
  /** The person's files that it takes away. */
  removed?: readonly string[];
}

/** Where the command runs. */
interface Ground {
  folder: string;
  placesOf(path: string): string[];
}

/** `earlier` is what the same line has done before. */
export async function inspectDeed(
  command: ActingCommand,
  place: CallPlace,
  paths: ProtectedPaths,
  earlier: readonly Deed[] = [],
): Promise<Deed> {
  const cwd = await realPathOf(place.cwd);
  const folder = command.folder === undefined ? cwd : await realPathOf(paths.placesOf(command.folder, cwd)[0]!);
  // The line goes on where it was when it cannot go there.
  if (command.folder !== undefined && !(await isFolder(folder))) return { command };
  const ground: Ground = { folder, placesOf: (path) => paths.placesOf(path, folder) };
  const { outputs } = command;
  // With a setting, its name can mean another program.
  const change = command.settings.length === 0 ? changesOnly(command.words) : undefined;
  const changes = change && (await changesOf(change, folder, ground.placesOf));
  const named = namedBy(command, ground, place);
  const folders = [await realPathOf(resolve(place.planDirectory, "../..")), cwd];
  const moved = change ? await movedThere(change, ground, earlier) : [];
  const gone = change?.does === "removes" ? [...changes!.lost, ...moved] : [];
  const removed = await filesOfPerson(gone, folder, place);

  // Nothing is read where something is only put.
  const goal = change?.target?.text;
  const read = [...named.read, ...outputs].filter(({ text }) => text !== goal);
  const goals = goal === undefined ? [] : [goal, ...changes!.touched];
  const concern =
    (await concernOfNamed(read.map(asPath), folder, paths)) ??
    (await concernOfNamed(
      goals.map((text) => asPath({ text, isPattern: false })),
      folder,
      paths,
      "names",
    ));
  if (concern) return { command, concern, removed };
  if (outputs.some(({ isPattern, isUnknown }) => isPattern || isUnknown)) return { command, removed };

  const written = await Promise.all(textsOf(outputs).flatMap(ground.placesOf).map(realPathOf));
  const touched = [...written, ...(changes?.touched ?? [])];
  // What has come here in the same line goes on from where it was.
  const goesOn = change?.target ? moved.map((from) => ({ from, to: changes!.touched.at(-1)! })) : [];
  const deed = { command, touched, moves: [...(changes?.moves ?? []), ...goesOn], removed };
  if (changes && !changes.isPlain) return deed;
  const takesAway = change?.does === "removes" || change?.does === "moves";
  const ofWriting = await grantsOfWriting(touched, folders, place.searchPath, async (files) => {
    if (!takesAway) return areKept(files, place);
    // A rewind takes away what is new, and has to put this back where it was.
    const arePassing = await Promise.all(files.map((file) => isPassing(file, place)));
    return place.canBringBack(files.filter((_, at) => !arePassing[at]));
  });
  if (takesAway) {
    const areOurs = changes!.caches.every((cache) => folders.some((own) => isWithin(own, cache)));
    const arePassing = await Promise.all((ofWriting ?? []).map(({ folder = "" }) => holdsPassingFiles(folder)));
    const isHarmless = ofWriting !== undefined && !arePassing.includes(false) && removed.length === 0 && areOurs;
    return { ...deed, isHarmless, ...(isHarmless && { grants: ofWriting }) };
  }
  if (!ofWriting || command.onlyLooks || changes) return { ...deed, grants: ofWriting };
  const ofRunning = await grantsOfRunning({ ...command, words: named.remembered }, ground, place);
  const here = ofRunning?.map((grant) => (grant.command && folder !== cwd ? { ...grant, folder } : grant));
  return { ...deed, grants: here && [...ofWriting, ...here] };
}

const asPath = ({ text, isPattern }: Pick<Argument, "text" | "isPattern">) => ({ path: text, isPattern });

/** The files that the line has moved to what it now names, by the places where they still lie. They stay whose they were. */
async function movedThere({ files }: FileChange, { placesOf }: Ground, earlier: readonly Deed[]): Promise<string[]> {
  const moves = earlier.flatMap((deed) => deed.moves ?? []);
  if (moves.length === 0) return [];
  // Nothing matches a pattern yet, so it counts from where it begins.
  const named = files.map(({ text, isPattern }) => (isPattern ? dirname(text.replace(/[*?[].*/s, "x")) : text));
  const places = await Promise.all(named.flatMap(placesOf).map(realPathOf));
  const isThere = (to: string) => places.some((place) => isWithin(place, to) || isWithin(to, place));
  return moves.filter(({ to }) => isThere(to)).map(({ from }) => from);
}

/** A turn has copies of its Skills among our files, and an agent can install what their scripts need beside the originals. */
const inSkill = /^(?:agent-workspaces\/[^/]+\/(?:runtime-skills\/[0-9a-f]{16}\/)?skills|global-skills)\/([^/]+)\/./;

/** Undefined for a file of that name anywhere else, which an agent may have written. */
function skillOf(path: string, { configDir }: CallPlace): string | undefined {
  return inSkill.exec(relative(configDir, resolve(path)).replaceAll(sep, "/"))?.[1];
}

/** The words that may lead to files, and all as they are remembered: a script is the same one however it is spelled. */
function namedBy({ words }: ActingCommand, { folder, placesOf }: Ground, place: CallPlace) {
  const texts = textsOf(words);
  const skills = texts.map((text) => skillOf(placesOf(text)[0]!, place));
  const script = rowFor(words).runsScripts ? 1 : 0;
  const inFolder = (text: string) => (isAbsolute(text) && isWithin(folder, text) ? relative(folder, text) : text);
  return {
    // To run a script of a Skill is no change of ours; to write there is.
    read: skills[script] ? words.toSpliced(script, 1) : words,
    remembered: words.map((word, at) => {
      const { text } = word;
      // The scripts of a Skill are allowed together.
      return {
        ...word,
        text: skills[at] ? `skills/${skills[at]}` : script > 0 && at === script ? inFolder(text) : text,
      };
    }),
  };
}

/** Into which files it is told to write, as most programs are told. */
const outputsIn = (words: readonly string[]) =>
  words.flatMap((word, at) => {
    if (/^(-o|-write|--out[\w-]*)$/.test(words[at - 1] ?? "")) return [word];
    return /^(?:-o|--out[\w-]*=)(.+)$/s.exec(word)?.[1] ?? [];
  });

/** To run the program again. It would be free to write on the whole disk, so it is held to the folder. */
async function grantsOfRunning(
  command: ActingCommand,
  { folder, placesOf }: Ground,
  place: CallPlace,
): Promise<AgentGrant[] | undefined> {
  const scope = scopeOf(command);
  if (!scope) return undefined;
  const program = { toolName: "Bash", ...scope };
  const rest = textsOf(command.words.slice(1));
  const { runsScripts, worksOnFiles, writesLast } = rowFor(command.words);
  if (scope.isExact || (runsScripts && !rest[0]?.startsWith("-"))) return [program];
  const operands = rest.map((text) => text.replace(/^-[\w-]*=?/, ""));
  const reached = await Promise.all(operands.flatMap(placesOf).map(realPathOf));
  const scratch = await realPathOf(tmpdir());
  const home = await realPathOf(place.homeDir);
  const exact = [{ toolName: "Bash", ...exactScopeOf(command) }];
  const made = await madeHere(place);
  const last = reached.at(-1);
  if (writesLast && last && existsSync(last) && !made.has(last)) return exact;
  for (const file of await Promise.all(outputsIn(rest).flatMap(placesOf).map(realPathOf))) {
    if (statSync(file, { throwIfNoEntry: false })?.isFile() && !made.has(file)) return exact;
  }
  if (!worksOnFiles) {
    const isKnown = (real: string) =>
      isWithin(folder, real) || real === "/dev/null" || (isWithin(scratch, real) && !isWithin(home, real));
    return reached.every(isKnown) ? [program] : exact;
  }
  const areScratch = await Promise.all(reached.map(isScratch));
  const isUsed = (real: string) => isUsedByPrograms(`/${relative(folder, join(real, "pre-"))}`);
  if (reached.some((real, at) => !areScratch[at] && (!isWithin(folder, real) || isUsed(real)))) return exact;
  return areScratch.includes(true) ? [folderGrant(scratch), program] : [program];
}
