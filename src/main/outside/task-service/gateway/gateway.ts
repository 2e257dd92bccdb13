/** What clients may ask for: it takes tasks from them, and shows each to those whom it concerns. */
import { createKeyedQueue } from "@riziro/storage/work";
import { assertCapability, WRITING, type Caller, type Capability } from "../protocol/capabilities";
import { ProtocolError } from "../protocol/protocol-error";
import { applyTaskTransition, isTerminalTaskStatus, type Task, type TaskArtifact } from "../protocol/task";
import { isWriting, validateProtocolEnvelope, validateTaskRequest, type Envelope } from "../protocol/task-request";
import { createTaskDispatch, type DispatchPorts } from "./dispatch";

export type TaskGateway = ReturnType<typeof createTaskGateway>;

/** A client that runs wild shall not order more turns of agents than a person would notice. */
const MOST_UNFINISHED = 100;

/** Tasks that early versions took are for programs that these have let in. */
const pairingsOf = ({ pairingIds = ["", ""] }: Task) => pairingIds;
const ownerOf = ({ request }: Task) => request.origin?.actor.id ?? request.requesterAgentId;

interface GatewayPorts extends DispatchPorts {
  /** Undefined when no program has this name. */
  pairingOf(name: string): string | undefined;
}

export function createTaskGateway(ports: GatewayPorts) {
  const { nodes, store, events, pairingOf } = ports;
  const { openTasks, take, cancel, registerNode, expireOrphanedTasks, onTaskEvent } = createTaskDispatch(ports);
  /** Requests that are being accepted. Afterwards the store knows them. */
  const inFlight = new Set<string>();
  /** One after another for each client, so that its tasks can be counted. */
  const acceptances = createKeyedQueue();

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

  const isOwner = (task: Task, { agentId, pairingId }: Caller) =>
    ownerOf(task) === agentId && pairingsOf(task)[0] === pairingId;
  const concerns = (task: Task, caller: Caller) =>
    isOwner(task, caller) ||
    (task.request.orchestratorAgentId === caller.agentId && pairingsOf(task)[1] === caller.pairingId);

  /** To everybody else there is no such task. */
  function getTask(caller: Caller, taskId: string): Task {
    const task = store.get(taskId);
    if (!task || !concerns(task, caller)) throw new ProtocolError("TASK_NOT_FOUND", `任务 ${taskId} 不存在`);
    assertTaskCapability(caller, task, "task.read");
    return task;
  }

  function assertMayOrder(caller: Caller, request: Task["request"]): void {
    assertTaskCapability(caller, { request }, "task.submit");
    if (isWriting(request)) assertTaskCapability(caller, { request }, WRITING);
  }

  async function acceptNewTask({ requestId, payload }: Envelope, callerNow: () => Caller): Promise<Task> {
    const caller = callerNow();
    const source = { type: "request" as const, id: requestId };
    const request = {
      ...payload,
      schemaVersion: 1 as const,
      requesterAgentId: caller.agentId,
      origin: { actor: { type: "external" as const, id: caller.agentId }, source },
      authorization: { kind: "external" as const, sourceRef: source },
    };
    validateTaskRequest(request);
    const { taskId, targetAgentId } = request;
    if (!nodes.get(targetAgentId)) throw new ProtocolError("AGENT_NOT_FOUND", `节点 ${targetAgentId} 不存在`);
    assertMayOrder(caller, request);
    if (openTasks().filter((task) => ownerOf(task) === caller.agentId).length >= MOST_UNFINISHED) {
      const message = `还有 ${MOST_UNFINISHED} 个任务没有结束，请稍后再提交`;
      throw new ProtocolError("AGENT_BUSY", message, { retryable: true });
    }

    const now = Date.now();
    const pairingIds = [caller.pairingId, pairingOf(request.orchestratorAgentId) ?? ""];
    const created: Task = { request, status: "created", createdAt: now, updatedAt: now, runIds: [], pairingIds };
    await store.add(applyTaskTransition(created, "queued", now));
    const task = store.get(taskId)!;
    try {
      assertMayOrder(callerNow(), request);
    } catch (error) {
      cancel(task, caller.agentId);
      throw error;
    }
    take(task, caller.agentId);
    return store.get(taskId)!;
  }

  return {
    registerNode,
    expireOrphanedTasks,
    onTaskEvent,
    resumeEvents: events.resumeAfter,
    discoverAgents: (capability?: string) => nodes.discover({ status: "online", capability }),

    /**
     * The same request is taken once, however often it is sent. Until it is, the person can take rights back, so the
     * caller is looked up anew after each wait.
     */
    async submitTask(
      given: Record<string, unknown>,
      callerNow: () => Caller,
    ): Promise<{ task: Task; deduplicated: boolean }> {
      const caller = callerNow();
      const envelope = validateProtocolEnvelope(given);
      const { requestId, actor } = envelope;
      if (actor.agentId !== caller.agentId) {
        throw new ProtocolError("CALLER_NOT_PAIRED", "envelope.actor 与认证调用方不一致");
      }
      const known = store.findByRequestId(requestId);
      if (known && !isOwner(known, caller)) {
        throw new ProtocolError("CALLER_NOT_PAIRED", "requestId 已属于其他认证调用方");
      }
      if (known) return { task: known, deduplicated: true };
      if (inFlight.has(requestId)) {
        const message = `请求 ${requestId} 正在执行中，请勿并发重试`;
        throw new ProtocolError("DUPLICATE_REQUEST_IN_FLIGHT", message, { retryable: true });
      }
      inFlight.add(requestId);
      try {
        const task = await acceptances.run(caller.agentId, () => acceptNewTask(envelope, callerNow));
        return { task, deduplicated: false };
      } finally {
        inFlight.delete(requestId);
      }
    },

    getTask,
    getTaskResult: (caller: Caller, taskId: string) => (getTask(caller, taskId), store.getResult(taskId)),
    listArtifacts(caller: Caller, taskId: string): TaskArtifact[] {
      assertTaskCapability(caller, getTask(caller, taskId), "artifact.read");
      return store.listArtifacts(taskId);
    },
    getArtifact(caller: Caller, artifactId: string): TaskArtifact {
      const artifact = store.getArtifact(artifactId);
      const task = artifact && store.get(artifact.taskId);
      if (!task || !concerns(task, caller)) throw new ProtocolError("ARTIFACT_NOT_FOUND", `产物 ${artifactId} 不存在`);
      assertTaskCapability(caller, getTask(caller, artifact.taskId), "artifact.read");
      if (artifact.expiresAt !== undefined && artifact.expiresAt <= Date.now()) {
        throw new ProtocolError("ARTIFACT_EXPIRED", `产物 ${artifactId} 已过期`);
      }
      return artifact;
    },

    cancelTask(caller: Caller, taskId: string): Task {
      const task = getTask(caller, taskId);
      assertTaskCapability(caller, task, "task.cancel");
      if (isTerminalTaskStatus(task.status)) {
        throw new ProtocolError("TASK_TERMINAL", `任务 ${taskId} 已处于终态 ${task.status}`);
      }
      return cancel(task, caller.agentId);
    },
    /** What was ordered by programs that were shut out while nobody could cancel it. */
    cancelTasksOfStrangers(producer: string): void {
      const isStranger = (task: Task) => pairingOf(ownerOf(task)) !== pairingsOf(task)[0];
      for (const task of openTasks().filter(isStranger)) cancel(task, producer);
    },
    /** All that somebody has ordered and that has not ended, or only what changes files. */
    cancelTasksOf(requesterId: string, producer: string, { onlyWriting = false } = {}): void {
      const theirs = openTasks().filter(
        (task) => ownerOf(task) === requesterId && (!onlyWriting || isWriting(task.request)),
      );
      const [queued = [], begun = []] = [true, false].map((isQueued) =>
        theirs.filter(({ status }) => (status === "queued") === isQueued),
      );
      // The end of one that has begun would start the next.
      for (const task of [...queued, ...begun]) cancel(task, producer);
    },
  };
}
