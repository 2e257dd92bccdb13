/** What one command of a line would do, and what must have been allowed for it. */
import { tmpdir } from "node:os";
import { dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { isWithin, realPathOf } from "@riziro/storage/files";
import { changesOnly, exactScopeOf, rowFor, scopeOf, textsOf, type ActingCommand } from "@riziro/shared/permissions";
import type { AgentGrant } from "@riziro/shared/sessions";
import { concernOfNamed } from "./concerns";
import { changesOf, isFolder } from "./file-changes";
import type { CallPlace } from "./inspect-call";
import { folderGrant, grantsOfWriting, isUsedByPrograms } from "./ordinary-files";
import type { ProtectedPaths } from "./protected-paths";
import type { CallFacts } from "./verdict";

export interface Deed extends Pick<CallFacts, "concern" | "grants"> {
  command: ActingCommand;
  /** Files that it is known to change. */
  touched?: readonly string[];
  /** It takes away files that a rewind brings back, and does nothing else. */
  onlyRemoves?: boolean;
}

/** Where the command runs. */
interface Ground {
  folder: string;
  placesOf(path: string): string[];
}

export async function inspectDeed(command: ActingCommand, place: CallPlace, paths: ProtectedPaths): Promise<Deed> {
  const cwd = await realPathOf(place.cwd);
  const folder = command.folder === undefined ? cwd : await realPathOf(paths.placesOf(command.folder, cwd)[0]!);
  // The line goes on where it was when it cannot go there.
  if (command.folder !== undefined && !(await isFolder(folder))) return { command };
  const ground: Ground = { folder, placesOf: (path) => paths.placesOf(path, folder) };
  const { outputs } = command;
  // With a setting, its name can mean another program.
  const fileCommand = command.settings.length === 0 ? changesOnly(command.words) : undefined;
  const changes = fileCommand && (await changesOf(fileCommand, folder, ground.placesOf));
  const isKnown = typeof changes === "object";
  const named = namedBy(command, ground, place);

  // Nothing is read where something is only put.
  const goal = fileCommand?.target?.text;
  const goals = goal === undefined ? [] : [goal, ...(isKnown ? changes.touched : [])];
  const concern =
    (await concernOfNamed([...named.read.filter((text) => text !== goal), ...textsOf(outputs)], folder, paths)) ??
    (await concernOfNamed(goals, folder, paths, "names"));
  if (concern) return { command, concern };
  if (changes === "links" || outputs.some(({ isPattern, isUnknown }) => isPattern || isUnknown)) return { command };

  const written = await Promise.all(textsOf(outputs).flatMap(ground.placesOf).map(realPathOf));
  const touched = isKnown ? [...written, ...changes.touched] : written;
  const sessionFolder = await realPathOf(resolve(place.planDirectory, "../.."));
  const ofWriting = await grantsOfWriting(touched, [sessionFolder, cwd]);
  const isOrdinary = ofWriting?.length === 0;
  const isHeld = isKnown && isOrdinary && (await place.canBringBack(changes.lost));
  if (fileCommand?.does === "removes") {
    return { command, touched, onlyRemoves: isHeld, ...(isHeld && { grants: [] }) };
  }
  // A rewind takes away what is new, and could not put this back where it was.
  if (fileCommand?.does === "moves" && isOrdinary && !isHeld) return { command, touched };
  if (!ofWriting || command.onlyLooks || isKnown) return { command, touched, grants: ofWriting };
  const ofRunning = await grantsOfRunning(
    { ...command, words: named.remembered },
    ground,
    await realPathOf(place.homeDir),
  );
  const here = ofRunning?.map((grant) => (grant.command && folder !== cwd ? { ...grant, folder } : grant));
  return { command, touched, grants: here && [...ofWriting, ...here] };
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
    read: skills[script] ? texts.toSpliced(script, 1) : texts,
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

/** To run the program again. It would be free to write on the whole disk, so it is held to the folder. */
async function grantsOfRunning(
  command: ActingCommand,
  { folder, placesOf }: Ground,
  home: string,
): Promise<AgentGrant[] | undefined> {
  const scope = scopeOf(command);
  if (!scope) return undefined;
  const program = { toolName: "Bash", ...scope };
  const rest = textsOf(command.words.slice(1));
  const { runsScripts, worksOnFiles } = rowFor(command.words);
  if (scope.isExact || (runsScripts && !rest[0]?.startsWith("-"))) return [program];
  const operands = rest.map((text) => text.replace(/^-[\w-]*=?/, ""));
  const reached = await Promise.all(operands.flatMap(placesOf).map(realPathOf));
  const scratch = await realPathOf(tmpdir());
  const exact = [{ toolName: "Bash", ...exactScopeOf(command) }];
  if (!worksOnFiles) {
    const isKnown = (real: string) =>
      isWithin(folder, real) || real === "/dev/null" || (isWithin(scratch, real) && !isWithin(home, real));
    return reached.every(isKnown) ? [program] : exact;
  }
  const isScratch = (real: string) => real === scratch || dirname(real) === scratch;
  const isUsed = (real: string) => isUsedByPrograms(`/${relative(folder, join(real, "pre-"))}`);
  const isAddress = rest.some((text) => /^\w+:\/\//.test(text));
  if (isAddress || reached.some((real) => !isScratch(real) && (!isWithin(folder, real) || isUsed(real)))) return exact;
  return reached.some(isScratch) ? [folderGrant(scratch), program] : [program];
}
