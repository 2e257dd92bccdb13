/*
 * Drives followRuns with a mocked host and a real jotai store, and checks what arrives in session
 * state, messages and notices. Tests push events through the callbacks that the mock has caught,
 * and change the shared host object to decide what later reads answer. Each test begins with
 * session "s" already running under fake timers, so delayed work happens only when a test advances
 * the clock.
 */
import { textsIn } from "@riziro/shared";
import type { AgentGoal } from "@riziro/shared/goals";
import type { AgentStreamPayload, DesktopApi, SDKMessage } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { createStore } from "jotai";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { toast } from "../../lib/toast";
import { followRuns } from "./follow-runs";
import { refreshHistory } from "./history";
import { expectRun, markStopping } from "./run-commands";
import { tellOfHiddenRequests } from "./run-notices";
import { goalsAtom } from "../goals/goals";
import { activeTabIdAtom, tabsAtom } from "../tabs/tab-atoms";
import { agentSessionsAtom, showAgentSession, showSessionsTogether } from "./session-list";
import { agentStateOf } from "./session-state";

/**
 * vi.mock is lifted above the imports, and its factory can reach this object only because
 * vi.hoisted lifts it too. beforeEach resets isActive, log, startIndex and replay; waiting, read
 * and notices carry over from one test to the next.
 */
const host = vi.hoisted(() => ({
  isActive: true,
  log: [] as SDKMessage[],
  startIndex: 0,
  waiting: [] as { sessionId: string }[],
  read: [] as string[],
  notices: [] as string[],
  // Runs inside restoreActiveAgentStreams, before that call resolves, so what it pushes reaches
  // followRuns while a restore is under way.
  replay: () => {},
  push: (() => {}) as Parameters<DesktopApi["onAgentStreamEvent"]>[0],
  invalidate: (() => {}) as Parameters<DesktopApi["onAgentSessionActivityInvalidated"]>[0],
}));
vi.mock("../../lib/desktop-api", () => ({
  desktopAPI: {
    // Catches the listener and returns an empty release. A new followRuns puts its own listener in
    // place of the last.
    onAgentStreamEvent: (push: typeof host.push) => ((host.push = push), () => {}),
    onAgentSessionReleased: () => () => {},
    showDesktopNotification: async (_: string, body: string) => void host.notices.push(body),
    withdrawDesktopNotifications: async () => {},
    clearAgentCompletionState: async (id: string) => (host.read.push(id), { id, revision: 3 }),
    onAgentSessionActivityInvalidated: (hear: typeof host.invalidate) => ((host.invalidate = hear), () => {}),
    getPendingRequests: async () => ({ permissions: [], askUsers: host.waiting, exitPlans: [] }),
    getAgentSessionActivity: async () => host.isActive,
    restoreActiveAgentStreams: async () => (host.replay(), []),
    // Answers with the end of the log from startIndex on, while total still counts the whole log.
    getAgentSessionSDKMessages: async () => {
      const { log, startIndex } = host;
      return { messages: log.slice(startIndex), startIndex, total: log.length, hasMore: startIndex > 0 };
    },
  },
}));

/**
 * These atoms are shared by all tests; their values live in the store, which beforeEach replaces.
 */
const state = agentStateOf("s");
/**
 * The time comes from the first letter of the uuid, "a" being 97 and "b" 98, so alphabetical order
 * is also order in time.
 */
const said = (uuid: string, more = {}): SDKMessage => ({
  type: "assistant",
  uuid,
  message: { content: [] },
  _createdAt: uuid.charCodeAt(0),
  ...more,
});
const push = (payload: object) => host.push({ sessionId: "s", payload: payload as AgentStreamPayload });
const tell = (event: object) => push({ kind: "riziro_event", event });
const say = (message: SDKMessage) => push({ kind: "sdk_message", message });
/**
 * Completions below repeat startedAt 1, because followRuns ignores the end of a run that isSameRun
 * does not match.
 */
const start = (runId = "first", startedAt = 1) => tell({ type: "external_run_started", runId, startedAt });
const ask = (requestId: string) =>
  tell({ type: "permission_request", request: { sessionId: "s", requestId, description: "" } });
const shown = () => store.get(state.messages).map(({ uuid, _partial }) => (_partial ? `${uuid}…` : uuid));

let store = createStore();
let end = () => {};
beforeEach(() => {
  vi.useFakeTimers();
  Object.assign(host, { isActive: true, log: [], startIndex: 0, replay: () => {} });
  end = followRuns((store = createStore()));
  // Only after followRuns has subscribed does host.push lead anywhere.
  start();
});
afterEach(() => {
  end();
  vi.useRealTimers();
});

