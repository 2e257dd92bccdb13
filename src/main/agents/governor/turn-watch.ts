/** Watches one turn through its messages, and at its end notes what follows from them. */
import { isDeepStrictEqual } from "node:util";
import { isRecord, textsIn } from "@riziro/shared";
import type { SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import type { TurnHooks } from "../runs";
import type { Happening, HarnessTurnUsage, TurnState } from "./events";
import { buildToolFact } from "./tool-facts";
import type { HarnessScope, HarnessStores } from "./turn-setup";
import { evaluateTaskVerification, isGoalReached, proposeGovernorCandidate } from "./verdicts";

interface WatchedTurn {
  scope: HarnessScope;
  /** Of the facts that the log holds. */
  factFingerprints: Set<string>;
  cwd: string;
}

/**
 * Subtypes of system messages that end a compaction. They count only while the state is
 * "compacting", so a "status" at another time logs nothing.
 */
const COMPACTION_ENDS = ["compact_boundary", "compact_noop", "status"];

export function watchTurn({ logs, graphs }: HarnessStores, { scope, factFingerprints, cwd }: WatchedTurn): TurnHooks {
  const { sessionId, goalId, turnId, taskId } = scope;
  const startedAt = performance.now();
  // These only grow during the turn, and each change of state logs them as they stand.
  const counted = { modelCalls: 0, inputTokens: 0, outputTokens: 0, retries: 0, compactions: 0 };
  const openCalls = new Map<string, SDKContentBlock & { type: "tool_use" }>();
  /** A call that had to be allowed begins later than it was asked for. */
  const begunAt = new Map<string, number>();
  let state: TurnState = "starting";

  const append = (...happenings: Happening[]) => logs.append(sessionId, goalId, ...happenings);

  // The state is set before the payload reads it. What follows from the change goes into the same
  // append, after it.
  function enter(next: TurnState, endReason?: string, ...following: Happening[]): void {
    state = next;
    const usage: HarnessTurnUsage = { ...counted, durationMs: Math.round(performance.now() - startedAt) };
    append({ type: "turn_state_changed", turnId, payload: { state, endReason, usage } }, ...following);
  }

  function hearBlock(block: SDKContentBlock): void {
    if (block.type === "tool_use") {
      openCalls.set(block.id, block);
      // A time that beforeTool has already set must stay. In the other order beforeTool overwrites
      // this one: asked for at 0 ms, allowed at 5000 and answered at 7000, the call lasted 2000
      // ms.
      if (!begunAt.has(block.id)) begunAt.set(block.id, performance.now());
    }
    if (block.type !== "tool_result") return;
    const call = openCalls.get(block.tool_use_id);
    // If no start is known, the duration comes out as about 0.
    const durationMs = Math.round(performance.now() - (begunAt.get(block.tool_use_id) ?? performance.now()));
    openCalls.delete(block.tool_use_id);
    begunAt.delete(block.tool_use_id);
    // A result is skipped if its call was not heard or its fact is already known. The two maps are
    // cleared before this, so skipped calls leave nothing behind.
    if (!call || factFingerprints.has(call.id)) return;
    const result = { text: textsIn(block.content).join("\n"), isError: block.is_error === true };
    const input = isRecord(call.input) ? call.input : {};
    const fact = buildToolFact(
      { goalId, turnId, taskId },
      { toolName: call.name, toolUseId: call.id, input, cwd, durationMs, ...result },
    );
    append({ type: "tool_fact_recorded", turnId, payload: { fact } });
    factFingerprints.add(call.id);
  }

  function hear(message: SDKMessage): void {
    // Only whole messages count; parts of one would raise the number of model calls and bring up
    // the same blocks repeatedly.
    if (message._partial) return;
    if (message.type === "assistant" && message.message.usage) counted.modelCalls++;
    if (message.type === "assistant" || message.type === "user") {
      // Tool calls and their results are both heard here, in the order of the blocks. Content that
      // is plain text has none.
      if (Array.isArray(message.message.content)) message.message.content.forEach(hearBlock);
    } else if (message.type === "result") {
      // Tokens are taken from result messages alone, although assistant messages may carry usage
      // too; adding both would risk counting them twice.
      counted.inputTokens += message.usage?.input_tokens ?? 0;
      counted.outputTokens += message.usage?.output_tokens ?? 0;
    } else if (message.type === "system" && message.subtype === "compacting") {
      counted.compactions++;
      enter("compacting");
    } else if (message.type === "system" && state === "compacting" && COMPACTION_ENDS.includes(message.subtype)) {
      enter("running");
    }
  }

  /** Says whether the goal is reached. */
  async function reconcile(): Promise<boolean> {
    // Both are loaded afresh, since the turn may have changed tasks and has added facts of its
    // own.
    const [graph, snapshot] = await Promise.all([graphs.load(sessionId), logs.load(sessionId)]);
    const facts = [...snapshot.facts.values()];
    const task = taskId === undefined ? undefined : graph.nodes[taskId];
    const previous = task && snapshot.verificationByTask.get(task.id);
    const assurance = task && evaluateTaskVerification({ task, previous, facts, cwd });
    // The stored verdict has an updatedAt that a new one lacks, so it is borrowed for the
    // comparison. An unchanged verdict is not logged, and its time remains that of the last
    // change.
    if (assurance && !isDeepStrictEqual({ ...assurance, updatedAt: previous?.updatedAt }, previous)) {
      append({ type: "verification_state_changed", taskId: task.id, payload: assurance });
    }
    const goal = snapshot.goals.get(goalId);
    if (!goal) return false;
    const candidate = proposeGovernorCandidate({ graph, goal, assurance }, facts);
    // The same proposal can come up after every turn, and is logged once per fingerprint.
    if (candidate && !snapshot.candidates.has(candidate.fingerprint)) {
      const { taskId, ...payload } = candidate;
      append({ type: "governor_candidate_recorded", taskId, payload });
    }
    return isGoalReached({ graph, goal, assurance });
  }

  const hideWork = logs.showWork(turnId);
  // The turn_started event has to be in the log by now, or the fold would drop this change;
  // beginHarnessTurn appends it before the watch begins.
  enter("running");
  return {
    hear,
    beforeTool: (_toolName, _input, toolUseId) => void begunAt.set(toolUseId, performance.now()),
    hearRetry({ status }) {
      if (status === "starting") {
        counted.retries++;
        enter("retrying");
      } else if (status !== "attempt" && state === "retrying") enter("running");
    },
    async end({ outcomeStatus, stoppedByUser, stopReason = "stopped" }) {
      hideWork();
      // A stopped turn is not evaluated. Its goal is paused, so the next turn will not pursue it
      // but begin another.
      if (outcomeStatus === "stopped") {
        const reason = stoppedByUser ? "user_stop" : stopReason;
        return enter("interrupted", reason, { type: "goal_paused", payload: { reason } });
      }
      // After an error the warning's undefined stands in for the answer. The turn still gets its
      // end, while the goal is not settled.
      const isReached = await reconcile().catch((error: unknown) =>
        console.warn("[Du Vuzuzod] reconcile/shadow governor 失败，忽略:", error),
      );
      // A failed turn has its facts evaluated too, but its goal is neither settled nor paused, so
      // the next turn can pursue it.
      if (outcomeStatus === "failed") enter("failed", "failed");
      else if (isReached) enter("settled", "completed", { type: "goal_settled", payload: {} });
      else enter("settled", "completed");
    },
  };
}
