import { randomUUID } from "node:crypto";
import { PassThrough } from "node:stream";
import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import type { Query, SDKResultMessage } from "@anthropic-ai/claude-agent-sdk/core";
import type { AgentQueryRequest, AgentTool } from "@riziro/agent-core/contract";
import { appendOutputFormatPrompt } from "@riziro/agent-core/output-format";
import type { FailedEnd } from "@riziro/agent-core/run-limits";
import { createShell } from "@riziro/agent-core/shell";
import type { ExtractText } from "@riziro/agent-core/texts";
import { answeredCallIdsOf, type SDKMessage, type SDKUserMessage } from "@riziro/shared/agent-messages";
import { sentKey } from "@riziro/shared/providers";
import { createBashTool } from "./bash-tool";
import { withWholeSize } from "./compaction-size";
import { contextWindowOf } from "./environment";
import { assertHasBegun, explainStartFailure } from "./failures";
import { openKeyRelay, type KeyRelay } from "./key-relay";
import { loadLibrary } from "./library";
import { createMessageReader } from "./messages";
import { queryOptions } from "./options";
import { createProgram, knownProgram } from "./program";
import { dropIncompleteRecord } from "./record";
import { createTextTools, legibleResults } from "./texts";

export interface ClaudePorts {
  productVersion: string;
  extractText: ExtractText;
}

/** One turn in a program of its own. */
export interface ClaudeQuery {
  readonly messages: AsyncIterable<SDKMessage>;
  /** Settles when nothing of the query is left; rejects when it broke off without a result and without being told to. */
  readonly ended: Promise<void>;
  whenReady(): Promise<void>;
  takesInput(): boolean;
  /**
   * `beforeGiven` is called when the reader of `messages` knows all that came before it: with "now", what it has broken
   * off too. The program's record holds it under its uuid once the model has got it, and never earlier than others do.
   * Resolves with false when the query has ended first.
   */
  send(
    content: SDKUserMessage["message"]["content"],
    priority: "next" | "now",
    uuid?: string,
    beforeGiven?: () => void,
  ): Promise<boolean>;
  stopSubAgent(taskId: string): Promise<void>;
  abort(): void;
}

/** The program takes no other names. */
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;
const READY_MS = 60_000;
/** How long the program may take to bring its own record of the session to an orderly end. */
const ORDERLY_END_MS = 2_000;
/** The same while sub-agents work, for which it would wait. */
const CUT_END_MS = 500;
/** How long commands that a stop has ended may take until the program knows what they have printed. */
const LAST_OUTPUT_MS = 1_000;

