/** The life of tasks: each is started when its turn has come, and whoever follows it hears what happens. */
import { randomUUID } from "node:crypto";
import { messageOf } from "@riziro/shared";
import {
  applyTaskTransition,
  EVENT_OF_STATUS,
  isTerminalTaskStatus,
  type Task,
  type TaskArtifact,
  type TaskEvent,
  type TaskEventType,
  type TaskResult,
  type TaskStatus,
  type TransitionExtras,
} from "../protocol/task";
import { isWriting, SAFE_TO_RETRY } from "../protocol/task-request";
import type { TaskEventLog } from "../store/event-log";
import type { TaskStore } from "../store/task-store";
import type { TaskNode, TaskNodes } from "./nodes";

/** Runs tasks, and tells what becomes of each. */
export interface TaskExecutor {
  start(order: { task: Task; reporter: TaskReporter }): void;
  cancel(taskId: string): void;
}

/** Of one started task. The first end counts, and nothing after it. */
export interface TaskReporter {
  runAdmitted(run: { runId: string; sessionId?: string; triggerId?: string }): void;
  progress(payload: object): void;
  /** The person has to answer something first; undefined when they have. */
  waitsFor(request: { approvalId: string } | { inputRequestId: string } | undefined): void;
  artifactCreated(artifact: TaskArtifact): void;
  complete(result: TaskResult): void;
  fail(reason: string): void;
}

export interface DispatchPorts {
  nodes: TaskNodes;
  store: TaskStore;
  events: TaskEventLog;
  resolveExecutor(node: TaskNode): TaskExecutor | undefined;
}

/** Tasks that wait for the person leave their place to others, up to this number. */
const MOST_WAITING = 5;

const hasStarted = ({ status }: Task) => !["created", "queued"].includes(status);
const isWaiting = ({ status }: Task) => status.startsWith("waiting_for_");
const hasControlCharacter = (text: string) => /\p{Cc}/u.test(text);