test("a run whose end was lost ends when the host has not known it for five seconds", async () => {
  await refreshHistory(store, "s");
  say(said("a", { _partial: true }));
  await vi.advanceTimersByTimeAsync(60_000);
  Object.assign(host, { isActive: false, log: [said("a")] });
  // A message that is still on its way has no run there yet.
  const arrive = expectRun("s");
  // While the expectation stands, even a minute in which the host denies the run does not end it.
  // Once arrive() lifts it, the run outlasts five seconds but not ten, and the half message gives
  // way to the one in the log.
  await vi.advanceTimersByTimeAsync(60_000);
  arrive();
  await vi.advanceTimersByTimeAsync(5_000);
  expect([store.get(state.status), ...shown()]).toEqual(["running", "a…"]);
  await vi.advanceTimersByTimeAsync(5_000);
  expect([store.get(state.status), ...shown()]).toEqual(["idle", "a"]);
});

test("the first word and the last are drawn at once, and what comes between once in a frame", async () => {
  await refreshHistory(store, "s");
  const reply = (text: string, _partial?: true) => ({
    ...said("a", { message: { content: [{ type: "text", text }] } }),
    _partial,
  });
  const words = () =>
    store
      .get(state.messages)
      .flatMap((message) => (message.type === "assistant" ? textsIn(message.message.content) : []));
  // No time passes between the three, and words() reads right after each. The second partial
  // therefore still waits for its frame, while the last, no longer partial, is drawn at once. All
  // share one uuid, so each replaces the one before.
  const seen = [reply("一", true), reply("一二", true), reply("一二三")].map((message) => (say(message), words()));
  expect(seen).toEqual([["一"], ["一"], ["一二三"]]);
});

test("a run that another window follows is seen to wait for the person, and to go on", async () => {
  const { status } = agentStateOf("elsewhere");
  for (const [waiting, shown] of [
    [[{ sessionId: "elsewhere" }], "blocked"],
    [[{ sessionId: "s" }], "running"],
  ] as const) {
    host.waiting = [...waiting];
    // The invalidation only says that something changed; the answer comes from the pending
    // requests. In the second round another session waits, and as isActive stays true this one
    // counts as running. Advancing by 0 lets the promises settle.
    host.invalidate({ sessionId: "elsewhere" });
    await vi.advanceTimersByTimeAsync(0);
    expect(store.get(status)).toBe(shown);
  }
});

test("after a line that has lost pushes, the run and its requests are those that the host has now", async () => {
  await refreshHistory(store, "s");
  say(said("a", { _partial: true }));
  ask("answered meanwhile");
  ask("waiting");
  host.log = [said("a"), said("b")];
  host.replay = () => {
    // The person may be writing an answer.
    expect(store.get(state.requests)).toHaveLength(2);
    say(said("b"));
    start("second", 2);
    // Repeating the request puts a new object in the place of the held one. catchUp then removes
    // only requests whose old object is still there, which leaves "waiting" and drops "answered
    // meanwhile".
    ask("waiting");
  };
  // An incomplete line leads to catchUp. A complete one would only reload histories that had
  // failed.
  window.dispatchEvent(new CustomEvent("riziro:line", { detail: { connected: true, isComplete: false } }));
  await vi.advanceTimersByTimeAsync(20);
  expect(shown()).toEqual(["a", "b"]);
  expect(store.get(state.stream)).toMatchObject({ running: true, runId: "second", startedAt: 2 });
  expect(store.get(state.requests)).toMatchObject([{ requestId: "waiting" }]);
});

test("a stop between a run's end and its last process leaves nothing stopping", () => {
  push({ kind: "run_complete", completion: { sessionId: "s", startedAt: 1 } });
  markStopping(store, "s");
  // The run has already ended for the store, so this event reaches nothing but the activity
  // tracker, and the stop must be cleared from there.
  tell({ type: "run_idle" });
  expect(store.get(state.stream).stopping).toBe(false);
});

// An active goal keeps the end of goal and delegation turns quiet. Once it is paused a
// delegation's end is told, and the end of a turn that the person began is told even while the
// goal is active.
test.each([
  ["goal", "active", []],
  ["delegation", "active", []],
  ["delegation", "paused", ["书架"]],
  ["user", "active", ["书架"]],
])("the end of a turn of %s while a goal is %s is told in %j", (initiator, status, told) => {
  store.set(agentSessionsAtom, [{ id: "s", title: "书架" } as AgentSessionRecord]);
  store.set(goalsAtom, new Map([["s", { status } as AgentGoal]]));
  const failure = { endReason: "error", resultErrors: ["断了"], stoppedByUser: false };
  push({ kind: "run_complete", completion: { sessionId: "s", startedAt: 1, initiator, ...failure } });
  const notices = toast.getToasts().flatMap((notice) => ("description" in notice ? [notice.description] : []));
  // Toasts outlive the store, so they go before the assertion: a failure there must not leave a
  // notice for the next case.
  toast.dismiss();
  expect(notices).toEqual(told);
});

