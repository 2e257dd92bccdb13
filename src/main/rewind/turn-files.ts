/** What becomes of the files of turns that are taken back, in the words of a plan. */
import { access } from "node:fs/promises";
import type { RewindPlanItem } from "@riziro/shared/messages";
import type { RewindPorts } from "./ports";
import { RewindError } from "./rewind-error";

export interface TurnFiles {
  items: RewindPlanItem[];
  /** So many turns have left no record, and what they did to files stays. */
  unrecordedTurns: number;
}

/** When it throws, no file was touched. */
export async function turnFiles(
  takeBack: RewindPorts["captures"]["previewTurns"],
  sessionId: string,
  turnIds: readonly string[],
): Promise<TurnFiles> {
  if (turnIds.length === 0) return { items: [], unrecordedTurns: 0 };
  const answer = await takeBack({ sessionId, turnIds });
  if (!answer.ok) throw new RewindError("CAPABILITY_UNAVAILABLE", answer.error);
  const items = answer.entries
    .filter(({ reason }) => reason !== "already-restored")
    .map(({ action, path, rootId, relativePath, reason, detail }): RewindPlanItem => ({
      itemId: `shadow:${rootId}:${relativePath}`,
      action: action === "restore" || action === "delete" ? action : "keep",
      ...{ path, rootId, relativePath, reason, detail, evidence: "tracked-write" },
    }));
  return { items, unrecordedTurns: answer.unrecordedTurnIds.length };
}

/** Says of each file that is to be restored whether it is gone now. */
export function markAbsent(items: readonly RewindPlanItem[]): Promise<RewindPlanItem[]> {
  return Promise.all(
    items.map(async (item) => {
      const isAbsent =
        item.action === "restore" &&
        (await access(item.path).then(
          () => false,
          () => true,
        ));
      return isAbsent ? { ...item, currentRevision: "absent" as const } : item;
    }),
  );
}

export function haveSameEffect(one: readonly RewindPlanItem[], other: readonly RewindPlanItem[]): boolean {
  const effectOf = (items: readonly RewindPlanItem[]) =>
    JSON.stringify(items.map(({ path, action, reason }) => [path, action, action === "keep" || reason]).sort());
  return effectOf(one) === effectOf(other);
}
