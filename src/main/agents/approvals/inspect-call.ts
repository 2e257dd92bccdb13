/**
 * Finds out what a call would do. All looking at the disk happens here and in what it calls, so that the verdict is a
 * pure rule.
 */
import { resolve } from "node:path";
import { asText } from "@riziro/shared";
import type { AgentTool } from "@riziro/agent-core/contract";
import { isWithin, realPathOf } from "@riziro/storage/files";
import { isReadOnlyPowerShellCommand, runtimeToolEffect, type Reach } from "@riziro/shared/permissions";
import { concernOf, concernOfChange, firstExposure, nameKeysOfProject } from "./concerns";
import { pathOf, type ToolCall } from "./input-guards";
import { dangerOf, inspectCommand } from "./inspect-command";
import { areKept, areSavedFirst } from "./kept-files";
import { grantsOfWriting } from "./ordinary-files";
import { findProtectedPaths, type ProtectedPaths } from "./protected-paths";
import type { CallFacts } from "./verdict";

export interface CallPlace {
  cwd: string;
  planDirectory: string;
  configDir: string;
  homeDir: string;
  ownIds: readonly string[];
  environmentHoldsSecret(): Promise<boolean>;
  /** Where commands look for programs, unless they do where the host does. */
  searchPath?: string | undefined;
  /** A rewind could write these files again as they are now. */
  canBringBack(files: readonly string[]): Promise<boolean>;
  /** What the session's agent has created, and is still there. Absent where nobody follows that. */
  filesMadeHere?(): Promise<ReadonlySet<string>>;
  /** When the run began. */
  begunAt?: number;
}

/** Whoever allows one of its tools for good means the browser. */
export const BROWSER = "Browser";

/** The value alone need not look like a key. */
const showsVariable = /(\$\{?!?|\bprintenv\b.*?\b)\w*(KEY|TOKEN|SECRET|PASSWORD|PASSWD|CREDENTIAL)/i;

/** `tool` is absent for those of the runtimes. */
export async function inspectCall(call: ToolCall, tool: AgentTool | undefined, place: CallPlace): Promise<CallFacts> {
  const { toolName, input } = call;
  const protectedPaths = () => findProtectedPaths(place.configDir, place.homeDir, place.ownIds);
  const effect = runtimeToolEffect(toolName);
  if (effect === "runs commands") {
    const command = asText(input.command);
    if (toolName === "Bash") {
      const facts = await inspectCommand(command, place, await protectedPaths());
      return facts.effect === "reads" && showsVariable.test(command) ? { ...facts, readsKeys: true } : facts;
    }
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
  if (own === "deletes") return { effect: "acts", concern: "final" };
  if (own === "browses" || own === "interacts") return { effect: own, sends: true, grants: [{ toolName: BROWSER }] };
  if (own !== "acts") return { effect: own };
  const { foreign, description } = tool ?? {};
  const described = foreign && { description: JSON.stringify([description, foreign.parameters]) };
  return { effect: "acts", grants: [{ toolName, ...described }] };
}

/** Tools tidy a path before they open it, or do not; and they may trim it. */
const placesForTool = (path: string, cwd: string, paths: ProtectedPaths) => [
  ...new Set(
    [path, path.trim()].flatMap((text) => paths.placesOf(text, cwd)).flatMap((place) => [place, resolve(place)]),
  ),
];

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
    toolName === "Glob" && typeof input.pattern === "string" ? [input.pattern.replace(/[^\\/]*[*?[{].*/s, "")] : [];
  const uses = [...places, ...places.flatMap((place) => patterns.flatMap((start) => paths.placesOf(start, place)))];
  const exposure = await firstExposure(
    // The runtimes' own searches leave them out.
    uses.map((path) => ({ path, isPattern: false, reach, passesOverServerKeys: toolName === "Grep" })),
    [cwd],
    paths,
  );
  const named = given.map((path) => ({ path, isPattern: false }));
  return { effect: "reads", concern: concernOf(exposure), readsKeys: await nameKeysOfProject(named, [cwd], paths) };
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
  const grants = await grantsOfWriting(
    reals,
    folders,
    place.searchPath,
    async (files) => (await areSavedFirst(files, folders)) || areKept(files, place),
  );
  return grants?.length === 0 ? { effect: "edits" } : { effect: "acts", ...(grants && { grants }) };
}
