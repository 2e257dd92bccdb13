/** Finds out what a call would do. All looking at the disk happens here, so that the verdict can be a pure rule. */
import { resolve } from "node:path";
import { asText } from "@riziro/shared";
import type { AgentTool } from "@riziro/agent-core/contract";
import { isWithin, realPathOf } from "@riziro/session-store/files";
import {
  isDangerousCommand,
  isReadOnlyPowerShellCommand,
  readCommandLine,
  readWatchedCommand,
  rememberableCommand,
  runtimeToolEffect,
  tokenizeShellWords,
  type PathUse,
  type Reach,
  type ReadingStep,
} from "@riziro/shared/permissions";
import { quietWorkTrees } from "./git-repository";
import { pathOf, type ToolCall } from "./input-guards";
import {
  findProtectedPaths,
  isOrdinaryFile,
  isUsedByPrograms,
  type Exposure,
  type ProtectedPaths,
} from "./protected-paths";
import { hasQuietNpmSettings } from "./npm-settings";
import { matchesOf } from "./real-path";
import type { CallFacts, Grant } from "./verdict";

export interface CallPlace {
  cwd: string;
  planDirectory: string;
  configDir: string;
  homeDir: string;
  ownIds: readonly string[];
  environmentHoldsSecret(): Promise<boolean>;
}

const MAX_FOLDERS = 32;
const MAX_GUESSED_WORDS = 100;

/** `tool` is absent for those of the runtimes. */
export async function inspectCall(call: ToolCall, tool: AgentTool | undefined, place: CallPlace): Promise<CallFacts> {
  const { toolName, input } = call;
  const protectedPaths = () => findProtectedPaths(place.configDir, place.homeDir, place.ownIds);
  const effect = runtimeToolEffect(toolName);
  if (effect === "runs commands") {
    const command = asText(input.command);
    if (toolName === "Bash") return inspectCommand(command, place, await protectedPaths());
    return isReadOnlyPowerShellCommand(command) ? { effect: "reads" } : { effect: "acts", concern: dangerOf(command) };
  }
  if (effect === "writes files") return inspectWrite(call, place, await protectedPaths());
  if (typeof effect === "object") return inspectRead(call, effect.reads, place.cwd, await protectedPaths());
  if (toolName === "WebFetch" && /^\s*file:/i.test(String(input.url))) return { effect: "reads", concern: "unknown" };
  if (effect === "asks the web") return { effect: "reads", sends: true, grant: { toolName } };
  if (effect) return { effect };

  const own = tool?.effect ?? "acts";
  if (typeof own === "object") {
    const named = { toolName, input: { path: input[own.reads] } };
    return inspectRead(named, "file", place.cwd, await protectedPaths());
  }
  if (own === "schedules") return { effect: "acts" };
  if (own === "browses" || own === "interacts") return { effect: own, sends: true, grant: { toolName } };
  if (own !== "acts") return { effect: own };
  const { foreign, description } = tool ?? {};
  const described = foreign && { description: JSON.stringify([description, foreign.parameters]) };
  return { effect: "acts", grant: { toolName, ...described } };
}

const dangerOf = (command: string) => (isDangerousCommand(command) ? "dangerous" : undefined);
const concernOf = (exposure: Exposure) => (exposure === "none" ? undefined : exposure);

/** Tools tidy a path before they open it, or do not; and they may trim it. */
const placesForTool = (path: string, cwd: string, paths: ProtectedPaths) => [
  ...new Set(
    [path, path.trim()].flatMap((text) => paths.placesOf(text, cwd)).flatMap((place) => [place, resolve(place)]),
  ),
];

async function firstExposure(uses: readonly PathUse[], folders: Iterable<string>, paths: ProtectedPaths) {
  for (const folder of folders) {
    const exposures = await Promise.all(uses.map((use) => paths.exposureOf(use, folder)));
    const found = (["secret", "unknown"] as const).find((exposure) => exposures.includes(exposure));
    if (found) return found;
  }
  return "none";
}

