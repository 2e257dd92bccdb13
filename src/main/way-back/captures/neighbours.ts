/**
 * What agents write in folders that several workspaces have: one project lies in another, or a folder is attached to both.
 * Each workspace looks with eyes of its own, and would take what another one's agent has done for that of its own. The same
 * holds for what the person does in Riziro.
 */
import { join } from "node:path";
import { isWithin } from "@riziro/storage/files";
import type { CommandWords, ShadowCaptureRoot, WritingCall } from "@riziro/storage/shadow-git";

export type Neighbours = ReturnType<typeof createNeighbours>;

const MOST_CALLS = 1000;

/** So long after its start, a command that the person gives in a terminal has mostly done its work. */
const COMMAND_MS = 2000;

const UNHEARD: CommandWords = {
  line: "",
  places: [],
  paths: [],
  written: [],
  worksUncounted: true,
  speaksOfGit: false,
};

type Place = Pick<ShadowCaptureRoot, "rootPath" | "files">;
const pathsOf = ({ rootPath, files }: Place) => files?.map((file) => join(rootPath, file)) ?? [rootPath];
const overlap = (place: Place, other: Place) =>
  pathsOf(place).some((one) => pathsOf(other).some((path) => isWithin(one, path) || isWithin(path, one)));

export function createNeighbours() {
  const told: { workspaceId?: string; roots: readonly Place[]; call: WritingCall }[] = [];
  function remember(one: (typeof told)[0]): void {
    told.push(one);
    if (told.length > MOST_CALLS) told.shift();
  }
  return {
    /** The call gets its end later. */
    tell: (workspaceId: string, roots: readonly ShadowCaptureRoot[], call: WritingCall) =>
      remember({ workspaceId, roots, call }),
    /** The person has just written there, or begun a command that may write anywhere in that folder. */
    tellOfPerson(path: string, isCommand = false): void {
      const now = Date.now();
      const what = isCommand
        ? { startedAt: now, endedAt: now + COMMAND_MS, command: UNHEARD }
        : { startedAt: now - COMMAND_MS, endedAt: now, file: { absolutePath: path } };
      remember({ roots: [{ rootPath: path }], call: { seq: 0, toolName: "person", source: "edit", ...what } });
    },
    /** Of the others, those that have not ended before this time. */
    callsSince: (time: number, workspaceId: string, roots: readonly ShadowCaptureRoot[]): WritingCall[] =>
      told
        .filter(({ workspaceId: id, call }) => id !== workspaceId && (call.endedAt ?? Infinity) >= time)
        .filter((other) => other.roots.some((root) => roots.some((own) => overlap(root, own))))
        .map(({ call }) => call),
  };
}
