/** Finds out what a call would do. All looking at the disk happens here, so that the verdict can be a pure rule. */
import { resolve } from "node:path";
import { isWithin, realPathOf } from "@riziro/session-store/files";
import {
  isDangerousCommand,
  isReadOnlyPowerShellCommand,
  readCommandLine,
  rememberableProgram,
  SAFE_TOOLS,
  tokenizeShellWords,
  type PathUse,
  type Reach,
  type ReadingStep,
} from "@riziro/shared/permissions";
import { quietWorkTrees } from "./git-repository";
import { pathOf, type ToolCall } from "./input-guards";
import { findProtectedPaths, type Exposure, type ProtectedPaths } from "./protected-paths";
import { matchesOf } from "./real-path";
import type { CallFacts } from "./verdict";

export interface CallPlace {
  cwd: string;
  planDirectory: string;
  configDir: string;
  homeDir: string;
  ownIds: readonly string[];
  environmentHoldsSecret(): Promise<boolean>;
}

const readingTools = new Map<string, Reach>([
  ["Read", "file"],
  ["Grep", "tree"],
  ["Glob", "names"],
  ["LS", "names"],
  ["audit_ppt_delivery", "file"],
  ["open_file_preview", "file"],
  ["inspect_file_preview", "file"],
  ["inspect_preview", "file"],
  ["send_local_image", "file"],
  // It shows the person what it has read, and refuses by itself what plan mode forbids.
  ["present_visualization", "file"],
]);
const writingTools = ["Write", "Edit", "MultiEdit", "NotebookEdit"];
/**
 * They keep the agent's own notes, context and background tasks, or bring the text of a Skill, and touch nothing else;
 * or they propose a change of presets, and make it after the person has confirmed exactly that in their message.
 */
const bookkeepingTools = [
  "Skill",
  "TaskCreate",
  "TaskUpdate",
  "TaskList",
  "TaskGet",
  "TaskStop",
  "CompactContext",
  "plan_ppt_visuals",
  "inspect_visualization",
  "list_mcp_servers",
  "mcp__goal__update_goal",
  "mcp__goal_proposal__propose_goal",
  "mcp__memory-archive__search_memory",
  "mcp__global-memory__search_global_memory",
  "mcp__global-memory__read_global_memory",
  ...["list_automations", "get_automation"].map((name) => `mcp__automation__${name}`),
  ...["list_todos", "get_todo", "list_calendar_events", "get_calendar_event"].map((name) => `mcp__planning__${name}`),
  ...["list", "propose_update", "request_default_change", "commit_change"].map(
    (name) => `mcp__agent-presets__preset_${name}`,
  ),
];
/** What they do is done with the logins that the person has in the browser. */
const browserEffects = new Map<string, CallFacts["effect"]>([
  ...["Navigate", "GoBack", "GoForward", "Reload", "NewTab", "SelectTab", "PreviewOpen"].map(
    (name) => [`Browser${name}`, "browses"] as const,
  ),
  ...["Click", "Fill", "Press"].map((name) => [`Browser${name}`, "interacts"] as const),
  ["BrowserWaitFor", "reads"],
]);
/** It adds a line to the memory of the person, and tells them. Asked each time, they would rather be forgotten. */
const MEMORY_APPEND = "mcp__global-memory__append_global_memory";
const MAX_FOLDERS = 32;
const MAX_GUESSED_WORDS = 100;

