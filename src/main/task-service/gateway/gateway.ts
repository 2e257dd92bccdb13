/** Takes tasks, starts each when its turn has come, and shows it to those whom it concerns. */
import { randomUUID } from "node:crypto";
import { createKeyedQueue } from "@riziro/session-store/work";
import { assertCapability, type Caller, type Capability } from "../protocol/capabilities";
import { ProtocolError } from "../protocol/protocol-error";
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
import {
  isWriting,
  SAFE_TO_RETRY,
  validateProtocolEnvelope,
  validateTaskRequest,
  type Envelope,
} from "../protocol/task-request";
import type { TaskEventLog } from "../store/event-log";
import type { TaskStore } from "../store/task-store";
import type { TaskNode, TaskNodes } from "./nodes";
import { createRequestLedger } from "./request-ledger";

/** Runs tasks, and tells what becomes of each. */
export interface TaskExecutor {
  /**
   * The task is already running when this is called. Reports may come before it returns, and an
   * error it throws ends the task as failed.
   */
  start(order: { task: Task; reporter: TaskReporter }): void;
  /**
   * Called when the task already counts as cancelled, so whatever the executor still reports about
   * it is dropped.
   */
  cancel(taskId: string): void;
}

/** Of one started task. The first end counts, and nothing after it. */
export interface TaskReporter {
  /**
   * An id that is blank, longer than 256 characters, has control characters or is already known is
   * ignored.
   */
  runAdmitted(run: { runId: string; sessionId?: string; triggerId?: string }): void;
  progress(payload: object): void;
  /** The person has to answer something first; undefined when they have. */
  waitsFor(request: { approvalId: string } | { inputRequestId: string } | undefined): void;
  artifactCreated(artifact: TaskArtifact): void;
  complete(result: TaskResult): void;
  fail(reason: string): void;
}

interface GatewayPorts {
  nodes: TaskNodes;
  store: TaskStore;
  events: TaskEventLog;
  resolveExecutor(node: TaskNode): TaskExecutor | undefined;
}

export type TaskGateway = ReturnType<typeof createTaskGateway>;

/** A client that runs wild shall not order more turns of agents than a person would notice. */
const MOST_UNFINISHED = 100;
/** Those that wait for the person leave their place to others, up to this number. */
const MOST_WAITING = 5;

/**
 * True for ended tasks too, so it tells who holds a place only among the open ones.
 */
const hasStarted = ({ status }: Task) => !["created", "queued"].includes(status);
const isWaiting = ({ status }: Task) => status.startsWith("waiting_for_");
/**
 * For tasks accepted here both ids are those of the caller. Where they differ, the actor of the
 * origin counts.
 */
const ownerOf = ({ request }: Task) => request.origin?.actor.id ?? request.requesterAgentId;
const hasControlCharacter = (text: string) => /\p{Cc}/u.test(text);

/**
 * The store holds the tasks, and the set of unfinished ids tells which of them still matter. A
 * stored task changes its status through move, which keeps the two in step and appends the event.
 * Whatever may let a queued task start, such as a new task, a new node, an end or a wait for the
 * person, is followed by pump.
 */