test("what a run said before the page of history that is held does not stand behind that page", async () => {
  // The page holds "c" and "d" of four messages. Of the five that were said live, "a" and "b" lie
  // before it and vanish, "c" and "d" appear once, and "e" follows.
  Object.assign(host, { log: [..."abcd"].map((id) => said(id)), startIndex: 2 });
  [...host.log, said("e")].forEach(say);
  await refreshHistory(store, "s");
  await vi.advanceTimersByTimeAsync(20);
  expect(shown()).toEqual(["c", "d", "e"]);
});

test("what a session without a tab asks stays in sight until it is answered or the session is opened", () => {
  const notices = () => toast.getToasts().map((notice) => "duration" in notice && notice.duration);
  const endNotices = tellOfHiddenRequests(store);
  ask("one");
  // Nobody knows its name yet.
  expect(notices()).toEqual([]);
  store.set(agentSessionsAtom, [{ id: "s", parentSessionId: null } as AgentSessionRecord]);
  expect(notices()).toEqual([Infinity]);
  tell({ type: "permission_resolved", requestId: "one", behavior: "allow" });
  expect(notices()).toEqual([]);
  ask("two");
  expect(notices()).toEqual([Infinity]);
  // Opening the tab is enough to take the notice away, although request "two" has not been
  // answered.
  store.set(tabsAtom, [{ id: "s", type: "agent", sessionId: "s", title: "" }]);
  expect(notices()).toEqual([]);
  endNotices();
});

test("the tab of a child that begins its work asks nothing, and its messages are read when it is shown", async () => {
  const child = { id: "child", title: "", delegationStatus: "running" } as AgentSessionRecord;
  store.set(agentSessionsAtom, [child, { ...child, id: "idle", delegationStatus: "completed" }]);
  // The sessions must be known before the tabs appear, because followTabs looks up at that moment
  // whether a child is at work. The running child is then left alone, while the finished one is
  // taken over and its history read.
  store.set(tabsAtom, [
    { id: "child", type: "agent", sessionId: "child", title: "" },
    { id: "idle", type: "agent", sessionId: "idle", title: "" },
  ]);
  host.log = [said("a")];
  await vi.advanceTimersByTimeAsync(0);
  const { history, messages } = agentStateOf("child");
  host.push({ sessionId: "child", payload: { kind: "sdk_message", message: said("a") } });
  // With no history held for the child, the end clears its live messages instead of reading the
  // log.
  host.push({
    sessionId: "child",
    payload: { kind: "run_complete", completion: { sessionId: "child", messages: [], stoppedByUser: false } },
  });
  await vi.advanceTimersByTimeAsync(0);
  // Null means that the history was never read; the empty object matches whatever was loaded for
  // the other tab.
  expect([store.get(history), store.get(agentStateOf("idle").history)]).toMatchObject([null, {}]);
  await refreshHistory(store, "child");
  expect(store.get(messages).map(({ uuid }) => uuid)).toEqual(["a"]);
});

test("changes of sessions that show together are known at once to whoever needs them", async () => {
  vi.spyOn(document, "hasFocus").mockReturnValue(true);
  store.set(tabsAtom, [{ id: "s", type: "agent", sessionId: "s", title: "" }]);
  store.set(activeTabIdAtom, "s");
  const session = (revision: number, more = {}) => ({ id: "s", title: "", revision, ...more }) as AgentSessionRecord;
  // These changes are held back from the list for a moment. The end of the run follows without any
  // time passing, and must still find the unconfirmed completion of revision 2 to mark it as read.
  showSessionsTogether(store, session(1));
  showSessionsTogether(store, session(2, { completedButUnconfirmed: true }));
  // The end of a run marks a session as read that is looked at.
  push({ kind: "run_complete", completion: { sessionId: "s", startedAt: 1 } });
  expect(host.read).toEqual(["s"]);
  await vi.advanceTimersByTimeAsync(100);

  // The title has come with the end, or with the question.
  vi.spyOn(document, "hasFocus").mockReturnValue(false);
  showSessionsTogether(store, session(2, { title: "新会话" }));
  showSessionsTogether(store, session(3, { title: "合同" }));
  push({ kind: "run_complete", completion: { sessionId: "s", startedAt: 1 } });
  // The notice already carries the title of revision 3, though the clock has not moved since it
  // came.
  expect(host.notices.at(-1)).toContain("合同");
  await vi.advanceTimersByTimeAsync(100);

  showSessionsTogether(store, session(4));
  showSessionsTogether(store, session(6));
  // An answer that has been overtaken.
  showAgentSession(store, session(5));
  await vi.advanceTimersByTimeAsync(100);
  // Revision 5 came while 6 was still held back. It must neither win over 6 nor make it disappear.
  expect(store.get(agentSessionsAtom)).toMatchObject([{ revision: 6 }]);
});