export async function inspectCall({ toolName, input }: ToolCall, place: CallPlace): Promise<CallFacts> {
  const protectedPaths = () => findProtectedPaths(place.configDir, place.homeDir, place.ownIds);
  const command = typeof input.command === "string" ? input.command : "";

  if (toolName === "Bash") return inspectCommand(command, place, await protectedPaths());
  if (toolName === "PowerShell") {
    return isReadOnlyPowerShellCommand(command) ? { effect: "reads" } : { effect: "acts", concern: dangerOf(command) };
  }
  if (writingTools.includes(toolName)) return inspectWrite({ toolName, input }, place, await protectedPaths());
  const reach = readingTools.get(toolName);
  if (reach) return inspectRead({ toolName, input }, reach, place.cwd, await protectedPaths());
  if (toolName === "WebFetch" && /^\s*file:/i.test(String(input.url))) return { effect: "reads", concern: "unknown" };
  const inBrowser = browserEffects.get(toolName);
  if (inBrowser) return { effect: inBrowser };
  if (SAFE_TOOLS.includes(toolName) || bookkeepingTools.includes(toolName)) return { effect: "reads" };
  if (toolName.startsWith("mcp__task-graph__")) return { effect: "reads" };
  // The sessions that it hands work to are held to its own rights, and ask for what they do.
  if (toolName.startsWith("mcp__collaboration__")) return { effect: "delegates" };
  if (toolName === MEMORY_APPEND) return { effect: "remembers" };
  // What runs unattended has all rights, so each of these changes is looked at by itself.
  if (toolName.startsWith("mcp__automation__")) return { effect: "acts" };
  return { effect: "acts", grant: { toolName } };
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
  const given = [input.file_path, input.path, input.filePath].filter((path) => typeof path === "string");
  const places = (given.length > 0 ? given : ["."]).flatMap((path) => placesForTool(path, cwd, paths));
  // A pattern can lead out of the folder that is searched.
  const patterns =
    toolName === "Glob" && typeof input.pattern === "string" ? [input.pattern.replace(/[^/]*[*?[{].*/s, "")] : [];
  const uses = [...places, ...places.flatMap((place) => patterns.flatMap((start) => paths.placesOf(start, place)))];
  const exposure = await firstExposure(
    uses.map((path) => ({ path, isPattern: false, reach })),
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

  // The folder itself is not followed: as a link it could make a plan file of any document.
  const planDirectory = resolve(await realPathOf(resolve(place.planDirectory, "../..")), ".context", "plan");
  const reals = await Promise.all(places.map(realPathOf));
  const isPlan = reals.every((real) => isWithin(planDirectory, real) && /\.(md|markdown)$/i.test(real));
  if (isPlan && ["Write", "Edit"].includes(toolName))
    return { effect: "plans", planFile: reals[0]!, grant: { toolName } };
  return concern ? { effect: "acts", concern } : { effect: "acts", grant: { toolName } };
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
  const { cwd } = place;
  const steps = readCommandLine(command);
  const reading = steps && (await inspectSteps(steps, cwd, paths));
  if (reading) {
    const showsSecret = steps.some((step) => step.showsEnvironment) && (await place.environmentHoldsSecret());
    return showsSecret && reading.effect === "reads" ? { effect: "reads", concern: "secret" } : reading;
  }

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
  const concern = dangerOf(command) ?? (await concernOfChange(uses, cwd, paths));
  const program = concern || steps ? undefined : rememberableProgram(command);
  return { effect: "acts", concern, ...(program && { grant: { toolName: "Bash", program } }) };
}

/** Undefined when what lies on the disk makes more of the line than reading. */
async function inspectSteps(
  steps: readonly ReadingStep[],
  cwd: string,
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

  for (const { paths: uses, enters, gitFolder, patterns } of steps) {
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
        if (quietFolders.has(folder)) continue;
        quietFolders.add(folder);
        const workTrees = await quietWorkTrees(folder);
        if (!workTrees) return { effect: "acts", concern: "repository" };
        exposures.add(
          await firstExposure(
            workTrees.map((path) => ({ path, isPattern: false, reach: "tree" })),
            [folder],
            paths,
          ),
        );
      }
    }
    if (enters !== undefined) for (const folder of await reachedBy(enters)) folders.add(folder);
    if (folders.size > MAX_FOLDERS) return undefined;
  }
  return { effect: "reads", concern: (["secret", "unknown"] as const).find((exposure) => exposures.has(exposure)) };
}
