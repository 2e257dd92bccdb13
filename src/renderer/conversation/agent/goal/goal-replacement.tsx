/*
 * Asks before a new goal takes the place of the one a session has. The request waits in an atom
 * with the present goal and a callback, which gets the verdict.
 */
import { GOAL_STATUS_LABELS } from "@riziro/shared/goals";
import { useAtomValue } from "jotai";
import { goalInWords } from "../../../goals";
import { Confirmation } from "../../../ui/confirmation";
import { goalDialogsOf } from "./goal-dialogs";

/** A session pursues one goal at a time. */
export function GoalReplacement({ sessionId }: { sessionId: string }) {
  const replacement = useAtomValue(goalDialogsOf(sessionId).replacement);
  if (!replacement) return null;
  const { before, answer } = replacement;
  // Nothing here closes the dialog: it goes once the atom is empty.
  return (
    <Confirmation
      isOpen
      title="用新目标替换当前 Goal？"
      description={`「${goalInWords(before.goal)}」还没有完成（${GOAL_STATUS_LABELS[before.status]}）。它会停止并归档，已经做出的改动都会保留。`}
      confirmLabel="替换"
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    />
  );
}
