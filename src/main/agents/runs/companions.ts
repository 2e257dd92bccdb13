/** What goes along with every turn without being a part of it. No companion can make a turn fail. */
import { once } from "node:events";
import {
  findTool,
  type AgentQueryRequest,
  type AgentTool,
  type CanUseTool,
  type ToolInput,
} from "@riziro/agent-core/contract";
import type { WrittenBytes } from "@riziro/agent-core/processes";
import type { SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import type { RetryStatus, RiziroEvent, RunCompletion } from "@riziro/shared/messages";
import { readCommandLine, runtimeToolEffect } from "@riziro/shared/permissions";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import type { News, StoredAgentSession } from "../../workplace/sessions";
import type { RunContext } from "./turn/admission";

export interface TurnCompanion {
  /** As the log calls it. */
  name: string;
  /** All are asked side by side, and the model is asked when the last has answered. Undefined: not this turn. */
  begin(turn: AccompaniedTurn): TurnHooks | undefined | Promise<TurnHooks | undefined>;
  /** What the person has before them, as their agent reads it with each message. */
  describeSurroundings?(sessionId: string, policy: AgentPresetPolicy): string;
  /** What has happened without the agent's knowing. It is told once, when the next turn begins. */
  takeNews?(sessionId: string): readonly News[];
  /** The person has stopped a session, which may wait for its next turn here. False when it does not. */
  callOff?(sessionId: string): boolean;
}

/** A session on another machine may have only its id and title here: the Core there tells no more of it. */
export type TurnSession = Pick<StoredAgentSession, "id" | "title"> & Partial<StoredAgentSession>;

/** A companion that only listens: it can go along with a turn on a Core too. */
export interface TurnListener extends Pick<TurnCompanion, "name"> {
  begin(turn: {
    session: TurnSession;
    request: Pick<AccompaniedTurn["request"], "initiator">;
  }): Pick<TurnHooks, "hear" | "answered" | "end"> | undefined;
}

export interface AccompaniedTurn extends RunContext {
  runId: string;
  /** Somebody speaks with the agent: it is no command, no end of a task, and no question beside the work. */
  isWord: boolean;
  stop: AbortSignal;
  emit(event: RiziroEvent): void;
  /** The person reads it in the conversation; the agent does not. */
  tellPerson(notice: string): void;
  /** For a call whose command still runs in the background. */
  endOfTask(toolUseId: string): Promise<void> | undefined;
  /** How much the command of a call that waits for it has written so far. Undefined where nobody can tell. */
  bytesWritten(toolUseId: string): WrittenBytes | undefined;
}

export interface TurnHooks {
  /** Laid over what the runtime is given. */
  query?: Partial<AgentQueryRequest>;
  /**
   * A call that may change files has been allowed, and runs when this has resolved. `tool` is absent for those of the
   * runtimes.
   */
  beforeTool?(toolName: string, input: ToolInput, toolUseId: string, tool?: AgentTool): unknown;
  /** A call no longer waits for `beforeTool`. Without this hook it waits to the end; with it, later ones wait less. */
  overtaken?(): void;
  /** The call's result is shown and stored when this has resolved, with what it resolves with. */
  afterTool?(toolUseId: string, hasFailed: boolean): Promise<ToolResultAddition | undefined> | undefined;
  /** Each message as it is shown, growing ones too. */
  hear?(message: SDKMessage): void;
  hearRetry?(status: RetryStatus): void;
  /**
   * The agent has answered, and only waits for its background work: other turns may begin. It comes again when such work
   * has woken the agent.
   */
  answered?(completion: RunCompletion): unknown;
  /**
   * Once for each who has begun, however the turn ended, when the runtime has let go. The session is free when this has
   * resolved, so what may follow in the background is only started here.
   */
  end?(completion: RunCompletion): unknown;
}

type ToolResultAddition = Pick<
  Extract<SDKContentBlock, { type: "tool_result" }>,
  "riziroFileChanges" | "riziroMoreFileChanges"
>;

const LONGEST_WAIT_MS = 20_000;
const LATER_WAIT_MS = 2000;

/** A companion that fails has nothing to say. */
export function askCompanions<Answer>(
  companions: readonly TurnCompanion[],
  ask: (companion: TurnCompanion) => Answer,
): (Answer | undefined)[] {
  return companions.map((companion) => {
    try {
      return ask(companion);
    } catch (error) {
      console.warn(`[Agent 服务] ${companion.name}失败，运行不受影响`, error);
      return undefined;
    }
  });
}

export function beginCompanions(companions: readonly TurnCompanion[], turn: AccompaniedTurn) {
  const present = new Map<TurnCompanion, TurnHooks>();
  const overtaken = new Set<TurnHooks>();
  let completion: RunCompletion | undefined;

  async function attempt<Value>({ name }: TurnCompanion, step: () => Value): Promise<Awaited<Value> | undefined> {
    try {
      return await step();
    } catch (error) {
      console.warn(`[Agent 服务] ${name}失败，运行不受影响: sessionId=${turn.session.id}`, error);
      return undefined;
    }
  }

  async function begin(companion: TurnCompanion): Promise<TurnHooks | undefined> {
    const hooks = await attempt(companion, () => companion.begin(turn));
    // A turn that was stopped has not waited for it.
    if (completion) await attempt(companion, () => hooks?.end?.(completion!));
    else if (hooks) present.set(companion, hooks);
    return hooks;
  }

  async function waitFor(hooks: TurnHooks, step: () => unknown): Promise<void> {
    const timeUp = Promise.withResolvers<void>();
    const goAhead = () => (overtaken.add(hooks), hooks.overtaken?.(), timeUp.resolve());
    const limit = overtaken.has(hooks) ? LATER_WAIT_MS : LONGEST_WAIT_MS;
    const timer = hooks.overtaken && setTimeout(goAhead, limit).unref();
    try {
      await Promise.race([step(), timeUp.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  const stopped = once(turn.stop, "abort").then(() => []);

  async function completed(block: SDKContentBlock): Promise<SDKContentBlock> {
    if (block.type !== "tool_result") return block;
    const asked = [...present].map(([companion, { afterTool }]) =>
      attempt(companion, () => afterTool?.(block.tool_use_id, block.is_error === true)),
    );
    // A stopped runtime has only a moment for its last words.
    return Object.assign({ ...block }, ...(await Promise.race([Promise.all(asked), stopped]))) as SDKContentBlock;
  }

  return {
    /** Resolves with what they add to the query. */
    joined: Promise.all(companions.map(begin)).then((all) =>
      all.reduce<Partial<AgentQueryRequest>>((query, hooks) => ({ ...query, ...hooks?.query }), {}),
    ),
    watching:
      (canUseTool: CanUseTool, tools: readonly AgentTool[]): CanUseTool =>
      async (toolName, input, call) => {
        const decision = await canUseTool(toolName, input, call);
        const tool = findTool(tools, toolName);
        if (decision.behavior === "deny" || !mayChangeFiles(toolName, decision.updatedInput, tool)) return decision;
        const tell = (hooks: TurnHooks) =>
          waitFor(hooks, () => hooks.beforeTool?.(toolName, decision.updatedInput, call.toolUseId, tool));
        await Promise.all([...present].map(([companion, hooks]) => attempt(companion, () => tell(hooks))));
        // The person may have stopped the turn meanwhile.
        return turn.stop.aborted ? { behavior: "deny", message: "运行已停止" } : decision;
      },
    async *following(stream: AsyncIterable<SDKMessage>): AsyncGenerator<SDKMessage> {
      for await (const said of stream) {
        if (said.type !== "user" || typeof said.message.content === "string") yield said;
        else
          yield {
            ...said,
            message: { ...said.message, content: await Promise.all(said.message.content.map(completed)) },
          };
      }
    },
    hear(message: SDKMessage): void {
      for (const [companion, hooks] of present) void attempt(companion, () => hooks.hear?.(message));
    },
    hearRetry(status: RetryStatus): void {
      for (const [companion, hooks] of present) void attempt(companion, () => hooks.hearRetry?.(status));
    },
    answered(soFar: RunCompletion): void {
      for (const [companion, hooks] of present) void attempt(companion, () => hooks.answered?.(soFar));
    },
    async end(ended: RunCompletion): Promise<void> {
      completion = ended;
      await Promise.all([...present].map(([companion, hooks]) => attempt(companion, () => hooks.end?.(ended))));
    },
  };
}

function mayChangeFiles(toolName: string, { command }: ToolInput, tool?: AgentTool): boolean {
  if (toolName === "Bash" && typeof command === "string") return readCommandLine(command) === undefined;
  const effect = runtimeToolEffect(toolName);
  if (effect) return effect === "runs commands" || effect === "writes files";
  const own = tool?.effect;
  return !(own === "reads" || own === "browses" || own === "interacts");
}
