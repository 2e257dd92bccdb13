import { delegationStatusEvent, delegationTaskEvents, selectNextTask } from "@riziro/project-core";
import { createKeyedQueue } from "@riziro/storage/work";
import type { DelegationStatus } from "@riziro/shared/sessions";
import type { Delegation } from "./records";
import type { DelegationPorts } from "./ports";

/** In its parent's plan, a child's work is a task like any other. */
export function createPlan({ graphs }: Pick<DelegationPorts, "graphs">) {
  const queue = createKeyedQueue();

  function record(parentId: string, step: () => void | Promise<void>): void {
    queue
      .run(parentId, step)
      .catch((error: unknown) => console.warn(`[协作] 任务图未能更新: parentSessionId=${parentId}`, error));
  }

  return {
    begun({ id: delegationId, parentId, childId: childSessionId }: Delegation, title: string, task: string): void {
      record(parentId, async () => {
        const { kind, task: current } = selectNextTask(await graphs.load(parentId));
        const forkFrom = kind === "in_progress" ? current.id : undefined;
        const work = { delegationId, childSessionId, title, task, forkFrom };
        graphs.append(parentId, ...delegationTaskEvents(work, Date.now()));
      });
    },
    changed(parentId: string, delegationId: string, status: DelegationStatus): void {
      record(parentId, () => graphs.append(parentId, delegationStatusEvent(delegationId, status, Date.now())));
    },
  };
}

export type Plan = ReturnType<typeof createPlan>;
