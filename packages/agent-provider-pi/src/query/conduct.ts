/*
 * Runs one request against the library: it loads model and library, opens transcript, tools and
 * session, then either compacts or runs the turn loop. Session events pass through one subscriber,
 * which flushes the transcript and feeds the event mapping; the replies gathered there make the
 * final result. `loop` carries the stop state that is checked between the steps, and an error
 * raised inside the subscriber is set aside and thrown once the loop has returned.
 */
import { randomUUID } from "node:crypto";
import type { SessionManager } from "@earendil-works/pi-coding-agent";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { outputFailure } from "@riziro/agent-core/output-format";
import type { Patience } from "@riziro/agent-core/patience";
import type { Shell } from "@riziro/agent-core/shell";
import type { HttpClient } from "@riziro/desktop/network";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { loadLibrary, loadTransport } from "../library/load";
import { answerOf, asFailure, toResultMessage } from "../messages/convert";
import { createConnection } from "../model/connection";
import { describeModel } from "../model/describe-model";
import { assembleTools } from "../tools/assemble";
import type { ExtractText } from "@riziro/agent-core/texts";
import { piToolDisplayName } from "../tools/vocabulary";
import type { ManualCompactionGuard } from "./compaction-guard";
import { createEventMapping } from "./event-mapping";
import { openSession } from "./open-session";
import type { Transcripts } from "./transcript";
import { MOST_CONTINUATIONS, type TurnLoop } from "./turn-loop";

interface QueryPorts {
  loop: TurnLoop;
  shell: Shell;
  transcripts: Transcripts;
  compactionGuard: ManualCompactionGuard;
  http: HttpClient;
  patience: Patience;
  productVersion: string;
  extractText: ExtractText;
  emit(message: SDKMessage): void;
}

const CONTINUATION_LIMIT = `自动压缩续跑已达上限（${MOST_CONTINUATIONS} 次），任务未确认完成。请检查当前状态后继续。`;

/** One query, from loading the library to its result. One that is stopped has no result. */
export async function conductQuery(request: AgentQueryRequest, ports: QueryPorts): Promise<void> {
  const { loop, compactionGuard } = ports;
  // The race lets a stop end the wait while the library or the model's description is still
  // loading.
  const loaded = await Promise.race([load(request), loop.stopped]);
  if (!loaded || loop.isStopped()) return;
  const { pi, model } = loaded;
  const connection = createConnection(request.credentials, model, ports);

  // Only the bare command counts: "/compact now" goes to the model as an ordinary prompt.
  const isCompaction = request.prompt.trim() === "/compact";
  const transcript = await ports.transcripts.open(pi, request);
  const { manager, versions, schemas } = transcript;
  // The tools come before the prompts, since `promptsFor` needs their display names. Members of
  // `loop` win over those of `ports` with the same name.
  const tools = assembleTools(request, { ...ports, ...loop, pi, versions, history: manager.getBranch() });
  const { systemPrompt, taskPrompt } = request.promptsFor(tools.map((tool) => piToolDisplayName(tool.name)));
  const ownPrompt = typeof systemPrompt === "string" ? systemPrompt : systemPrompt.append;
  const session = await openSession(pi, request, {
    model,
    connection,
    manager,
    schemas,
    tools,
    systemPrompt: ownPrompt,
  });

  const session_id = manager.getSessionId();
  const emit = (message: SDKMessage) => {
    const isModels = message.type === "assistant" || message.type === "result";
    ports.emit({ ...message, session_id, ...(isModels && { _channelModelId: request.model }) });
  };
  const events = createEventMapping({
    emit,
    onRetry: (status) => request.onRetry?.(status),
    explain: connection.explain,
    isCutShort: loop.isCutShort,
  });

  // The wrapper object tells "nothing failed" apart from a thrown `undefined`, and `??=` below
  // keeps the first error when later events fail too.
  let failure: { error: unknown } | undefined;
  session.subscribe((event) => {
    if (loop.isAbandoned()) return;
    try {
      // The library stores a message after it has told of its end: the next event finds it there.
      if (event.type !== "message_update") transcript.flush();
      // The library keeps fields that it does not know, and sends them nowhere.
      if (event.type === "message_end" && event.message.role === "user")
        Object.assign(event.message, { promptUuids: loop.uuidsOf(event.message) });
      events.handle(event);
    } catch (error) {
      // Thrown into the library, it would come back as the model's failure.
      failure ??= { error };
      // Stopping makes the run return early; the stored error is then thrown below, ahead of the
      // check that ends a stopped query silently.
      loop.stop();
    }
  });

  try {
    request.onSessionId(session_id, transcript.file);
    request.onContextWindow?.(model.entry.contextWindow);
    let outcome = "ended";
    if (isCompaction) {
      loop.close();
      // A refusal is no failure: `outcome` stays "ended", and the query still goes on to its
      // result.
      const message = compactionGuard.objection(request.sessionId, countTurns(manager));
      if (message) emit({ type: "system", subtype: "compact_skipped", message, uuid: randomUUID() });
      else await compactionGuard.during(request.sessionId, () => loop.compact(session));
    } else {
      const prompt = request.focusBlock ? `${request.focusBlock}\n\n${request.prompt}` : request.prompt;
      outcome = await loop.run(session, { text: prompt, uuid: request.promptUuid }, taskPrompt);
    }
    // Returning here still passes through the outer `finally`, so mapping and session are disposed
    // of.
    if (loop.isAbandoned()) return;
    try {
      if (failure) throw failure.error;
      // Stored before told.
      transcript.flush();
    } finally {
      // Runs even when the flush or the stored failure throws.
      transcript.keepAtHand();
    }
    // Checked only after the flush, so a stopped query keeps what it has stored although it emits
    // no result.
    if (loop.isStopped()) return;
    const result = toResultMessage(events.replies, model.entry);
    if (outcome !== "ended") return emit(asFailure(result, CONTINUATION_LIMIT, "compaction_continuation_limit"));
    // The format is demanded only of a successful answer; a compaction has none to check.
    const format = result.subtype === "success" && !isCompaction ? request.outputFormat : undefined;
    // A limit that was reached takes precedence over a wrong output format, and its fields
    // overwrite those of the result.
    emit({ ...result, ...(loop.reachedLimit() ?? outputFailure(answerOf(events.replies.at(-1)), format)) });
  } catch (error) {
    // Errors from the subscriber are thrown as they are; others get their message passed through
    // `connection.explain` first.
    if (failure) throw failure.error;
    // A failed compaction quotes the provider, and the provider may quote the key; so would the cause.
    // eslint-disable-next-line preserve-caught-error
    throw new Error(connection.explain((error as Error).message));
  } finally {
    events.dispose();
    session.dispose();
  }
}

async function load(request: AgentQueryRequest) {
  // Must come first: the model's entry names the API whose transport is loaded, alongside the
  // library.
  const model = await describeModel(request);
  const [pi] = await Promise.all([loadLibrary(), loadTransport(model.entry.api)]);
  return { pi, model };
}

/** Questions that got an answer. */
function countTurns(manager: SessionManager): number {
  // User, failed reply, good reply, good reply, user makes one turn: a failure leaves the question
  // open, the first good reply closes it, and the last question has no answer yet. Two user
  // messages before one reply count once as well.
  let turns = 0;
  let isOpen = false;
  for (const entry of manager.getBranch()) {
    if (entry.type !== "message") continue;
    const { message } = entry;
    if (message.role === "user") isOpen = true;
    if (isOpen && message.role === "assistant" && message.stopReason !== "error" && message.stopReason !== "aborted") {
      turns++;
      isOpen = false;
    }
  }
  return turns;
}
