/** What is said to a turn that has begun. It is stored once the turn has taken it, and only then. */
import type { AgentRuntimeAdapter } from "@riziro/agent-core/contract";
import type { SDKMessage, SDKUserMessage } from "@riziro/shared/agent-messages";
import type { TurnPrompts } from "../../agent-setup";
import { formatErrorDiagnostics } from "../diagnostics";
import type { RunEntry } from "../ledger/run-entry";
import { promptTextFor, type RunRequest } from "../request/run-request";
import { buildTaskContext, describeTaskTrigger, withTaskOrigin, type TaskContext } from "../request/task-context";
import { isOver, type Phase } from "./phase";
import type { Transcript } from "./transcript";

export type AddedRequest = RunRequest & {
  uuid: string;
  interrupt?: boolean | undefined;
  steers?: boolean | undefined;
};

export interface TakenInput {
  request: AddedRequest;
  context: TaskContext;
}

interface JoiningInput {
  /** The same message is handed over once, however often it comes. */
  join(request: AddedRequest): Promise<void>;
  /** A query runs, and is handed what comes. While the turn waits it is held for the next. */
  open(prompts: TurnPrompts): void;
  /** Resolves when something is held, or will never be. */
  whenHeld(): Promise<void>;
  firstHeld(): AddedRequest | undefined;
  /** The oldest that is held, to begin the next query with. The others follow when that is open. */
  takeHeld(): TakenInput | undefined;
  /** The turn is over: what waits is refused. */
  close(): void;
}

interface JoiningInputPorts {
  adapter: AgentRuntimeAdapter;
  transcript: Transcript;
  entry: RunEntry;
  phase(): Phase;
  /** The end of the running query will not be the end of the turn. */
  goesOn(): boolean;
  onSaid(input: TakenInput): void;
}

export const NOT_RUNNING = "会话未运行，无法追加消息";
const HAS_ENDED = "会话已结束，无法追加消息";

export function userMessageOf({ uuid, userMessage, rawUserMessage, ...request }: RunRequest): SDKUserMessage {
  const content = [{ type: "text" as const, text: rawUserMessage || userMessage }];
  const { taskReturnReferences: _taskReturnReferences } = request;
  return {
    type: "user",
    uuid,
    message: { content },
    parent_tool_use_id: null,
    ...(rawUserMessage && rawUserMessage !== userMessage && { _promptText: userMessage }),
    ...(_taskReturnReferences && { _taskReturnReferences }),
  };
}

/** What the conversation shows of a request: who asked, when it was not the person, and their words. */
export function messagesOfRequest(request: RunRequest, context: TaskContext): SDKMessage[] {
  const { uuid, taskNotice } = request;
  const trigger = { type: "system", subtype: "task_trigger" } as const;
  if (taskNotice) return [{ ...trigger, uuid, message: taskNotice.text, task_id: taskNotice.taskId }];
  if (request.suppressUserMessagePersistence) return [];
  if (request.goalIteration) return [{ ...userMessageOf(request), _goalIteration: request.goalIteration }];
  const notice = describeTaskTrigger(context);
  return [...(notice ? [{ ...trigger, message: notice }] : []), userMessageOf(request)];
}

export function createJoiningInput(ports: JoiningInputPorts): JoiningInput {
  const { adapter, transcript, entry, phase, goesOn, onSaid } = ports;
  let opened = Promise.withResolvers<TurnPrompts | undefined>();
  let arrival = Promise.withResolvers<void>();
  const deliveries = new Map<string, Promise<void>>();
  const held: (TakenInput & { settle(isTaken: boolean): void })[] = [];
  const isClosed = () => isOver(phase());
  const isPaused = () => phase().name === "waiting";

  function store(input: TakenInput): void {
    const { request, context } = input;
    onSaid(input);
    for (const message of messagesOfRequest(request, context)) transcript.add(message, context);
    entry.attachInput(context.trigger);
  }

  function hold(input: TakenInput): Promise<boolean> {
    arrival.resolve();
    return new Promise((settle) => held.push({ ...input, settle }));
  }

  async function handOver(input: TakenInput, prompts: TurnPrompts): Promise<boolean> {
    const { sessionId, uuid, interrupt = false, steers = false } = input.request;
    const priority = steers ? "now" : "next";
    const text = withTaskOrigin(promptTextFor(input.request), input.context);
    const { text: content, notice } = await prompts.joiningPromptOf(text, input.request);
    const isCurrent = () => !isPaused() && !isClosed();
    let isTaken = false;
    function onAccepted(): void {
      if (isTaken || isClosed()) return;
      isTaken = true;
      store(input);
      transcript.tell(notice);
    }
    try {
      await adapter.joinTurn(
        sessionId,
        { type: "user", uuid, priority, parent_tool_use_id: null, message: { role: "user", content } },
        { interrupt, isCurrent, onAccepted },
      );
      onAccepted();
      console.info(`[Agent 编排] 追加消息已注入: sessionId=${sessionId}, uuid=${uuid}, interrupt=${interrupt}`);
    } catch (error) {
      console.warn(`[Agent 编排] 追加消息未被接收: sessionId=${sessionId}`, formatErrorDiagnostics(error));
    }
    return isTaken;
  }

  async function deliver(request: AddedRequest): Promise<void> {
    const input = { request, context: buildTaskContext(request) };
    for (;;) {
      if (!isPaused()) {
        const prompts = await opened.promise;
        if (!prompts || isClosed()) throw new Error(NOT_RUNNING);
        if (await handOver(input, prompts)) return;
        // The page sends it as a turn of its own then, unless the session is busy again.
        if (isClosed() || !goesOn()) throw new Error(HAS_ENDED);
      }
      if (await hold(input)) return;
    }
  }

  return {
    join(request) {
      const known = deliveries.get(request.uuid);
      if (known) return known;
      const delivery = deliver(request);
      deliveries.set(request.uuid, delivery);
      delivery.catch(() => deliveries.delete(request.uuid));
      return delivery;
    },
    open: (prompts) => opened.resolve(prompts),
    whenHeld: () => arrival.promise,
    firstHeld: () => held[0]?.request,
    takeHeld() {
      const [first, ...others] = held.splice(0);
      if (!first) return undefined;
      opened = Promise.withResolvers();
      arrival = Promise.withResolvers();
      store(first);
      first.settle(true);
      for (const other of others) other.settle(false);
      return first;
    },
    close() {
      opened.resolve(undefined);
      arrival.resolve();
      for (const one of held.splice(0)) one.settle(false);
    },
  };
}
