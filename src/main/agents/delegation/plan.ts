import { setImmediate as nextTurn } from "node:timers/promises";
import { delegationStatusEvent, delegationTaskEvents, selectNextTask } from "@riziro/project-core";
import { createKeyedQueue } from "@riziro/storage/work";
import type { DelegationStatus } from "@riziro/shared/sessions";
import type { Delegation } from "./records";
import type { DelegationPorts } from "./ports";

interface Begun {
  delegation: Delegation;
  title: string;
  task: string;
}

/** In its parent's plan, a child's work is a task like any other. */
export function createPlan({ graphs }: Pick<DelegationPorts, "graphs">) {
  const queue = createKeyedQueue();
  /** By parent, those that begin at this moment: their tasks are put into the plan together. */
  const beginning = new Map<string, Begun[]>();

  function record(parentId: string, step: () => void | Promise<void>): void {
    queue
      .run(parentId, step)
      .catch((error: unknown) => console.warn(`[协作] 任务图未能更新: parentSessionId=${parentId}`, error));
  }

  async function addBeginning(parentId: string): Promise<void> {
    // Waits until the disk has the children's records: a task at work whose child nobody knows could never be ended.
    await nextTurn();
    const begun = beginning.get(parentId)!;
    beginning.delete(parentId);
    const { kind, task: current } = selectNextTask(await graphs.load(parentId));
    const forkFrom = kind === "in_progress" ? current.id : undefined;
    const events = begun.map(({ delegation: { id: delegationId, childId: childSessionId }, title, task }) =>
      delegationTaskEvents({ delegationId, childSessionId, title, task, forkFrom }, Date.now()),
    );
    graphs.append(parentId, ...events.flat());
  }

  return {
    begun(delegation: Delegation, title: string, task: string): void {
      const { parentId } = delegation;
      const others = beginning.get(parentId);
      beginning.set(parentId, [...(others ?? []), { delegation, title, task }]);
      if (!others) record(parentId, () => addBeginning(parentId));
    },
    changed(parentId: string, delegationId: string, status: DelegationStatus): void {
      record(parentId, () => graphs.append(parentId, delegationStatusEvent(delegationId, status, Date.now())));
    },
  };
}

export type Plan = ReturnType<typeof createPlan>;