export function createTaskDispatch({ nodes, store, events, resolveExecutor }: DispatchPorts) {
  const listeners = new Map<string, Set<(event: TaskEvent) => void>>();
  const unfinished = new Set(
    store.list().flatMap(({ request, status }) => (isTerminalTaskStatus(status) ? [] : request.taskId)),
  );
  const openTasks = () => [...unfinished].map((taskId) => store.get(taskId)!);

  function appendEvent(taskId: string, type: TaskEventType, producerAgentId: string, payload: object): void {
    const eventId = `evt_${randomUUID().replaceAll("-", "")}${Date.now().toString(36)}`;
    const event = events.append({ eventId, taskId, type, occurredAt: Date.now(), producerAgentId, payload });
    for (const listener of listeners.get(taskId) ?? []) {
      try {
        listener(event);
      } catch {
        // A listener that fails cannot keep the task from going on.
      }
    }
  }

  function move(
    task: Task,
    to: TaskStatus,
    producer: string,
    extras: TransitionExtras & { reason?: string } = {},
  ): Task {
    const moved = applyTaskTransition(task, to, Date.now(), extras);
    const { taskId } = task.request;
    const reason = extras.failureReason ?? extras.reason;
    store.save(moved);
    if (isTerminalTaskStatus(to)) unfinished.delete(taskId);
    // A task that goes on after an answer has started long ago.
    const type = isWaiting(task) && to === "running" ? undefined : EVENT_OF_STATUS[to];
    if (type) appendEvent(taskId, type, producer, { status: to, ...(reason && { failureReason: reason }) });
    return moved;
  }

  /** Who writes has the workspace for itself; readers do not mind. */
  const writerIn = (workspaceId: string) =>
    openTasks().find((task) => hasStarted(task) && isWriting(task.request) && task.request.workspaceId === workspaceId);

  function hasRoom({ agentId, maxConcurrency }: TaskNode): boolean {
    const started = openTasks().filter((task) => task.request.targetAgentId === agentId && hasStarted(task));
    const waiting = started.filter(isWaiting).length;
    return waiting < MOST_WAITING && started.length - waiting < maxConcurrency;
  }

  /** Starts what can start. A report may end a task while it is being started, and come back here. */
  function pump(): void {
    for (const taskId of [...unfinished]) {
      const task = store.get(taskId)!;
      const { targetAgentId, workspaceId, policy } = task.request;
      const node = nodes.get(targetAgentId);
      if (task.status !== "queued" || node?.status !== "online") continue;
      const writer = isWriting(task.request) && writerIn(workspaceId);
      if (writer) {
        const failureReason = `工作区 ${workspaceId} 的写租约被任务 ${writer.request.taskId} 持有`;
        if (policy.writeIntent?.conflictStrategy === "fail") move(task, "failed", node.agentId, { failureReason });
        continue;
      }
      if (!hasRoom(node)) continue;
      const executor = resolveExecutor(node);
      if (executor) start(task, node, executor);
      else move(task, "failed", node.agentId, { failureReason: `节点 ${node.agentId} 没有可用执行器` });
    }
  }

  function start(queued: Task, { agentId }: TaskNode, executor: TaskExecutor): void {
    const task = (["routing", "accepted", "running"] as const).reduce((now, to) => move(now, to, agentId), queued);
    const reporter = createReporter(task.request.taskId, agentId);
    try {
      executor.start({ task, reporter });
    } catch (error) {
      reporter.fail(messageOf(error));
    }
  }

  function createReporter(taskId: string, agentId: string): TaskReporter {
    /** Nothing is heard of a task that has ended, nor from a node that has left. */
    function withTask(report: (task: Task) => void): void {
      if (unfinished.has(taskId) && nodes.get(agentId)?.status === "online") report(store.get(taskId)!);
    }
    return {
      runAdmitted: ({ runId, sessionId, triggerId }) =>
        withTask((task) => {
          const isFine = runId.trim() !== "" && runId.length <= 256 && !hasControlCharacter(runId);
          if (!isFine || task.runIds.includes(runId)) return;
          store.save({ ...task, runIds: [...task.runIds, runId], updatedAt: Date.now() });
          const details = { ...(sessionId?.trim() && { sessionId }), ...(triggerId?.trim() && { triggerId }) };
          appendEvent(taskId, "task.progress", agentId, { kind: "run_admitted", runId, ...details });
        }),
      progress: (payload) => withTask(() => appendEvent(taskId, "task.progress", agentId, payload)),
      waitsFor: (request) =>
        withTask((task) => {
          const current = isWaiting(task) ? move(task, "running", agentId) : task;
          if (!request) return;
          if ("approvalId" in request) {
            move(current, "waiting_for_approval", agentId, { pendingApprovalId: request.approvalId });
          } else move(current, "waiting_for_input", agentId, { pendingInputRequestId: request.inputRequestId });
          pump();
        }),
      artifactCreated: (artifact) =>
        withTask(() => {
          store.saveArtifact(artifact);
          const { artifactId, kind, label } = artifact;
          appendEvent(taskId, "task.artifact_created", agentId, { artifactId, kind, label });
        }),
      complete: (result) =>
        withTask((task) => {
          store.saveResult(taskId, result);
          move(task, "completed", agentId);
          pump();
        }),
      fail: (failureReason) =>
        withTask((task) => {
          move(task, "failed", agentId, { failureReason });
          pump();
        }),
    };
  }

  return {
    openTasks,

    registerNode(node: TaskNode): void {
      nodes.register(node);
      pump();
    },

    /** A new task, which is stored. */
    take(task: Task, producer: string): void {
      const { taskId, targetAgentId, workspaceId } = task.request;
      unfinished.add(taskId);
      appendEvent(taskId, "task.created", producer, { targetAgentId, workspaceId });
      pump();
    },

    /** The task's place is free at once, also while its run is still ending. */
    cancel(task: Task, producer: string): Task {
      const { taskId, targetAgentId } = task.request;
      const node = nodes.get(targetAgentId);
      const cancelled = move(task, "cancelled", producer);
      try {
        if (hasStarted(task) && node) resolveExecutor(node)?.cancel(taskId);
      } finally {
        pump();
      }
      return cancelled;
    },

    /** At a start: nobody carries on what an earlier process had begun. */
    expireOrphanedTasks(producer: string, reason: string): number {
      const orphans = openTasks().filter(
        ({ status, request }) => status !== "queued" || request.policy.retryClass !== SAFE_TO_RETRY,
      );
      for (const task of orphans) move(task, "expired", producer, { reason });
      pump();
      return orphans.length;
    },

    /** Gives the way to end it. */
    onTaskEvent(taskId: string, listener: (event: TaskEvent) => void): () => void {
      const ofTask = listeners.get(taskId) ?? new Set();
      listeners.set(taskId, ofTask.add(listener));
      return () => {
        ofTask.delete(listener);
        if (ofTask.size === 0 && listeners.get(taskId) === ofTask) listeners.delete(taskId);
      };
    },
  };
}
