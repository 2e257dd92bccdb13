// How a goal looks, wherever it is shown.
export { GoalStatusIcon } from "./goal-status-icon";
export { goalChangesIn, grouped, limitInWords } from "./goal-changes";
export { goalInWords, goalOutcome } from "./goal-text";
export { useNow } from "./use-now";
