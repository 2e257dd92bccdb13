/** What a command line that only reads comes to see, step by step. */
import { resolve } from "node:path";
import { realPathOf } from "@riziro/storage/files";
import type { PathUse, ReadingStep, Rewriting } from "@riziro/shared/permissions";
import { firstExposure, nameKeysOfProject } from "./concerns";
import { bringsProgram, findDoubtfulFile } from "./doubtful-files";
import { quietWorkTrees } from "./git-repository";
import type { CallPlace } from "./inspect-call";
import type { Exposure, ProtectedPaths } from "./protected-paths";
import { matchesOf } from "./real-path";
import type { CallFacts } from "./verdict";

const MAX_FOLDERS = 32;

export async function inspectReading(steps: readonly ReadingStep[], place: CallPlace, paths: ProtectedPaths) {
  const reading = await inspectSteps(steps, place, paths);
  const showsSecret =
    reading?.effect === "reads" &&
    steps.some((step) => step.showsEnvironment) &&
    (await place.environmentHoldsSecret());
  return showsSecret ? { ...reading, concern: "secret" as const } : reading;
}

/** Whichever program of the line does it: they hand on to each other what they read. */
const rewritingOf = (steps: readonly ReadingStep[]): Rewriting | undefined =>
  (["all", "parts"] as const).find((how) => steps.some(({ rewrites }) => rewrites === how));

/** Of what git reads in its repository only what the line names, also as "HEAD:a.py". */
const readBy = ({ paths, gitFolder }: ReadingStep): PathUse[] =>
  gitFolder === undefined
    ? paths.filter(({ reach }) => reach !== "names")
    : paths.map((use) => ({ ...use, path: use.path.replace(/^[^/:]*:/, ""), reach: "file" }));

/** Undefined when what lies on the disk makes more of the line than reading. */
async function inspectSteps(
  steps: readonly ReadingStep[],
  { cwd, homeDir, searchPath }: CallPlace,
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

  for (const { paths: uses, enters, gitFolder, callsServer, patterns } of steps) {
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
    if (enters !== undefined) for (const folder of await reachedBy(enters)) folders.add(folder);
    if (folders.size > MAX_FOLDERS) return undefined;
  }
  const obeyed = new Set(steps.flatMap(({ obeys }) => obeys ?? []));
  for (const folder of folders) {
    const own = steps.find(({ program }) => bringsProgram(folder, program, searchPath))?.program;
    const culprit = own ?? (await findDoubtfulFile(folder, homeDir, obeyed));
    if (culprit) return { effect: "acts", concern: "settings", culprit };
  }
  const concern = (["secret", "unknown"] as const).find((exposure) => exposures.has(exposure));
  const sends = steps.some((step) => step.sends);
  const readsKeys = await nameKeysOfProject(steps.flatMap(readBy), folders, paths, rewritingOf(steps));
  return { effect: "reads", concern, sends, readsKeys };
}
