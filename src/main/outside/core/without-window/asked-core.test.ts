/*
 * Plays a Core's events and answers to createAskedCore and checks what its callers learn from
 * them. The first cases follow one runTurn through different ends and expect a single final
 * completion. The others check what ownerOn reports while a turn is being stopped or has answered,
 * and how an accepted or refused message comes back. The fake targets supply the client, and
 * events go in by onRunEvent, as if the Core had told them.
 */
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import { expect, test, vi } from "vitest";
import type { TaskContext } from "../../../agents/runs";
import { createAskedCore } from "./asked-core";
import { CoreClientError } from "../connection";
import type { CoreTargets } from "../selection";
import { ownerOn } from "./work-on-core";

/**
 * The triggerId equals the id in the trigger of the context below. By that match runTurn learns
 * that "r" is its run, and completions before it would be ignored.
 */
const started: AgentStreamPayload = {
  kind: "riziro_event",
  event: {
    type: "external_run_started",
    source: "bridge",
    sessionId: "s",
    startedAt: 1,
    runId: "r",
    triggerId: "asked",
  },
};
const ended = (runId: string): AgentStreamPayload => ({
  kind: "run_complete",
  completion: { runId, sessionId: "s", messages: [], stoppedByUser: false, outcomeStatus: "completed" },
});
/**
 * A completion with work still pending reaches onComplete but leaves the promise of runTurn open.
 */
const waits = (runId: string): AgentStreamPayload => ({
  kind: "run_complete",
  completion: { runId, sessionId: "s", messages: [], stoppedByUser: false, backgroundTasksPending: true },
});
const isFree: AgentStreamPayload = { kind: "riziro_event", event: { type: "run_idle", sessionId: "s" } };
/**
 * What runTurn makes up itself when it gives up, so there is no runId to compare.
 */
const unheard: Partial<RunCompletion> = {
  outcomeStatus: "failed",
  resultErrors: ["未收到 Core 终态，不能确认 IM 消息结果"],
};
const askedHere = (_: string, ask: () => Promise<void>) => ask();
type Made = ReturnType<typeof createAskedCore>;

test.each<[string, (made: Made) => unknown, Partial<RunCompletion>]>([
  [
    "ends",
    ({ onRunEvent }) => [started, ended("another"), ended("r")].forEach((told) => onRunEvent("s", told)),
    { runId: "r" },
  ],
  [
    "makes way for another one while it waits",
    ({ onRunEvent }) => [started, waits("r"), isFree].forEach((told) => onRunEvent("s", told)),
    { runId: "r" },
  ],
  ["was lost before it began", ({ giveUpUnknown }) => giveUpUnknown(), unheard],
  [
    "asks something in the evening",
    ({ onRunEvent }) => {
      const about = { requestId: "q", sessionId: "s" };
      onRunEvent("s", started);
      onRunEvent("s", {
        kind: "riziro_event",
        event: { type: "ask_user_request", request: about },
      } as AgentStreamPayload);
      // Ten hours is far past the default limit of one hour. The turn must survive it, because
      // each look passes on that the session has an open question.
      vi.advanceTimersByTime(10 * 3_600_000);
      onRunEvent("s", { kind: "riziro_event", event: { type: "ask_user_resolved", ...about } } as AgentStreamPayload);
      onRunEvent("s", ended("r"));
    },
    { runId: "r" },
  ],
  [
    "is never heard of again",
    ({ onRunEvent, giveUpUnknown }) => {
      onRunEvent("s", started);
      // The turn is known by now, and its end will be told.
      giveUpUnknown();
      // One hour is the limit when the asker names none, so one of the looks made every minute has
      // to give the turn up.
      vi.advanceTimersByTime(3_600_000);
    },
    unheard,
  ],
])("who waits for a turn that %s hears of it once", async (_, happens, expected) => {
  // Fake timers must be in place before runTurn, which starts its interval at once.
  vi.useFakeTimers();
  // An answer of null is no record, so send takes the message as accepted for the same session.
  const selection = () => ({ owner: "local-core", coreId: "here", client: { ask: async () => null } });
  const asked = createAskedCore({ targets: { selection } as unknown as CoreTargets, isRunning: () => true, askedHere });
  const heard: RunCompletion[] = [];
  const onComplete = (completion: RunCompletion) => void heard.push(completion);
  const context = { trigger: { id: "asked" } } as TaskContext;
  // It is not awaited yet: runTurn subscribes before its first await, so the events that follow
  // reach it even though the send is still under way.
  const turn = asked.core.runTurn({ sessionId: "s", userMessage: "在吗" }, context, { onComplete });
  happens(asked);
  await turn;
  // With the turn over, neither another giving up nor a leftover timer may produce a second
  // completion.
  asked.giveUpUnknown();
  vi.runAllTimers();
  vi.useRealTimers();
  // The case that waits calls onComplete twice, first with work pending. Without those interim
  // words exactly one completion must be left.
  expect(heard.filter(({ backgroundTasksPending }) => !backgroundTasksPending)).toMatchObject([expected]);
});

