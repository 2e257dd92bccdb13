/** Finds out what a call would do. All looking at the disk happens here, so that the verdict can be a pure rule. */
import { lstatSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative, resolve, sep } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { asText } from "@riziro/shared";
import type { AgentTool } from "@riziro/agent-core/contract";
import { isWithin, realPathOf } from "@riziro/session-store/files";
import {
  dangerousPart,
  editedFiles,
  isReadOnlyPowerShellCommand,
  readCommandLine,
  readMixedLine,
  interpreter,
  runtimeToolEffect,
  scopeOf,
  valuesIn,
  type ActingCommand,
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
import type { AgentGrant } from "@riziro/shared/sessions";
import type { CallFacts } from "./verdict";

export interface CallPlace {
  cwd: string;
  planDirectory: string;
  configDir: string;
  homeDir: string;
  ownIds: readonly string[];
  environmentHoldsSecret(): Promise<boolean>;
}

/** Whichever tool or command does it. */
const WRITES = "Write";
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
    if (isReadOnlyPowerShellCommand(command)) return { effect: "reads" };
    return dangerOf(command) ?? { effect: "acts" };
  }
  if (effect === "writes files") return inspectWrite(call, place, await protectedPaths());
  if (typeof effect === "object") return inspectRead(call, effect.reads, place.cwd, await protectedPaths());
  if (toolName === "WebFetch" && /^\s*file:/i.test(String(input.url))) return { effect: "reads", concern: "unknown" };
  if (effect === "asks the web") return { effect: "reads", sends: true, grants: [{ toolName }] };
  if (effect) return { effect };

  const own = tool?.effect ?? "acts";
  if (typeof own === "object") {
    const named = { toolName, input: { path: input[own.reads] } };
    return inspectRead(named, "file", place.cwd, await protectedPaths());
  }
  if (own === "schedules") return { effect: "acts" };
  if (own === "browses" || own === "interacts") return { effect: own, sends: true, grants: [{ toolName }] };
  if (own !== "acts") return { effect: own };
  const { foreign, description } = tool ?? {};
  const described = foreign && { description: JSON.stringify([description, foreign.parameters]) };
  return { effect: "acts", grants: [{ toolName, ...described }] };
}

const keysOfProject =
  /(^|\/)(\.env(?!\.(example|sample|template|dist)$)[^/]*|[^/]+\.(pem|key|p12|pfx)|id_(rsa|ed25519)|credentials\.json)$/i;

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
  return { effect: "reads", concern: concernOf(exposure), readsKeys: given.some((path) => keysOfProject.test(path)) };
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
  const grants = await grantsOfWriting(reals, [sessionFolder, await realPathOf(place.cwd)]);
  return grants?.length === 0 ? { effect: "edits" } : { effect: "acts", ...(grants && { grants }) };
}

/**
 * What must have been allowed to write there: nothing for ordinary files of these folders, elsewhere the file's folder, and
 * the file alone when programs run or obey it. Undefined when that cannot be allowed for more than once.
 */
