/**
 * What agents write in folders that several workspaces have: one project lies in another, or a folder is attached to both.
 * Each workspace looks with eyes of its own, and would take what another one's agent has done for that of its own.
 */
import { isWithin } from "@riziro/storage/files";
import type { ShadowCaptureRoot, WritingCall } from "@riziro/storage/shadow-git";

export type Neighbours = ReturnType<typeof createNeighbours>;

const MOST_CALLS = 1000;

const overlap = ({ rootPath: one }: ShadowCaptureRoot, { rootPath: other }: ShadowCaptureRoot) =>
  isWithin(one, other) || isWithin(other, one);

export function createNeighbours() {
  const told: { workspaceId: string; roots: readonly ShadowCaptureRoot[]; call: WritingCall }[] = [];
  return {
    /** The call gets its end later. */
    tell(workspaceId: string, roots: readonly ShadowCaptureRoot[], call: WritingCall): void {
      told.push({ workspaceId, roots, call });
      if (told.length > MOST_CALLS) told.shift();
    },
    /** Of the others, those that have not ended before this time. */
    callsSince: (time: number, workspaceId: string, roots: readonly ShadowCaptureRoot[]): WritingCall[] =>
      told
        .filter(({ workspaceId: id, call }) => id !== workspaceId && (call.endedAt ?? Infinity) >= time)
        .filter((other) => other.roots.some((root) => roots.some((own) => overlap(root, own))))
        .map(({ call }) => call),
  };
}
