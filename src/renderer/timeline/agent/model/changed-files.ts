import type { SDKMessage } from "@riziro/shared/agent-messages";
import { writesFiles } from "@riziro/shared/permissions";
import { isAgentNote } from "../../../lib/paths";
import { pathOf, recordsField, textField } from "../../tools/tool-call";
import { toolOutcomesIn } from "./tool-calls";
import type { TurnStep } from "./turn-steps";

/** What a turn's calls have changed or only named, the last one first. */
export function collectTouchedPaths(steps: readonly TurnStep[], turnMessages: readonly SDKMessage[]): string[] {
  const named = (step: TurnStep): string[] =>
    step.type === "tool" ? [pathOf(step.call.input), ...step.steps.flatMap(named)] : [];
  return [...collectChangedPaths(steps, turnMessages).reverse(), ...steps.flatMap(named).reverse()].filter(Boolean);
}

/** Each once. What the host has seen a call change counts; of a call that it has not watched, the file that it names. */
export function collectChangedPaths(steps: readonly TurnStep[], turnMessages: readonly SDKMessage[]): string[] {
  const outcomes = toolOutcomesIn(turnMessages);
  function pathsOf(step: TurnStep): string[] {
    if (step.type !== "tool") return [];
    const { id, toolName, input, isDone, isError } = step.call;
    const seen = recordsField(outcomes.get(id)?.block, "riziroFileChanges").map((change) => textField(change, "path"));
    const named = isDone && !isError && writesFiles(toolName) ? [pathOf(input)] : [];
    return [...(seen.length > 0 ? seen : named), ...step.steps.flatMap(pathsOf)];
  }
  const paths = [...new Set(steps.flatMap(pathsOf))].filter((path) => path && !isAgentNote(path));
  // One call may name by its full path what another names from the working folder.
  const isRepeated = (path: string) =>
    !/^([a-z]:)?[\\/]/i.test(path) && paths.some((other) => other.endsWith(`/${path}`));
  return paths.filter((path) => !isRepeated(path));
}

/** So many more files have changed than the calls list. */
export const countUnlisted = (turnMessages: readonly SDKMessage[]): number =>
  [...toolOutcomesIn(turnMessages).values()].reduce(
    (sum, { block }) => sum + (Number(block?.["riziroMoreFileChanges"]) || 0),
    0,
  );
