/** Before a turn: which goal it serves, and on which task it works. */
import { randomUUID } from "node:crypto";
import { selectNextTask } from "@riziro/project-core";
import type { TaskGraphs } from "../task-graphs";
import { findContinuation } from "./continuation";
import type { Happening } from "./events";
import { buildGraphFocusBlock } from "./focus-block";
import type { HarnessLogs } from "./harness-log";
import { currentGoalOf } from "./snapshot";
import { rootTaskOf } from "./task-texts";

export interface HarnessStores {
  logs: HarnessLogs;
  graphs: TaskGraphs;
}

interface TurnRequest {
  sessionId: string;
  runId: string;
  userMessage: string;
  permissionMode: string;
  /** The proposed task that the person has chosen to go on with. */
  continuedTaskId: string | undefined;
}

export interface HarnessScope {
  sessionId: string;
  goalId: string;
  turnId: string;
  taskId: string | undefined;
}

export async function beginHarnessTurn({ logs, graphs }: HarnessStores, request: TurnRequest) {
  const { sessionId, runId, userMessage, permissionMode, continuedTaskId } = request;
  const snapshot = await logs.load(sessionId);
  let graph = await graphs.load(sessionId);
  // If the chosen task can no longer be continued, the turn goes on like one for an ordinary
  // message.
  const continued = continuedTaskId ? findContinuation(snapshot, graph, continuedTaskId) : undefined;
  const current = continued ? snapshot.goals.get(continued.goalId) : currentGoalOf(snapshot);
  // A paused or settled goal is not taken up again; the turn then gets a goal with a new id.
  const pursued = current?.state === "active" ? current : undefined;

  // A root task is made only if no goal is pursued, the graph is empty and the message asks for
  // sustained work.
  const root = pursued || Object.keys(graph.nodes).length > 0 ? undefined : rootTaskOf(userMessage);
  const rootTaskId = root && randomUUID();
  // The graph is loaded again after the append, so that the selection below can find the new task.
  if (rootTaskId) {
    const payload = { ...root, dependsOn: [] };
    graphs.append(sessionId, { type: "task_created", taskId: rootTaskId, timestamp: Date.now(), payload });
    graph = await graphs.load(sessionId);
  }

  const activeTaskId = continued?.taskId ?? selectNextTask(graph, pursued?.activeTaskId).task?.id;
  // The defaults step in where no goal is pursued: a new id, and the root task that was just made,
  // if any.
  const { id: goalId = randomUUID(), rootTaskId: knownRootId = rootTaskId } = pursued ?? {};
  // The order of the spreads matters: the goal's earlier policy overrides the default mode, and
  // the permission mode of this request overrides both. A goal at "default" asked with
  // "bypassPermissions" thus changes, and is logged again below.
  const policy = { governorMode: "shadow", ...pursued?.policy, permissionMode };
  const scope: HarnessScope = { sessionId, goalId, turnId: runId, taskId: activeTaskId };
  // The order is binding: foldHarnessEvents drops changes to a goal it does not know, so
  // goal_created has to precede turn_started.
  const happenings: Happening[] = [];
  // Told again of a goal that is known, this is what holds for it from now on.
  if (pursued?.policy.permissionMode !== permissionMode)
    happenings.push({ type: "goal_created", payload: { rootTaskId: knownRootId, activeTaskId, policy } });
  if (continued) {
    const payload = { candidateFingerprint: continued.fingerprint };
    happenings.push({ type: "manual_candidate_continued", taskId: activeTaskId, payload });
  }
  logs.append(sessionId, goalId, ...happenings, {
    type: "turn_started",
    turnId: scope.turnId,
    payload: { activeTaskId },
  });

  // Taken from the snapshot loaded before this turn's events, so these are the verdicts of earlier
  // turns.
  const { verificationByTask } = snapshot;
  return {
    scope,
    factFingerprints: new Set([...snapshot.facts.values()].map(({ fingerprint }) => fingerprint)),
    focusBlock: buildGraphFocusBlock({ graph, goal: { id: goalId, policy, activeTaskId }, verificationByTask }),
  };
}
