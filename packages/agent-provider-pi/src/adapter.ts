/*
 * Runs queries inside the host and hands what they emit to the caller as an async stream. `query`
 * starts `conductQuery` without awaiting it; the messages go into an event emitter, and the
 * generator yields them until an "end" event closes the iterator. Running queries are kept by
 * session id, which is how `abort`, `joinTurn` and `dispose` reach them. Each way of stopping goes
 * through one shared wind-up, so that runs once per query. HTTP clients, transcripts and the
 * compaction guard outlive single queries.
 */
import { EventEmitter, on } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import type { AgentQueryRequest, AgentRuntimeAdapter, RunCredentials } from "@riziro/agent-core/contract";
import { createPatience } from "@riziro/agent-core/patience";
import { createShell } from "@riziro/agent-core/shell";
import { createHttpClient, type HttpClient } from "@riziro/desktop/network";
import { textsIn } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { productUserAgent, sentKey } from "@riziro/shared/providers";
import { guidance } from "./guidance";
import { loadLibrary, loadTransport } from "./library/load";
import { createManualCompactionGuard } from "./query/compaction-guard";
import { conductQuery } from "./query/conduct";
import { createTranscripts } from "./query/transcript";
import { transcriptForm } from "./query/transcript-form";
import { abortError, createTurnLoop, type TurnLoop } from "./query/turn-loop";
import type { ExtractText } from "@riziro/agent-core/texts";

interface RunningQuery {
  loop: TurnLoop;
  /** Resolves when the library has wound up, or has had its time for that. */
  stop(): Promise<void>;
}

/** A library that does not heed a stop must not keep the session busy. */
const WIND_UP_MS = 3_000;

export interface PiPorts {
  productVersion: string;
  extractText: ExtractText;
}

/** The agent runtime that runs inside the host. */
export function createPiAdapter({ productVersion, extractText }: PiPorts): AgentRuntimeAdapter {
  const running = new Map<string, RunningQuery>();
  const compactionGuard = createManualCompactionGuard();
  const transcripts = createTranscripts();
  /** By proxy. They keep connections open from turn to turn. */
  const httpClients = new Map<RunCredentials["currentProxy"], HttpClient>();

  function httpThrough(currentProxy: RunCredentials["currentProxy"]): HttpClient {
    const userAgent = productUserAgent(productVersion);
    // The map is keyed by `currentProxy` itself, not by this fallback, which is a new function on
    // each call and would never be found again. Queries without a proxy thus share the client
    // under `undefined`.
    const proxyUrl = currentProxy ?? (async () => undefined);
    if (!httpClients.has(currentProxy)) httpClients.set(currentProxy, createHttpClient({ proxyUrl, userAgent }));
    return httpClients.get(currentProxy)!;
  }

  async function* query(request: AgentQueryRequest): AsyncGenerator<SDKMessage> {
    const { sessionId, executionEnv, abortSignal, onRetry } = request;
    // A signal that is already aborted fires no further event, so the listener added below would
    // never run.
    if (abortSignal.aborted) return;
    const output = new EventEmitter();
    // Listening starts here, so messages emitted before the loop below begins are buffered, and
    // "end" still lets the buffer be read out first. A function among the messages is a marker
    // from `caughtUp`: it is called once the reader has taken everything before it and asks for
    // more.
    const messages = on(output, "message", { close: ["end"] }) as AsyncIterable<[SDKMessage | (() => void)]>;
    const caughtUp = () => new Promise<void>((resolve) => void output.emit("message", resolve));
    const loop = createTurnLoop(request, caughtUp);
    const scope = request.processes.openScope();

    const patience = createPatience(onRetry);
    const { currentKey } = request.credentials;
    const credentials = {
      ...request.credentials,
      ...(currentKey && { currentKey: () => patience.outlast(currentKey, abortSignal) }),
    };

    // Wrapped in an object, so that even a thrown `undefined` counts as a failure.
    let failure: { error: unknown } | undefined;
    const conducted = conductQuery(
      { ...request, credentials },
      {
        loop,
        shell: createShell({ scope, executionEnv, secret: sentKey(credentials.provider, credentials.apiKey) }),
        transcripts,
        compactionGuard,
        http: httpThrough(credentials.currentProxy),
        patience,
        productVersion,
        extractText,
        emit: (message) => void output.emit("message", message),
      },
    )
      .catch((error: unknown) => void (failure = { error }))
      .finally(() => {
        loop.close();
        output.emit("end");
      });

    let stopping: Promise<void> | undefined;
    async function windUp(): Promise<void> {
      loop.stop();
      // An error of the query is already caught in `conducted`, so the race gives false when it
      // ends in time and true after 3,000 ms. The timer is unreferenced and does not keep the
      // process alive.
      const isLate = await Promise.race([conducted.then(() => false), wait(WIND_UP_MS, true, { ref: false })]);
      if (isLate) {
        console.warn(`[Pi adapter] session.abort() 超过 3s 未 settle，转后台完成: sessionId=${sessionId}`);
        loop.abandon();
      }
      output.emit("end");
    }
    const own: RunningQuery = { loop, stop: () => (stopping ??= windUp()) };
    const onAbort = () => void own.stop();
    running.set(sessionId, own);
    abortSignal.addEventListener("abort", onAbort);

    let isThrough = false;
    try {
      for await (const [message] of messages) {
        if (typeof message === "function") message();
        else yield message;
      }
      // Stays false when a stop has begun or the reader has left early; the `finally` then ends
      // the process scope. A query that failed by itself counts as through, since this is set
      // before the throw.
      isThrough = !stopping;
      if (failure) throw failure.error;
    } finally {
      // The listener also goes when the reader has gone away in the middle.
      abortSignal.removeEventListener("abort", onAbort);
      await own.stop();
      if (!isThrough) await scope.end();
      // A later query of the same session may have taken this place meanwhile, and its entry must
      // stay.
      if (running.get(sessionId) === own) running.delete(sessionId);
    }
  }

  return {
    guidance,
    transcriptForm,
    query,
    abort: (sessionId) => void running.get(sessionId)?.stop(),

    async joinTurn(sessionId, message, { interrupt, isCurrent, onAccepted }) {
      const current = running.get(sessionId);
      if (!current) throw new Error("当前会话没有正在运行的 Agent");
      if (isCurrent?.() === false) throw abortError();
      await current.loop.add({
        text: textsIn(message.message.content).join("\n"),
        uuid: message.uuid,
        manner: interrupt ? "interrupt" : message.priority === "now" ? "steer" : "follow",
        // Asked again at the moment of taking, since the message may have gone out of date after
        // it was added.
        take() {
          if (isCurrent?.() === false) throw abortError();
          onAccepted?.();
        },
      });
    },

    dispose() {
      for (const one of running.values()) void one.stop();
      for (const client of httpClients.values()) void client.close();
      httpClients.clear();
    },

    async warmUp() {
      try {
        await loadLibrary();
        // The protocols that most channels speak; one after the other, so that a turn's own can come between them.
        await loadTransport("anthropic-messages");
        await loadTransport("openai-completions");
      } catch (error) {
        console.warn("[Pi adapter] 预加载失败:", error);
      }
    },
  };
}