test("a session whose turn is stopped is not called busy, unless that fails", async () => {
  const answer = Promise.withResolvers<never>();
  const client = { capabilities: [], ask: () => answer.promise };
  const targets = { selection: () => ({ owner: "local-core", coreId: "here", client }) } as unknown as CoreTargets;
  // Asked without a run id it says that the session runs; asked with one, only "r" does.
  const { core } = createAskedCore({ targets, isRunning: (_, runId = "r") => runId === "r", askedHere });
  // Stopping a run that is not the current one must not mark the session. Its request shares the
  // answer rejected below, so the catch keeps that from becoming an unhandled rejection.
  void core.stop("s", "one before").catch(() => {});
  expect(ownerOn(core, "s")).toMatchObject({ isStopping: false });
  const stopping = core.stop("s");
  expect(ownerOn(core, "s")).toMatchObject({ isStopping: true });
  answer.reject(new CoreClientError("断开了"));
  await expect(stopping).rejects.toThrow("断开了");
  expect(ownerOn(core, "s")).toMatchObject({ isStopping: false });
});

test("a session whose turn has answered is not called busy", () => {
  const { core, onRunEvent } = createAskedCore({ targets: {} as CoreTargets, isRunning: () => true, askedHere });
  const stateAfter = (told: AgentStreamPayload) => {
    onRunEvent("s", told);
    return ownerOn(core, "s");
  };
  expect(stateAfter(started)).toMatchObject({ isWaiting: false, isStopping: false });
  expect(stateAfter(waits("r"))).toMatchObject({ isWaiting: true, isStopping: false });
  // This completion has nothing pending, so the turn is over but still holds its session until
  // run_idle comes. That counts as stopping, not as waiting.
  expect(stateAfter(ended("r"))).toMatchObject({ isWaiting: false, isStopping: true });
});

test("a Core says whether it has taken a message on, and knows a phone's wish for a shorter session as a command", async () => {
  const sent: { route: string; body?: { compactRequest?: true } }[] = [];
  let answer: unknown = { accepted: true, sessionId: "s" };
  const client = {
    capabilities: [],
    async ask(call: (typeof sent)[number]) {
      // For a compaction, send first asks which runtime the session has, and only the message
      // itself is recorded.
      if (call.route !== "sendMessage") return { id: "s", agentRuntime: "pi" };
      sent.push(call);
      return answer;
    },
  };
  const selection = () => ({ owner: "local-core", coreId: "here", client });
  const targets = { selection, snapshot: () => ({ targets: [] }) } as unknown as CoreTargets;
  const { core, giveUpUnknown } = createAskedCore({ targets, isRunning: () => false, askedHere });
  const send = (userMessage: string) =>
    core.runTurn({ sessionId: "s", userMessage }, { trigger: { id: "asked" } } as TaskContext, {});
  // The trailing space is trimmed before the text is compared with the command.
  const taken = send("/compact ");
  await vi.waitFor(() => expect(sent).toMatchObject([{ body: { compactRequest: true } }]));
  // No run begins in this test, so giving up is what ends the accepted turn and resolves its
  // promise.
  await vi.waitFor(() => (giveUpUnknown(), taken));
  // An answer that accepts the message for another session, "t", is as much a refusal as a plain
  // false.
  for (const refusal of [{ accepted: false }, { accepted: true, sessionId: "t" }]) {
    answer = refusal;
    await expect(send("在吗")).rejects.toThrow("Core 未受理此 IM 消息");
  }
});