export function startQuery(asked: AgentQueryRequest, { productVersion, extractText }: ClaudePorts): ClaudeQuery {
  const input = new PassThrough({ objectMode: true });
  const output = new PassThrough({ objectMode: true });
  const scope = asked.processes.openScope();
  /** What the program was told when it last asked whether to go on. */
  let limit: FailedEnd | undefined;
  const allowance = { ...asked.allowance, reachedLimit: () => (limit = asked.allowance.reachedLimit()) };
  const { executionEnv, credentials } = asked;
  const shell = createShell({ scope, executionEnv, secret: sentKey(credentials.provider, credentials.apiKey) });
  /** What our own edits have changed, by their calls. */
  const changes = new Map<string, object>();
  const textTools = createTextTools(extractText, (toolUseId, change) => changes.set(toolUseId, change));
  /** By their calls, the commands of whose results the program has not told. */
  const commands = new Map<string, PromiseWithResolvers<void>>();
  const bash = createBashTool(asked, shell);
  const runCommand: AgentTool["run"] = (input, call) => {
    commands.set(call.toolUseId, Promise.withResolvers());
    return bash.run(input, call);
  };
  const tools = [{ ...bash, run: runCommand }, ...textTools, ...asked.tools];
  const request = { ...asked, allowance, tools };
  const isCompaction = request.prompt.trim() === "/compact";
  const stop = new AbortController();
  /** The messages that no result has answered yet. The turn goes on while there are any. */
  const unanswered = new Set<string>();
  const said = { sessionId: "", prompt: "", reply: "" };
  let sending: Promise<unknown> = Promise.resolve();
  /** Settles when the reader of `messages` has heard the last of the reply that is being given. */
  let replyEnd = Promise.withResolvers<void>();
  let handle: Query | undefined;
  let phase: "starting" | "running" | "over" = "starting";
  /** False while only sub-agents work, in the background. */
  let isReplying = true;
  /**
   * Once sub-agents have worked in the background, also before the program was cut off, it goes on by itself after a
   * result. Only the program knows the end.
   */
  let hasBackground = false;
  /** At work in the background. */
  let subAgents = 0;
  let markReady: (isReady: boolean) => void;
  const ready = new Promise<boolean>((resolve) => (markReady = resolve));

  /** The library's own "now" would do that, too, but waits for a command. */
  async function breakOffReply(): Promise<void> {
    const heard = replyEnd.promise;
    await handle?.interrupt().catch(() => {});
    await Promise.race([heard, wait(ORDERLY_END_MS, undefined, { ref: false })]);
  }

  const send: ClaudeQuery["send"] = async (content, priority, name = "", beforeGiven) => {
    const uuid = UUID.test(name) ? name : randomUUID();
    unanswered.add(uuid);
    said.prompt ||= uuid;
    const message = { type: "user", message: { role: "user", content }, parent_tool_use_id: null, uuid };
    const given = sending.then(async () => {
      if (priority === "now" && isReplying) await breakOffReply();
      if (stop.signal.aborted) return false;
      beforeGiven?.();
      input.write({ ...message, priority: "next" });
      return true;
    });
    sending = given;
    return given;
  };

  function isLastResult(result: SDKResultMessage, hasFailed: boolean): boolean {
    // What sub-agents have reported in the background, the program answers by itself.
    const others = hasBackground && !hasFailed ? [] : [...unanswered];
    for (const uuid of result.user_message_uuids ?? others) unanswered.delete(uuid);
    return hasFailed || stop.signal.aborted || unanswered.size === 0;
  }

  async function converse(relay: KeyRelay, program: ReturnType<typeof createProgram>): Promise<void> {
    const library = await loadLibrary();
    const options = queryOptions(library, request, relay, stop.signal, legibleResults(request, { shell, extractText }));
    // The next steps start the program and take their time, while the words of others are under way.
    await nextTurn();
    if (stop.signal.aborted) return;
    const reader = createMessageReader(request, {
      relay,
      emit(message) {
        output.write(message);
        for (const callId of answeredCallIdsOf(message)) commands.get(callId)?.resolve();
      },
      lastWords: program.lastWords,
      limit: () => limit,
      changes,
    });
    const { prompt, outputFormat } = request;
    const first = options.verbatimPrompts ? appendOutputFormatPrompt(prompt, outputFormat) : prompt;
    void send(first, "next", request.promptUuid);
    handle = library.query({
      prompt: input,
      options: { ...options, ...knownProgram(), spawnClaudeCodeProcess: program.spawn },
    });
    let answer: SDKResultMessage | undefined;
    try {
      // Not `for await`: leaving that loop would end the program before it has written its record.
      for (let next = await handle.next(); !next.done; next = await handle.next()) {
        const message = next.value;
        if (message.type === "system" && message.subtype === "init" && phase === "starting") {
          phase = "running";
          request.onSessionId((said.sessionId = message.session_id));
          request.onContextWindow?.(contextWindowOf(request));
          markReady(true);
        }
        if (message.type === "assistant" && !message.parent_tool_use_id && !message.error && !message.aborted) {
          said.reply = message.uuid;
        }
        if (message.type === "system") {
          if (message.subtype === "init") isReplying = true;
          if (message.subtype === "background_tasks_changed") {
            hasBackground = true;
            subAgents = message.tasks.length;
          }
          if (message.subtype === "task_notification" && message.reason) hasBackground = true;
        }
        if (answer && !isReplying && unanswered.size === 0) {
          // The program would ask once more for each sub-agent that ends.
          if (limit) return reader.finish({ ...answer, terminal_reason: "hook_stopped" });
          const isOver = message.type === "system" && message.subtype === "session_state_changed";
          if (isOver && message.state === "idle") return reader.finish(answer);
        }
        if (message.type !== "result") {
          const isBoundary = message.type === "system" && message.subtype === "compact_boundary";
          reader.read(isBoundary ? await withWholeSize(message, handle) : message);
          // A sub-agent that only writes is not asked about the limits, and may have reached one.
          if (message.type === "system" && message.subtype === "task_notification") allowance.reachedLimit();
          continue;
        }
        assertHasBegun(message, request);
        output.write(replyEnd.resolve);
        replyEnd = Promise.withResolvers();
        isReplying = false;
        const hasFailed = reader.hasFailed(message);
        if (!isLastResult(message, hasFailed)) continue;
        if (stop.signal.aborted) return;
        if (hasFailed || !hasBackground) return reader.finish(message);
        answer = message;
      }
      throw new Error("Claude 执行进程在给出结果之前退出了");
    } finally {
      reader.close();
    }
  }

  async function lastOutput(): Promise<void> {
    if (commands.size === 0 || subAgents > 0) return;
    const told = Promise.all([...commands.values()].map(({ promise }) => promise));
    await Promise.race([told, wait(LAST_OUTPUT_MS, undefined, { ref: false })]);
  }

  /** A program that was stopped may not have come to write the last reply. */
  async function checkRecord(isThrough: boolean): Promise<void> {
    const { sessionId, prompt, reply } = said;
    if (!sessionId || isCompaction) return;
    const { runtime } = request.stateDirectories;
    await dropIncompleteRecord(runtime, { sessionId, prompt, last: (isThrough && reply) || prompt });
  }

  async function run(): Promise<void> {
    let relay: KeyRelay | undefined;
    let program: ReturnType<typeof createProgram> | undefined;
    let isThrough = false;
    try {
      relay = await openKeyRelay(request, productVersion, stop.signal);
      program = createProgram(scope, relay.pass);
      await converse(relay, program);
      isThrough = !stop.signal.aborted;
    } catch (error) {
      if (stop.signal.aborted) return;
      throw explainStartFailure(program?.startFailure() ?? error, request.cwd, program?.lastWords());
    } finally {
      phase = "over";
      markReady(false);
      stop.abort();
      input.end();
      // A message that waits behind a failure or a stop must not be worked on with nobody listening.
      const longestEnd = subAgents > 0 ? CUT_END_MS : ORDERLY_END_MS;
      if (unanswered.size === 0) await Promise.race([program?.exited(), wait(longestEnd, null, { ref: false })]);
      // What its commands have left running, a server perhaps, outlives a program that has ended in order.
      await Promise.all([isThrough && program?.hasExited() ? undefined : scope.end(), relay?.close()]);
      handle?.close();
      await checkRecord(isThrough);
      output.end();
    }
  }

  async function* messages(): AsyncGenerator<SDKMessage> {
    for await (const message of output.iterator({ destroyOnReturn: false }) as AsyncIterable<
      SDKMessage | (() => void)
    >) {
      if (typeof message === "function") message();
      else yield message;
    }
  }

  const ended = run();
  // The reader asks for it when it has read what came before.
  ended.catch(() => {});

  return {
    messages: messages(),
    ended,
    send,
    async stopSubAgent(taskId) {
      if (!handle || stop.signal.aborted) throw new Error("这个子代理已经结束");
      await handle.stopTask(taskId);
    },
    // Whatever is said in a compaction counts as word of it.
    takesInput: () => !isCompaction && !stop.signal.aborted && phase !== "over",
    async whenReady() {
      const isReady = await Promise.race([ready, wait(READY_MS, undefined, { ref: false })]);
      if (isReady === undefined) throw new Error("[Claude 适配器] 等待 SDK 初始化超时，请稍后重试");
      if (!isReady) throw new Error("[Claude 适配器] 队列消息所属运行已中止");
    },
    abort() {
      if (stop.signal.aborted) return;
      const end = () => void scope.end();
      // This ends the commands, and no request reaches the model any more.
      stop.abort();
      markReady(false);
      if (phase !== "running") return end();
      // Interrupted, it notes how far it came, and the next turn knows. Of a command it would note no output then.
      void lastOutput()
        .then(() => handle?.interrupt())
        .catch(end);
      setTimeout(end, isReplying ? ORDERLY_END_MS : CUT_END_MS).unref();
    },
  };
}
