/** What becomes of the files of turns that are taken back, in the words of a plan. */
import type { ExplainedOutcome } from "@riziro/storage/shadow-git";
import type { RewindPlan, RewindPlanItem, StashedWork } from "@riziro/shared/messages";
import type { RewindPorts } from "./ports";
import { RewindError } from "./rewind-error";

interface TurnFiles {
  items: RewindPlanItem[];
  /** So many turns have left no record, and what they did to files stays. */
  unrecordedTurns: number;
}

/** When it throws, no file was touched. */
export async function turnFiles(
  takeBack: RewindPorts["captures"]["previewTurns"],
  sessionId: string,
  turnIds: readonly string[],
  including: readonly string[] | undefined,
  putAside?: readonly string[],
): Promise<TurnFiles> {
  if (turnIds.length === 0) return { items: [], unrecordedTurns: 0 };
  const answer = await takeBack({ sessionId, turnIds, including, putAside });
  if (!answer.ok) throw new RewindError("CAPABILITY_UNAVAILABLE", answer.error);
  const items = answer.entries
    .filter(({ reason, choice }) => choice || reason !== "already-restored")
    .map(
      ({
        path,
        rootId,
        relativePath,
        currentRevision,
        afterRevision,
        renamedTo,
        choice,
        ...outcome
      }): RewindPlanItem => ({
        itemId: `shadow:${rootId}:${relativePath}`,
        path,
        rootId,
        relativePath,
        currentRevision,
        afterRevision,
        renamedTo,
        evidence: "tracked-write",
        ...inPlanWords(outcome),
        ...(choice && { choice: { ...choice, otherwise: inPlanWords(choice.otherwise) } }),
      }),
    );
  return { items, unrecordedTurns: answer.unrecordedTurnIds.length };
}

/** What git will hold when these are in its stash again. */
export const contentsPutAside = (
  { repositories, sessions }: RewindPorts,
  sessionId: string,
  stashes: readonly StashedWork[] | undefined,
): Promise<string[]> => repositories.contentsPutAside(sessions.foldersOf(sessionId).cwd, stashes).catch(() => []);

export async function recordedTurns({ captures }: RewindPorts, sessionId: string, turnIds: readonly string[]) {
  return (await captures.attributionsOf(sessionId)).filter(({ turnId, laterPromptIds = [] }) =>
    [turnId, ...laterPromptIds].some((prompt) => turnIds.includes(prompt)),
  );
}

function inPlanWords({
  action,
  reason,
  detail,
}: ExplainedOutcome): Pick<RewindPlanItem, "action" | "reason" | "detail"> {
  return { action: action === "restore" || action === "delete" ? action : "keep", reason, detail };
}

export const includedPathsOf = ({ files = [] }: RewindPlan) =>
  files.filter(({ choice }) => choice?.isIncluded).map(({ path }) => path);