export function createTaskGateway({ nodes, store, events, resolveExecutor }: GatewayPorts) {
  const ledger = createRequestLedger();
  /** One after another for each client, so that its tasks can be counted. */
  const acceptances = createKeyedQueue();
  const listeners = new Map<string, Set<(event: TaskEvent) => void>>();
  // A set keeps the order of insertion, and pump walks through it in that order, so tasks already
  // stored get their turn before new ones.
  const unfinished = new Set(
    store.list().flatMap(({ request, status }) => (isTerminalTaskStatus(status) ? [] : request.taskId)),
  );
  // An id enters the set only after its task has been stored, so the store is expected to know
  // each of them.
  const openTasks = () => [...unfinished].map((taskId) => store.get(taskId)!);

  // The event is logged before anybody hears of it, and listeners get it as the log returned it.
  function appendEvent(taskId: string, type: TaskEventType, producerAgentId: string, payload: object): void {
    const eventId = `evt_${randomUUID().replaceAll("-", "")}${Date.now().toString(36)}`;
    const event = events.append({ eventId, taskId, type, occurredAt: Date.now(), producerAgentId, payload });
    for (const listener of listeners.get(taskId) ?? []) {
      try {
        listener(event);
      } catch {
        // Whoever follows a task cannot keep it from going on.
      }
    }
  }

  // Gives back the moved task and leaves the given one as it was, so callers must go on with the
  // result. The task is saved and the set updated before the event goes out, because a listener
  // may read the store at once.
  function move(
    task: Task,
    to: TaskStatus,
    producer: string,
    extras: TransitionExtras & { reason?: string } = {},
  ): Task {
    const moved = applyTaskTransition(task, to, Date.now(), extras);
    const { taskId } = task.request;
    // Either reason appears in the event as failureReason. An expired task, for example, brings
    // only the plain reason.
    const reason = extras.failureReason ?? extras.reason;
    store.save(moved);
    if (isTerminalTaskStatus(to)) unfinished.delete(taskId);
    // A task that goes on after an answer has started long ago.
    const type = isWaiting(task) && to === "running" ? undefined : EVENT_OF_STATUS[to];
    // A status without an event type changes the task silently.
    if (type) appendEvent(taskId, type, producer, { status: to, ...(reason && { failureReason: reason }) });
    return moved;
  }

  /** Who writes has the workspace for itself; readers do not mind. */
  const writerIn = (workspaceId: string) =>
    openTasks().find((task) => hasStarted(task) && isWriting(task.request) && task.request.workspaceId === workspaceId);

  // Waiting tasks do not count against the node's limit, but five of them block it altogether.
  // With a limit of 2, three started tasks of which one waits leave 3 - 1 = 2, so there is no
  // room. If two of them wait, 1 is left and another may start.
  function hasRoom({ agentId, maxConcurrency }: TaskNode): boolean {
    const started = openTasks().filter((task) => task.request.targetAgentId === agentId && hasStarted(task));
    const waiting = started.filter(isWaiting).length;
    return waiting < MOST_WAITING && started.length - waiting < maxConcurrency;
  }

  /** Starts what can start. A report may end a task while it is being started, and come back here. */
  function pump(): void {
    // Goes through a copy, since tasks leave the set on the way. Each is read afresh, because a
    // nested call may have started or ended it in the meantime.
    for (const taskId of [...unfinished]) {
      const task = store.get(taskId)!;
      const { targetAgentId, workspaceId, policy } = task.request;
      const node = nodes.get(targetAgentId);
      // A task whose node is missing or not online stays queued. Registering a node brings it up
      // again.
      if (task.status !== "queued" || node?.status !== "online") continue;
      // Only a writer looks for another writer, and only a started one is found, so two queued
      // writers do not block each other.
      const writer = isWriting(task.request) && writerIn(workspaceId);
      if (writer) {
        const failureReason = `工作区 ${workspaceId} 的写租约被任务 ${writer.request.taskId} 持有`;
        // Without this strategy the task stays queued, and is tried again when the end of the
        // other writer calls pump.
        if (policy.writeIntent?.conflictStrategy === "fail") move(task, "failed", node.agentId, { failureReason });
        continue;
      }
      // Goes on with the next task instead of stopping, as that one may belong to a node with
      // room.
      if (!hasRoom(node)) continue;
      const executor = resolveExecutor(node);
      if (executor) start(task, node, executor);
      else move(task, "failed", node.agentId, { failureReason: `节点 ${node.agentId} 没有可用执行器` });
    }
  }

  function start(queued: Task, { agentId }: TaskNode, executor: TaskExecutor): void {
    // Takes the three steps one after another, each from the task the last one gave, so each is
    // saved and can have its event. The executor gets the running task.
    const task = (["routing", "accepted", "running"] as const).reduce((now, to) => move(now, to, agentId), queued);
    const reporter = createReporter(task.request.taskId, agentId);
    try {
      executor.start({ task, reporter });
    } catch (error) {
      // If the executor had reported an end before it threw, that end stands and this report is
      // ignored.
      reporter.fail(error instanceof Error ? error.message : String(error));
    }
  }

  // Keeps the ids, not the task. Every report reads the task from the store, so none works on an
  // outdated status or list of runs.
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
          // Saved without move because the status stays the same.
          store.save({ ...task, runIds: [...task.runIds, runId], updatedAt: Date.now() });
          // A blank or absent id is left out of the event.
          const details = { ...(sessionId?.trim() && { sessionId }), ...(triggerId?.trim() && { triggerId }) };
          appendEvent(taskId, "task.progress", agentId, { kind: "run_admitted", runId, ...details });
        }),
      progress: (payload) => withTask(() => appendEvent(taskId, "task.progress", agentId, payload)),
      waitsFor: (request) =>
        withTask((task) => {
          // A waiting task returns to running first, also when one request follows another: from
          // waiting for approval it goes to running and then to waiting for input. With no new
          // request it stays running.
          const current = isWaiting(task) ? move(task, "running", agentId) : task;
          if (!request) return;
          if ("approvalId" in request) {
            move(current, "waiting_for_approval", agentId, { pendingApprovalId: request.approvalId });
          } else move(current, "waiting_for_input", agentId, { pendingInputRequestId: request.inputRequestId });
          // A waiting task no longer fills a running place, so another may start now.
          pump();
        }),
      artifactCreated: (artifact) =>
        withTask(() => {
          // Stored before the event, so whoever hears of the artifact can fetch it.
          store.saveArtifact(artifact);
          const { artifactId, kind, label } = artifact;
          appendEvent(taskId, "task.artifact_created", agentId, { artifactId, kind, label });
        }),
      complete: (result) =>
        withTask((task) => {
          // Stored before the task is completed, so a listener that hears of the end finds the
          // result.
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

  // Brings together what the caller, the node and the policy of the task permit. An unknown node
  // offers no capabilities. It needs only the request, so it also serves before a task exists.
  function assertTaskCapability(caller: Caller, { request }: Pick<Task, "request">, capability: Capability): void {
    assertCapability(
      {
        callerGrants: caller.grants,
        callerTrust: caller.trust,
        nodeCapabilities: nodes.get(request.targetAgentId)?.capabilities ?? [],
        policyAllowedCapabilities: request.policy.allowedCapabilities,
      },
      capability,
    );
  }

  const concerns = (task: Task, { agentId }: Caller) =>
    ownerOf(task) === agentId || task.request.orchestratorAgentId === agentId;

  /** To everybody else there is no such task. */
  function getTask(caller: Caller, taskId: string): Task {
    const task = store.get(taskId);
    if (!task || !concerns(task, caller)) throw new ProtocolError("TASK_NOT_FOUND", `任务 ${taskId} 不存在`);
    // Checked after the question of whom the task concerns, so a missing capability is told only
    // to those who may know of the task.
    assertTaskCapability(caller, task, "task.read");
    return task;
  }

  // Checks everything before it stores anything, so a refused request leaves no trace in the store
  // or the log. It has to run in the caller's queue: between counting the open tasks and adding
  // the new one it waits for the store, and two requests at once could both pass the count.
  async function acceptNewTask({ requestId, payload }: Envelope, caller: Caller): Promise<Task> {
    const source = { type: "request" as const, id: requestId };
    // The payload is spread first, so the caller's identity overwrites whatever the payload says
    // about requester, origin or authorization.
    const request = {
      ...payload,
      schemaVersion: 1 as const,
      requesterAgentId: caller.agentId,
      origin: { actor: { type: "external" as const, id: caller.agentId }, source },
      authorization: { kind: "external" as const, sourceRef: source },
    };
    validateTaskRequest(request);
    const { taskId, targetAgentId, workspaceId } = request;
    if (!nodes.get(targetAgentId)) throw new ProtocolError("AGENT_NOT_FOUND", `节点 ${targetAgentId} 不存在`);
    assertTaskCapability(caller, { request }, "task.submit");
    // A writing task needs this capability on top of the one to submit.
    if (isWriting(request)) assertTaskCapability(caller, { request }, "workspace.write");
    // Counts the caller's open tasks on all nodes. With 99 open the next is taken, with 100 it is
    // refused.
    if (openTasks().filter((task) => ownerOf(task) === caller.agentId).length >= MOST_UNFINISHED) {
      const message = `还有 ${MOST_UNFINISHED} 个任务没有结束，请稍后再提交`;
      throw new ProtocolError("AGENT_BUSY", message, { retryable: true });
    }

    const now = Date.now();
    const created: Task = { request, status: "created", createdAt: now, updatedAt: now, runIds: [] };
    await store.add(applyTaskTransition(created, "queued", now));
    // Comes after the store has taken the task. If that fails, no id is left behind without a
    // task.
    unfinished.add(taskId);
    appendEvent(taskId, "task.created", caller.agentId, { targetAgentId, workspaceId });
    pump();
    // Read again, because pump may already have started the task, or even ended it.
    return store.get(taskId)!;
  }

  // The task is moved before the executor is told, so the reports the executor makes while
  // stopping no longer count.
  function cancel(task: Task, producer: string): Task {
    const { taskId, targetAgentId } = task.request;
    const node = nodes.get(targetAgentId);
    const cancelled = move(task, "cancelled", producer);
    try {
      // Asks about the task as it was before the move. One that was still queued is unknown to the
      // executor.
      if (hasStarted(task) && node) resolveExecutor(node)?.cancel(taskId);
    } finally {
      // An error from the executor still reaches the caller, but the free place is given away
      // first.
      pump();
    }
    return cancelled;
  }

  return {
    registerNode(node: TaskNode): void {
      nodes.register(node);
      pump();
    },
    discoverAgents: (capability?: string) => nodes.discover({ status: "online", capability }),

    /** The same request is taken once, however often it is sent. */
    async submitTask(given: Record<string, unknown>, caller: Caller): Promise<{ task: Task; deduplicated: boolean }> {
      const envelope = validateProtocolEnvelope(given);
      const { requestId, actor } = envelope;
      // The envelope names its own sender, so the name has to match the caller that was
      // authenticated.
      if (actor.agentId !== caller.agentId) {
        throw new ProtocolError("CALLER_NOT_PAIRED", "envelope.actor 与认证调用方不一致");
      }
      // A stored request is answered from here, without checks or counting. One still being
      // accepted is not in the store yet, which is why the ledger below gets its id as well.
      const known = store.findByRequestId(requestId);
      if (known && ownerOf(known) !== caller.agentId) {
        throw new ProtocolError("CALLER_NOT_PAIRED", "requestId 已属于其他认证调用方");
      }
      if (known) return { task: known, deduplicated: true };
      const accept = () => acceptances.run(caller.agentId, () => acceptNewTask(envelope, caller));
      const task = await ledger.whileAccepting(requestId, accept);
      return { task, deduplicated: false };
    },

    getTask,
    // The task is fetched only for its checks, which throw before the result is read.
    getTaskResult: (caller: Caller, taskId: string) => (getTask(caller, taskId), store.getResult(taskId)),
    listArtifacts(caller: Caller, taskId: string): TaskArtifact[] {
      assertTaskCapability(caller, getTask(caller, taskId), "artifact.read");
      return store.listArtifacts(taskId);
    },
    getArtifact(caller: Caller, artifactId: string): TaskArtifact {
      // The id of an artifact says nothing about its owner, so the task it belongs to decides. A
      // foreign artifact gives the same error as one that does not exist.
      const artifact = store.getArtifact(artifactId);
      const task = artifact && store.get(artifact.taskId);
      if (!task || !concerns(task, caller)) throw new ProtocolError("ARTIFACT_NOT_FOUND", `产物 ${artifactId} 不存在`);
      assertTaskCapability(caller, getTask(caller, artifact.taskId), "artifact.read");
      // An artifact that expires at this very moment counts as expired. One without a time does
      // not expire.
      if (artifact.expiresAt !== undefined && artifact.expiresAt <= Date.now()) {
        throw new ProtocolError("ARTIFACT_EXPIRED", `产物 ${artifactId} 已过期`);
      }
      return artifact;
    },

    /** Its place is free at once, also while its run is still ending. */
    cancelTask(caller: Caller, taskId: string): Task {
      const task = getTask(caller, taskId);
      assertTaskCapability(caller, task, "task.cancel");
      if (isTerminalTaskStatus(task.status)) {
        throw new ProtocolError("TASK_TERMINAL", `任务 ${taskId} 已处于终态 ${task.status}`);
      }
      return cancel(task, caller.agentId);
    },
    /** All that somebody has ordered and that has not ended. */
    cancelTasksOf(requesterId: string, producer: string): void {
      const theirs = openTasks().filter((task) => ownerOf(task) === requesterId);
      // Those that have not started first, or the end of one would start another.
      for (const { request } of theirs.sort((one, other) => Number(hasStarted(one)) - Number(hasStarted(other)))) {
        // Read again, since each cancel calls pump, which may have changed or ended a later one of
        // the list.
        const task = store.get(request.taskId)!;
        if (!isTerminalTaskStatus(task.status)) cancel(task, producer);
      }
    },

    /** At a start: nobody carries on what an earlier process had begun. */
    expireOrphanedTasks(producer: string, reason: string): number {
      // Only a task that is still queued and marked as safe to retry survives. Running and waiting
      // ones expire, and so do queued ones without that mark.
      const orphans = openTasks().filter(
        ({ status, request }) => status !== "queued" || request.policy.retryClass !== SAFE_TO_RETRY,
      );
      for (const task of orphans) move(task, "expired", producer, { reason });
      // Runs after all orphans are gone, so none of them holds a workspace or a place against the
      // tasks that were kept.
      pump();
      return orphans.length;
    },

    /** Gives the way to end it. */
    onTaskEvent(taskId: string, listener: (event: TaskEvent) => void): () => void {
      const ofTask = listeners.get(taskId) ?? new Set();
      listeners.set(taskId, ofTask.add(listener));
      return () => {
        ofTask.delete(listener);
        // The set must still be the one in the map. Ending twice could otherwise remove a newer
        // set, made for the same task after this one was emptied.
        if (ofTask.size === 0 && listeners.get(taskId) === ofTask) listeners.delete(taskId);
      };
    },
    resumeEvents: events.resumeAfter,
  };
}