async function inspectRead(
  { toolName, input }: ToolCall,
  reach: Reach,
  cwd: string,
  paths: ProtectedPaths,
): Promise<CallFacts> {
  const given = [input.file_path, input.path].filter((path) => typeof path === "string");
  const places = (given.length > 0 ? given : ["."]).flatMap((path) => placesForTool(path, cwd, paths));
  // A pattern can lead out of the folder that is searched.
  const patterns =
    toolName === "Glob" && typeof input.pattern === "string" ? [input.pattern.replace(/[^/]*[*?[{].*/s, "")] : [];
  const uses = [...places, ...places.flatMap((place) => patterns.flatMap((start) => paths.placesOf(start, place)))];
  const exposure = await firstExposure(
    // The runtimes' own searches leave them out.
    uses.map((path) => ({ path, isPattern: false, reach, passesOverServerKeys: toolName === "Grep" })),
    [cwd],
    paths,
  );
  return { effect: "reads", concern: concernOf(exposure) };
}

async function inspectWrite(
  { toolName, input }: ToolCall,
  place: CallPlace,
  paths: ProtectedPaths,
): Promise<CallFacts> {
  const path = pathOf(input) ?? "";
  const places = placesForTool(path, place.cwd, paths);
  const concern = await concernOfChange(
    places.map((path) => ({ path, isPattern: false, reach: "file" })),
    place.cwd,
    paths,
  );

  const sessionFolder = await realPathOf(resolve(place.planDirectory, "../.."));
  // The folder itself is not followed: as a link it could make a plan file of any document.
  const planDirectory = resolve(sessionFolder, ".context", "plan");
  const reals = await Promise.all(places.map(realPathOf));
  const isPlan = reals.every((real) => isWithin(planDirectory, real) && /\.(md|markdown)$/i.test(real));
  if (isPlan && ["Write", "Edit"].includes(toolName)) return { effect: "plans", planFile: reals[0]! };
  if (concern) return { effect: "acts", concern };
  const folders = [sessionFolder, await realPathOf(place.cwd)];
  const ordinary = await Promise.all(
    reals.map(async (real) =>
      (await Promise.all(folders.map((folder) => isOrdinaryFile(folder, real)))).includes(true),
    ),
  );
  if (ordinary.every(Boolean)) return { effect: "edits" };
  if (!reals.some(isUsedByPrograms)) return { effect: "acts", grant: { toolName } };
  return { effect: "acts", ...(new Set(reals).size === 1 && { grant: { toolName, file: reals[0]! } }) };
}

async function concernOfChange(
  uses: readonly PathUse[],
  cwd: string,
  paths: ProtectedPaths,
): Promise<CallFacts["concern"]> {
  const exposure = await firstExposure(uses, [cwd], paths);
  if (exposure !== "none") return exposure;
  for (const { path, isPattern } of uses) {
    for (const place of paths.placesOf(path, cwd)) {
      const matches = (isPattern && (await matchesOf(place, cwd))) || [];
      for (const match of [place, ...matches]) {
        if (await paths.isConfiguration(match)) return "configuration";
        if (await paths.startsPrograms(match)) return "startup";
      }
    }
  }
  return undefined;
}

/**
 * A turn has copies of its Skills among our files, made of plain files alone. To run a script of theirs is no change of
 * ours; to write there is.
 */
function withoutSkillScript(words: readonly string[]): readonly string[] {
  const place = /^(sh|bash|zsh|python[\d.]*|node|deno|bun|ruby|perl|pwsh)$/.test(words[0] ?? "") ? 1 : 0;
  const isSkills = /[\\/]runtime-skills[\\/][0-9a-f]{16}[\\/]skills[\\/]/.test(words[place] ?? "");
  return isSkills && !words[place]!.includes("..") ? words.toSpliced(place, 1) : words;
}

async function inspectCommand(command: string, place: CallPlace, paths: ProtectedPaths): Promise<CallFacts> {
  const steps = readCommandLine(command);
  const reading = steps && (await inspectReading(steps, place, paths));
  if (reading) return reading;

  const concern = await concernOfCommand(command, place.cwd, paths);
  if (concern || steps) return { effect: "acts", concern };
  const remembered = rememberableCommand(command);
  const grant = remembered ? { toolName: "Bash", command: remembered } : await grantOfWatched(command, place, paths);
  return { effect: "acts", ...(grant && { grant }) };
}

/** Agents look at the end of what a program says, and go to its folder first. It is the same program. */
async function grantOfWatched(line: string, place: CallPlace, paths: ProtectedPaths): Promise<Grant | undefined> {
  const watched = readWatchedCommand(line);
  const command = watched && rememberableCommand(watched.command);
  if (!command) return undefined;
  const reading = await inspectReading(watched.steps, place, paths);
  if (reading?.effect !== "reads" || reading.concern) return undefined;
  const cwd = await realPathOf(place.cwd);
  const folder = await realPathOf(paths.placesOf(watched.folder ?? ".", cwd)[0] ?? cwd);
  if (await concernOfCommand(watched.command, folder, paths)) return undefined;
  return { toolName: "Bash", command, ...(folder !== cwd && { folder }) };
}

async function concernOfCommand(command: string, cwd: string, paths: ProtectedPaths): Promise<CallFacts["concern"]> {
  // What the program does with a word is not known, so any of them may be a folder that it goes through. A line that
  // is not understood is asked about anyway: a guess at its words only serves the warning.
  const words = tokenizeShellWords(command.trim());
  const guessed = () => command.replaceAll("$HOME", "~").split(/[\s"'<>|;&()]+/, MAX_GUESSED_WORDS);
  const named = words ? withoutSkillScript(words) : guessed();
  const uses = [...new Set(named.flatMap((word) => [word, word.replace(/^[^=]*=|^-\w/, "")]))].map((path): PathUse => ({
    path,
    isPattern: !!words && /[*?[]/.test(path),
    reach: words ? "tree" : "file",
  }));
  return dangerOf(command) ?? (await concernOfChange(uses, cwd, paths));
}

async function inspectReading(steps: readonly ReadingStep[], place: CallPlace, paths: ProtectedPaths) {
  const reading = await inspectSteps(steps, place, paths);
  const showsSecret =
    reading?.effect === "reads" &&
    steps.some((step) => step.showsEnvironment) &&
    (await place.environmentHoldsSecret());
  return showsSecret ? { ...reading, concern: "secret" as const } : reading;
}

/** Undefined when what lies on the disk makes more of the line than reading. */
async function inspectSteps(
  steps: readonly ReadingStep[],
  { cwd, homeDir }: CallPlace,
  paths: ProtectedPaths,
): Promise<CallFacts | undefined> {
  // Any step may be skipped or fail, so the shell may be in any folder that it has been in.
  const folders = new Set([cwd]);
  const reachedBy = async (path: string) => {
    const places = [...folders].flatMap((folder) => paths.placesOf(path, folder));
    // A shell takes ".." off the name by which it came; the system takes it off the real folder.
    return new Set([...places.map((place) => resolve(place)), ...(await Promise.all(places.map(realPathOf)))]);
  };
  const exposures = new Set<Exposure>();
  const quietFolders = new Set<string>();

  for (const { paths: uses, enters, gitFolder, callsServer, runsNpm, patterns } of steps) {
    for (const folder of folders) {
      for (const pattern of patterns) {
        const beginnings = await matchesOf(pattern.split("/", 1)[0]!, folder);
        if (!beginnings || beginnings.some((name) => name.startsWith("-"))) return undefined;
      }
    }
    const places = gitFolder === undefined ? folders : await reachedBy(gitFolder);
    exposures.add(await firstExposure(uses, places, paths));
    if (gitFolder !== undefined) {
      for (const folder of places) {
        if (quietFolders.has(folder) && !callsServer) continue;
        quietFolders.add(folder);
        const workTrees = await quietWorkTrees(folder, callsServer);
        if (!workTrees) return { effect: "acts", concern: "repository" };
        exposures.add(
          await firstExposure(
            workTrees.map((path) => ({ path, isPattern: false, reach: "tree", passesOverServerKeys: true })),
            [folder],
            paths,
          ),
        );
      }
    }
    if (runsNpm) {
      const quiet = await Promise.all([...folders].map((folder) => hasQuietNpmSettings(folder, homeDir)));
      if (quiet.includes(false)) return { effect: "acts", concern: "npm" };
    }
    if (enters !== undefined) for (const folder of await reachedBy(enters)) folders.add(folder);
    if (folders.size > MAX_FOLDERS) return undefined;
  }
  const concern = (["secret", "unknown"] as const).find((exposure) => exposures.has(exposure));
  // What is asked for can be anything that the agent knows.
  return { effect: "reads", concern, sends: steps.some(({ callsServer, runsNpm }) => callsServer || runsNpm) };
}