async function grantsOfWriting(
  reals: readonly string[],
  folders: readonly string[],
): Promise<AgentGrant[] | undefined> {
  const grants: AgentGrant[] = [];
  for (const real of new Set(reals)) {
    const ordinary = await Promise.all(folders.map((folder) => isOrdinaryFile(folder, real)));
    if (ordinary.includes(true)) continue;
    if (!isUsedByPrograms(real)) grants.push({ toolName: WRITES, folder: dirname(real) });
    else if (new Set(reals).size === 1) grants.push({ toolName: WRITES, file: real });
    else return undefined;
  }
  return grants;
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

/** A turn has copies of its Skills among our files, and an agent can install what their scripts need beside the originals. */
const inSkill = /^(?:agent-workspaces\/[^/]+\/(?:runtime-skills\/[0-9a-f]{16}\/)?skills|global-skills)\/([^/]+)\/./;

/** Undefined for a file of that name anywhere else, which an agent may have written. */
function skillOf(path: string, { configDir }: CallPlace): string | undefined {
  return inSkill.exec(relative(configDir, resolve(path)).replaceAll(sep, "/"))?.[1];
}

const dangerOf = (command: string): CallFacts | undefined => {
  const culprit = dangerousPart(command);
  return culprit === undefined ? undefined : { effect: "acts", concern: "dangerous", culprit };
};

async function inspectCommand(command: string, place: CallPlace, paths: ProtectedPaths): Promise<CallFacts> {
  const steps = readCommandLine(command);
  const reading = steps && (await inspectReading(steps, place, paths));
  if (reading) return reading;

  const danger = dangerOf(command);
  if (danger) return danger;
  const line = steps ? undefined : readMixedLine(command);
  const looks = line && (await inspectReading(line.steps, place, paths));
  if (!line || !looks) {
    const concern = await concernOfWords(command, place.cwd, paths);
    return { effect: "acts", concern, ...(!concern && !steps && { grants: [exactGrant(command)] }) };
  }
  if (looks.concern) return { effect: "acts", concern: looks.concern };

  const grants: AgentGrant[] = [];
  for (const one of line.acting) {
    const { concern, grants: needed } = await inspectActing(one, place, paths);
    if (concern) return { effect: "acts", concern };
    if (!needed) return { effect: "acts", grants: [exactGrant(command)] };
    grants.push(...needed.filter((grant) => !grants.some((known) => isDeepStrictEqual(known, grant))));
  }
  if (grants.length > 0 && line.acting.some(bringsFiles) && readsWhatComes(line.steps, place.cwd, paths))
    return { effect: "acts", grants: [exactGrant(command)] };
  return grants.length === 0 ? { effect: "edits" } : { effect: "acts", grants };
}

const bringsFiles = ({ words }: ActingCommand) =>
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

/** A line that is allowed as it stands, and no other. */
const exactGrant = (line: string): AgentGrant => ({ toolName: "Bash", command: line.trim(), isExact: true });

async function inspectActing(
  command: ActingCommand,
  place: CallPlace,
  paths: ProtectedPaths,
): Promise<Pick<CallFacts, "concern" | "grants">> {
  const { words, outputs, onlyLooks } = command;
  const cwd = await realPathOf(place.cwd);
  const folder = command.folder === undefined ? cwd : await realPathOf(paths.placesOf(command.folder, cwd)[0]!);
  const texts = words.map(({ text }) => text);
  const skills = texts.map((text) => skillOf(paths.placesOf(text, folder)[0]!, place));
  // To run a script of theirs is no change of ours; to write there is.
  const script = interpreter.test(texts[0]!) ? 1 : 0;
  const named = skills[script] ? texts.toSpliced(script, 1) : texts;
  const concern = await concernOfNamed([...named, ...outputs.map(({ text }) => text)], folder, paths);
  if (concern) return { concern };

  const placesOf = (path: string) => paths.placesOf(path, folder).map(realPathOf);
  const edited = editedFiles(words);
  // In another folder, a link leads elsewhere.
  const moves = edited?.sources?.flatMap((source) => paths.placesOf(source, folder));
  if (moves?.some((source) => lstatSync(source, { throwIfNoEntry: false })?.isSymbolicLink())) return {};
  const isWhole = edited?.sources && (await Promise.all(edited.sources.flatMap(placesOf))).some(isFolder);
  const edits = isWhole ? undefined : edited;
  const { files = [], inFolder = [] } = edits ?? {};
  const goals = await Promise.all(files.slice(-1).flatMap(placesOf));
  // A folder that has yet to be made counts by its name.
  const lieIn = inFolder.filter((path) => goals.some(isFolder) || isUsedByPrograms(`/${path}`));
  const written = [...outputs.map(({ text }) => text), ...files, ...lieIn];
  if (outputs.some(({ isPattern, isUnknown }) => isPattern || isUnknown)) return {};
  const ofWriting = await grantsOfWriting(await Promise.all(written.flatMap(placesOf)), [
    await realPathOf(resolve(place.planDirectory, "../..")),
    cwd,
  ]);
  if (!ofWriting || onlyLooks || edits) return ofWriting ? { grants: ofWriting } : {};

  // The scripts of a Skill are allowed together.
  const scope = scopeOf({
    ...command,
    words: words.map((word, at) => (skills[at] ? { ...word, text: `skills/${skills[at]}` } : word)),
  });
  if (!scope) return {};
  const operands = texts.slice(1).map((text) => text.replace(/^-[\w-]*=?/, ""));
  // What only moves files about would be free to do so on the whole disk.
  const reaches = !scope.isExact && movesFiles.test(texts[0]!) && (await Promise.all(operands.flatMap(placesOf)));
  const scratch = await realPathOf(tmpdir());
  const isScratch = (real: string) => real === scratch || dirname(real) === scratch;
  const isUsed = (real: string) => isUsedByPrograms(`/${relative(folder, join(real, "pre-"))}`);
  const isOutside = reaches && reaches.some((real) => !isScratch(real) && (!isWithin(folder, real) || isUsed(real)));
  if (reaches && reaches.some(isScratch)) ofWriting.push({ toolName: WRITES, folder: scratch });
  const allowed = isOutside ? exactGrant(texts.join(" ")) : { toolName: "Bash", ...scope };
  return { grants: [...ofWriting, { ...allowed, ...(folder !== cwd && { folder }) }] };
}

const movesFiles =
  /^(cp|mv|ln|install|rsync|tar|unzip|zip|gzip|gunzip|7z|tee|touch|mkdir|chmod|ffmpeg|convert|magick|pandoc|soffice|libreoffice)$/;
const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true;

/** Of a line that is not understood, and is asked about anyway: a guess at its words only serves the warning. */
async function concernOfWords(line: string, cwd: string, paths: ProtectedPaths): Promise<CallFacts["concern"]> {
  const guessed = line.replaceAll("$HOME", "~").split(/[\s"'<>|;&()]+/, MAX_GUESSED_WORDS);
  return concernOfNamed(guessed, cwd, paths, "file");
}

/** What a program does with a word is not known, so any of them may be a folder that it goes through. */
async function concernOfNamed(
  words: readonly string[],
  cwd: string,
  paths: ProtectedPaths,
  reach: Reach = "tree",
): Promise<CallFacts["concern"]> {
  const named = new Set(words.flatMap((word) => [word, word.replace(/^[^=]*=/, ""), ...valuesIn(word)]));
  const uses = [...named].map((path): PathUse => ({ path, isPattern: reach === "tree" && /[*?[]/.test(path), reach }));
  return concernOfChange(uses, cwd, paths);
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
  const sends = steps.some(({ callsServer, runsNpm }) => callsServer || runsNpm);
  const readsKeys = steps.some((step) =>
    step.paths.some((use) => use.reach !== "names" && keysOfProject.test(use.path)),
  );
  return { effect: "reads", concern, sends, readsKeys };
}
