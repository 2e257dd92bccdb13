import type { TurnStep } from "./turn-steps";

/** Ticking off a task does not take back what has been answered. */
const mayFollowAnswer = (step: TurnStep) =>
  step.type === "thinking" || (step.type === "tool" && ["TaskUpdate", "TodoWrite"].includes(step.call.toolName));

/** Parts a finished turn into its answer, the texts that it ends with, and the way there. */
export function layoutTurn(steps: readonly TurnStep[]): { process: TurnStep[]; answer: TurnStep[] } {
  // A model that has only thought has nothing else to show.
  if (steps.every(({ type }) => type === "thinking")) return { process: [], answer: [...steps] };
  const end = steps.findLastIndex((step) => !mayFollowAnswer(step)) + 1;
  const start = steps.findLastIndex(({ type }, index) => index < end && type !== "text") + 1;
  return { process: [...steps.slice(0, start), ...steps.slice(end)], answer: steps.slice(start, end) };
}

/** While a turn runs every text stands by itself, and the steps between two texts are one group. */
export function groupSteps(steps: readonly TurnStep[]): TurnStep[][] {
  const groups: TurnStep[][] = [];
  for (const step of steps) {
    const last = groups.at(-1);
    if (last && last[0]!.type !== "text" && step.type !== "text") last.push(step);
    else groups.push([step]);
  }
  return groups;
}

export function processSummaryLabel(steps: readonly TurnStep[]): string {
  const units = { tool: "次工具调用", thinking: "段思考", text: "条消息" };
  const counts = Object.entries(units).flatMap(([kind, unit]) => {
    const count = steps.filter(({ type }) => type === kind).length;
    return count > 0 ? `${count} ${unit}` : [];
  });
  return `执行过程：${counts.join("，") || "过程"}`;
}

const shownSteps = 40;
const foldedAtOnce = 20;

/** How many of the oldest steps of a long turn are folded away. It grows in leaps, so that few redraw. */
export function foldCountOf(stepCount: number): number {
  return Math.max(0, Math.floor((stepCount - shownSteps) / foldedAtOnce) * foldedAtOnce);
}
