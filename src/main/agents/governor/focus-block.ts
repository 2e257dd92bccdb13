/** A few lines in front of a turn's prompt that tell the model where its work stands. */
import { getBlockedTasks, getReadyTasks, getTaskVerificationContract, selectNextTask } from "@riziro/project-core";
import type { TaskGraph } from "@riziro/shared/messages";
import type { Verification } from "./events";
import type { HarnessGoal } from "./snapshot";
import { redactHarnessText as cut } from "./task-texts";

/**
 * Both limits hold at once. 1,400 Latin letters are estimated at 350 tokens and fit, while Chinese
 * text reaches the 800 tokens first.
 */
const MOST_CHARACTERS = 1_400;
const MOST_TOKENS = 800;
const TRUNCATED = "truncated: true";

interface Focus {
  graph: TaskGraph;
  goal: Pick<HarnessGoal, "id" | "policy" | "activeTaskId">;
  verificationByTask: ReadonlyMap<string, Verification>;
}

/**
 * The lines are fitted last, so that the tags and the longer `&lt;` count towards the limits. A
 * block that is cut short ends without its closing tag.
 */
export function buildGraphFocusBlock(focus: Focus): string {
  const { id, policy } = focus.goal;
  const goalLine = `goal: ${cut(id, 80)} | policy: ${policy.permissionMode} | mode: ${policy.governorMode}`;
  // Tasks are written by models, and none of them may close the block.
  const lines = taskLines(focus).map((line) => line.replaceAll("</graph_focus", "&lt;/graph_focus"));
  return fitFocusLines(["<graph_focus>", goalLine, ...lines, "</graph_focus>"], MOST_CHARACTERS, MOST_TOKENS);
}

function taskLines({ graph, goal, verificationByTask }: Focus): string[] {
  const choice = selectNextTask(graph, goal.activeTaskId);
  // The person may have chosen another one than the graph would.
  const task = goal.activeTaskId ? graph.nodes[goal.activeTaskId] : choice.task;
  // An active id that the graph does not hold also ends here: the chosen task does not step in,
  // only the kind and reason of the choice are told.
  if (!task) return [`focus: ${choice.kind} | ${choice.reason}`];

  const { required, explicitCriteria, artifacts } = getTaskVerificationContract(task);
  const record = verificationByTask.get(task.id);
  // The task in focus has its own line already and is not offered a second time.
  const ready = getReadyTasks(graph).filter(({ id }) => id !== task.id);
  const blocked = getBlockedTasks(graph).map(({ task: { id }, unmetDependencies }) => {
    const unmet = unmetDependencies.slice(0, 2).map(({ id, status }) => `${cut(id, 24)}:${status}`);
    return `${cut(id, 32)} ← ${unmet.join(",")}`;
  });
  // An empty list gives an empty text, and the flatMap below drops that line.
  const firstTwo = (items: string[], between = " | ") => items.slice(0, 2).join(between);
  // The order of the keys is the order of the lines. Since a long block loses its end, the active
  // task comes first and the blocked ones last. A recorded verdict goes before what the contract
  // asks for.
  return Object.entries({
    active: `${cut(task.id, 80)} — ${cut(task.subject, 180)}`,
    acceptance: cut(firstTwo(explicitCriteria), 220),
    artifact: explicitCriteria.length > 0 ? "" : cut(firstTwo(artifacts, ", "), 180),
    assurance: record ? `${record.state} | ${cut(record.reason, 130)}` : required ? "pending" : "not_required",
    ready: firstTwo(ready.map(({ id, subject }) => `${cut(id, 32)} ${cut(subject, 60)}`)),
    blocked: firstTwo(blocked),
  }).flatMap(([name, text]) => (text ? `${name}: ${text}` : []));
}

export function fitFocusLines(lines: readonly string[], maxChars: number, maxTokens: number): string {
  // Array.from counts whole code points, so no cut splits a surrogate pair.
  const fits = (text: string) => Array.from(text).length <= maxChars && estimateTokens(text) <= maxTokens;
  let taken = "";
  for (const line of lines) {
    const before = taken && `${taken}\n`;
    if (fits(before + line)) {
      taken = before + line;
      continue;
    }
    // The last 1 is the line break before the marker. With 30 characters allowed and "<a>" taken,
    // 30 − 4 − 15 − 1 leaves 10.
    const room = maxChars - Array.from(before).length - TRUNCATED.length - 1;
    // A negative room has to become 0, as slice would otherwise count from the end and keep most
    // of the line.
    const shortened = `${before}${Array.from(line).slice(0, Math.max(0, room)).join("")}\n${TRUNCATED}`;
    // Room is measured in characters alone, so the shortened text may still have too many tokens;
    // then the whole lines taken so far are the answer.
    return fits(shortened) ? shortened : taken;
  }
  return taken;
}

/** About four Latin letters make one, and so does one Chinese character. */
const estimateTokens = (text: string) =>
  Array.from(text).reduce((sum, character) => sum + (character <= "~" ? 0.25 : 1), 0);
