/** The rules of sharing work, with sessions in memory and turns that end when the test says so. */
import { userMessageTitleText } from "@riziro/shared/transcripts";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RunCompletion } from "@riziro/shared/messages";
import { MAX_RUNNING_DELEGATIONS } from "@riziro/shared/sessions";
import { expect, onTestFinished, test, vi } from "vitest";
import { createDelegations, type DelegationPorts } from ".";
import type { News, SessionDataRow, SessionRewind, StoredAgentSession } from "../../workplace/sessions";
import { resolveDelegationPlacement } from "./placement";
import { buildCollaboratorPrompt } from "./texts";

/**
 * The reference is given with each order and also returned by the `forChild` port, so an order and
 * the preset found for it agree. It is `as const` to keep the literal types.
 */
const presetReference = { presetId: "standard", presetScope: "builtin-meta" } as const;
/**
 * Only `small` is enabled. `large` is listed but switched off, so a test can ask for a model that
 * the channel knows and must still be refused.
 */
const channel = {
  name: "本机",
  provider: "anthropic-compatible",
  enabled: true,
  agentRuntimes: ["pi", "claude"],
  models: ["small", "large"].map((id) => ({ id, name: id, enabled: id === "small" })),
} as const;

/** All orders of a test come with it. */
const ORDER = "t";

/**
 * Puts the `frame` lines of each piece of news before its text. Tests can then match with one
 * pattern across several pieces, and no news gives the empty string.
 */
const wordsOf = (news: readonly News[]) => news.map(({ frame = [], text }) => [...frame, text].join("\n")).join("\n");

/**
 * What `deliver` is called with: first the request, then the options that carry `onComplete`. The
 * bench keeps the whole tuple, because a test ends a turn by calling that callback itself.
 */
type Turn = Parameters<DelegationPorts["runs"]["deliver"]>;

/**
 * Builds one host with its own turns, wakes and stops. Handing the `records` of an earlier bench
 * to a second call plays a restart: the sessions are still there, but the new bench has no running
 * turn. `memory` counts in GiB, and the runtime applies to the sessions made through `add`.
 */
function start({
  runtime = "pi" as "pi" | "claude",
  memory = 1,
  records = new Map<string, StoredAgentSession>(),
} = {}) {
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  // Serves both to create and to update. The defaults come first, so the given fields win, and an
  // update passes the whole old record with its patch. Each call puts a new object into the map,
  // so a record that a test holds on to goes stale after an update and has to be looked up again.
  const add = (session: Partial<StoredAgentSession>) => {
    // With the parent stored first, the first child becomes `s1`, the next `s2`. The ids stay
    // distinct because nothing here removes a record.
    const id = session.id ?? `s${records.size}`;
    const record = { id, title: id, createdAt: 1, updatedAt: 1, workspaceId: "w", agentRuntime: runtime, ...session };
    records.set(id, record as StoredAgentSession);
    return record as StoredAgentSession;
  };
  // This also runs when records are handed over, and then it writes the parent anew. What an
  // earlier bench had noted on the parent's record is lost, while the children's records stay as
  // they were.
  add({ id: "parent", channelId: "c", modelId: "small" });
  const turns = new Map<string, Turn>();
  const wakes: string[] = [];
  let whoWoke: Turn[1];
  const stops: string[] = [];
  const notices: SDKMessage[] = [];
  const network = { isAway: false };
  let follow: ((rewind: SessionRewind) => unknown) | undefined;
  const gone = new Set<string>();
  const told: News[] = [];
  const goneRuns = { conversation: new Set<string>(), files: new Set<string>() };
  // `gone` is changed before `follow` is called, because the listener may ask `takenBackIn` and
  // must get the new state. As all tool calls of a bench carry the same `ORDER`, one take-back
  // hits all orders given so far, not a single child.
  const rewound = (isUndo: boolean, callIds: string[]) => {
    if (isUndo) gone.clear();
    else gone.add(ORDER);
    const turns = { promptIds: [], runIds: [], callIds: [ORDER] };
    const conversation = { callIds: new Set(callIds), cutAt: undefined };
    follow?.({ sessionId: "parent", id: "r", isUndo, turns, conversation });
  };
  const ports = {
    sessions: {
      getSession: (id: string) => records.get(id),
      listSessions: () => [...records.values()],
      createSession: ({ fields, ...input }: { fields: object }) => add({ ...input, ...fields }),
      updateSession: (id: string, patch: object) => add({ ...records.get(id)!, ...patch }),
      getWorkspace: () => ({ id: "w", slug: "w" }),
      foldersOf: (id: string) => ({ cwd: "/parent", contextDir: `/${id}/.context` }),
      permissionCapOf: () => undefined,
      readPage: async () => ({ messages: [] }),
      // The parent is asked about tool calls and a child about runs, so each answer leaves the
      // other set empty. `part` matters for children only: taking back files leaves the
      // conversation's set untouched.
      takenBackIn: (id: string, part: keyof typeof goneRuns) =>
        id === "parent"
          ? { runIds: new Set(), callIds: gone }
          : { runIds: new Set(goneRuns[part]), callIds: new Set() },
      appendMessages: (_: string, said: SDKMessage[]) => void notices.push(...said),
      news: { noteTold: () => {}, noteRead: () => {}, add: (_: string, ...news: News[]) => void told.push(...news) },
      // Keeps the `follow` callback of the row that was added last, and clears it when that row
      // has none. `rewound` and `rewindChild` call it with `?.`, so without such a row they would
      // change the sets and tell nobody.
      addSessionData: ({ comesFrom }: SessionDataRow) =>
        (follow = typeof comesFrom === "object" && "follow" in comesFrom ? comesFrom.follow : undefined),
    },
    runs: {
      isReady: () => true,
      isAtLimit: () => false,
      // There is no `await` in the body, so a turn is noted before `deliver` returns, and tests
      // may look at `wakes` and `turns` right after an `end`. Turns are kept by title: two open
      // children of the same title would overwrite each other.
      async deliver(...turn: Turn) {
        const [{ sessionId, userMessage }, asker] = turn;
        // Building the array pushes the message to `wakes`, and the destructuring takes only its
        // first element, the asker. `whoWoke` therefore belongs to the latest wake.
        if (sessionId === "parent") [whoWoke] = [asker, wakes.push(userMessage)];
        else turns.set(records.get(sessionId)!.title, turn);
      },
      // A session has an owner as long as its turn stands in `turns`. `stopAndWait` only writes
      // down the title and the reason, it does not end the turn. A test that wants the stopped
      // turn to be over has to call `end` with the fitting outcome.
      ownerOf: (id: string) =>
        [...turns.values()].some(([{ sessionId }]) => sessionId === id)
          ? { stopAndWait: async (reason: string) => void stops.push(`${records.get(id)!.title} ${reason}`) }
          : undefined,
    },
    presets: {
      policyOf: () => ({ permissionMode: "auto" }),
      forChild: () => ({ presetReference, preset: { name: "标准" } }),
      choicesForChild: () => [],
    },
    findChannel: () => channel,
    whyUnreachable: async () => (network.isAway ? "没有网络" : undefined),
    graphs: { load: async () => ({ nodes: {} }), append: () => {} },
    answerAsParent: () => ({ answered: true }),
    pursuesGoal: () => false,
    memory: memory * 1024 ** 3,
  };
  // The cast goes through `unknown` because the ports cover only what these tests reach. The
  // compiler will not report a port that is missing here; it shows up as a failure when the test
  // runs.
  const delegations = createDelegations(ports as unknown as DelegationPorts);
  // Goes the way of a real tool call: find the tool for that session, parse the input with its
  // schema, run it and read the first text block as JSON. A refusal by the schema or by the tool
  // rejects the promise. The result type is loose, so callers cast it to the shape they need.
  const call = async (name: string, input: object = {}, session = "parent") => {
    const tool = delegations.toolsFor({ sessionId: session }).find((each) => each.name === name);
    if (!tool) throw new Error(`no tool ${name}`);
    const outcome = await tool.run(tool.input.parse(input), { toolUseId: ORDER, signal: new AbortController().signal });
    const [content] = outcome.content;
    return JSON.parse(content?.type === "text" ? content.text : "") as Record<string, never>;
  };
  return {
    delegations,
    records,
    turns,
    wakes,
    stops,
    notices,
    network,
    call,
    takeBack: () => rewound(false, []),
    bringBack: () => rewound(true, [ORDER]),
    give: (title: string, more: object = {}) =>
      call("delegate_agent", { task: `做${title}`, title, presetReference, ...more }),
    told,
    /** The person speaks with a child, and its turn ends so. */
    async speakWith(title: string, completion: Partial<RunCompletion> = {}, meanwhile = () => {}) {
      const session = [...records.values()].find((each) => each.title === title)!;
      const stop = new AbortController().signal;
      const turn = { session, request: { initiator: "user" }, runId: "再来", isWord: true, stop };
      const hooks = await delegations.companion.begin(turn as never);
      meanwhile();
      const content = [{ type: "text" as const, text: `${title}又好了` }];
      const messages = [{ type: "assistant" as const, message: { content } }];
      const common = { sessionId: session.id, runId: "再来", messages, stoppedByUser: false };
      hooks?.end?.({ ...common, outcomeStatus: "completed", ...completion });
    },
    /** The person takes back what a run has done there. */
    rewindChild(title: string, part: keyof typeof goneRuns, runId: string, isUndo = false) {
      const { id: sessionId } = [...records.values()].find((each) => each.title === title)!;
      if (isUndo) goneRuns[part].delete(runId);
      else goneRuns[part].add(runId);
      const turns = { promptIds: [], runIds: [runId], callIds: [] };
      const conversation = part === "conversation" ? { callIds: new Set<string>(), cutAt: undefined } : undefined;
      follow?.({ sessionId, id: "r", isUndo, turns, conversation });
    },
    /** The model of the woken parent did not answer. */
    failWake() {
      const messages = [{ type: "assistant" as const, message: { content: [] }, _errorCode: "service_unavailable" }];
      whoWoke?.onComplete?.({ sessionId: "parent", messages, stoppedByUser: false, outcomeStatus: "failed" });
    },
    end(title: string, completion: Partial<RunCompletion> = {}) {
      const [{ sessionId }, options] = turns.get(title)!;
      // With background tasks pending the turn stays open, so the same title can be ended a second
      // time. Otherwise it is removed before `onComplete` runs: if that callback delivers a new
      // turn for the same child, removing afterwards would throw away the new one.
      if (!completion.backgroundTasksPending) turns.delete(title);
      const message = {
        type: "assistant" as const,
        message: { content: [{ type: "text" as const, text: `${title}好了` }] },
      };
      const common = { sessionId, messages: [message], stoppedByUser: false, outcomeStatus: "completed" as const };
      options?.onComplete?.({ ...common, ...completion });
    },
    // The request id comes from the title alone, so asking twice repeats the same question instead
    // of posing a second one. The child must have an open turn, as its session id is read from
    // there.
    ask(title: string, plan?: string) {
      const [{ sessionId }] = turns.get(title)!;
      const request = { requestId: `ask ${title}`, sessionId, runId: "r", toolInput: {}, toolUseId: "" };
      delegations.hearRequest(
        sessionId,
        plan
          ? { type: "asked", request: { ...request, kind: "plan", plan, allowedPrompts: [] } }
          : { type: "asked", request: { ...request, kind: "question", questions: [] } },
      );
    },
  };
}

test("when the time of a parent's work is over, a child that waits for an answer is stopped too", async () => {
  const { delegations, give, ask, stops } = start();
  await give("甲");
  ask("甲");
  // The first answer lets the wait go on and the second ends it. The child is in the middle of a
  // question and its turn is never ended by the test, so the wait can only finish through that
  // second answer, with one stop.
  const whyOver = vi.fn().mockReturnValueOnce(undefined).mockReturnValue("over");
  await delegations.childrenEnded("parent", { limitMs: 0, whyOver });
  expect([whyOver.mock.calls, stops.length]).toEqual([[[true], [true]], 1]);
});

// The values are joined as placement, then relation. An independent relation alone brings an
// independent placement with it, but an independent placement with a subtask contradicts itself.
// An expected `undefined` means that the pair is refused; an unknown placement gets the same
// message.
test.each([
  [{}, "child subtask"],
  [{ placement: "current" }, "current subtask"],
  [{ relation: "independent" }, "independent independent"],
  [{ placement: "independent", relation: "subtask" }, undefined],
  [{ placement: "elsewhere" }, undefined],
])("%j places the work as %s", (given, expected) => {
  const place = () => Object.values(resolveDelegationPlacement(given)).join(" ");
  if (expected) expect(place()).toBe(expected);
  else expect(place).toThrow("placement 与 relation 不一致");
});

test("the parent wakes once, when the last has ended, also when that one was called off", async () => {
  const { give, end, wakes, stops, call } = start();
  for (const title of ["甲", "乙", "丙"]) await give(title);
  await give("外", { relation: "independent" });
  end("甲", { backgroundTasksPending: true });
  end("乙", { outcomeStatus: "failed", resultErrors: ["没有网络"] });
  const { delegations } = (await call("list_delegations")) as never as { delegations: { delegationId: string }[] };
  await call("stop_delegation", { delegationId: delegations[2]!.delegationId });
  // `甲` had ended once with background tasks pending, which did not count. Now it is done and `乙`
  // has failed, but `丙` was only asked to stop and its turn is still open, so there is no wake
  // yet. The wake comes when `丙` ends, and `外` adds none, being independent.
  end("甲");
  expect([stops, wakes]).toEqual([["丙 delegation_cancel"], []]);
  end("丙", { outcomeStatus: "stopped", stopReason: "delegation_cancel" });
  expect(wakes).toHaveLength(1);
  expect(["甲好了", "没有网络", "丙好了"].map((words) => wakes[0]!.includes(words))).toEqual([true, true, false]);
  end("外");
  expect(wakes).toHaveLength(1);
});

test("nobody goes on with what the person has stopped, and its parent hears of it", async () => {
  const { give, end, wakes, call, delegations } = start();
  const stopped = { outcomeStatus: "stopped", stoppedByUser: true } as const;
  const news = () => wordsOf(delegations.companion.takeNews!("parent"));
  await give("甲");
  end("甲", stopped);
  expect(wakes).toEqual([]);
  await give("乙");
  end("乙");
  expect(wakes).toEqual([expect.stringMatching(/^用户自己停止了其中的子会话[^]*状态：由用户停止[^]*乙好了/)]);
  expect(await call("list_delegations")).toMatchObject({ delegations: [{ stoppedByUser: true }, {}] });
  // The wake for `乙` already told of the stopped `甲`, so nothing is left for the next turn. `丙`
  // and `丁` end without a wake, and their news has to be fetched, once.
  expect(news()).toBe("");
  await give("丙");
  end("丙", stopped);
  await give("丁");
  delegations.stopChildren("parent");
  end("丁", { outcomeStatus: "stopped", stopReason: "parent_cancel" });
  expect(news()).toMatch(/^用户停止了[^]*- 丙（[^]*上一轮停止时[^]*- 丁（/);
  expect([news(), wakes.length]).toEqual(["", 1]);
});

test("children that are called off wake nobody, also not after a rest, and what they have brought is read with the next turn", async () => {
  // The fake clock has to be in place before `start`, so that timers set by the delegations are
  // under the test's control and an hour can pass at once.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { delegations, give, end, failWake, wakes } = start();
  const news = () => wordsOf(delegations.companion.takeNews!("parent"));
  await give("甲");
  end("甲");
  failWake();
  delegations.callOffChildren("parent");
  await vi.advanceTimersByTimeAsync(3_600_000);
  // The elements are evaluated in order, so the two `news()` calls are two reads: the first brings
  // the result of `甲`, the second finds nothing. The one wake is the failed one, which is not
  // repeated after the call-off.
  expect([wakes.length, news(), news()]).toEqual([1, expect.stringContaining("甲好了"), ""]);

  await give("乙");
  await give("丙");
  end("乙");
  delegations.callOffChildren("parent");
  end("丙", { outcomeStatus: "stopped", stopReason: "parent_cancel" });
  expect([wakes.length, news()]).toEqual([1, expect.stringMatching(/- 丙（[^]*乙好了/)]);
  // What is handed out from then on is wanted.
  await give("丁");
  end("丁");
  expect(wakes).toHaveLength(2);
});

test("what was ordered in a turn that is taken back ends, and wakes nobody", async () => {
  const { give, end, takeBack, stops, wakes } = start();
  await give("甲");
  await give("乙");
  end("乙");
  takeBack();
  end("甲", { outcomeStatus: "stopped", stopReason: "parent_cancel" });
  expect([stops, wakes]).toEqual([["甲 parent_cancel"], []]);
});

// The counts are the sum of wakes after the first end, after a talk that failed and after a talk
// that succeeded. For a failed child that is 1, 1, 2: the failed talk adds nothing, the good one
// adds a wake. A child that was already done adds none, as its parent has its result.
test.each([
  ["has failed", { outcomeStatus: "failed" }, [1, 1, 2]],
  ["was stopped by the person", { outcomeStatus: "stopped", stoppedByUser: true }, [0, 0, 1]],
  ["was done", {}, [1, 1, 1]],
] as const)(
  "the person speaks with a child that %s: its parent hears when it is done after all",
  async (_, end, counts) => {
    const bench = start();
    const wakes: number[] = [];
    await bench.give("甲");
    bench.end("甲", end);
    wakes.push(bench.wakes.length);
    await bench.speakWith("甲", { outcomeStatus: "failed" });
    wakes.push(bench.wakes.length);
    // A stop of the parent is not meant for that.
    await bench.speakWith("甲", {}, () => bench.delegations.stopChildren("parent"));
    wakes.push(bench.wakes.length);
    expect(wakes).toEqual(counts);
    if (counts[2] > counts[1]) expect(bench.wakes.at(-1)).toMatch(/已完成\n- 用户在这个子会话里让它继续[^]*甲又好了/);
  },
);

test("when the last work of a child is taken back, the one before it counts again, also after a restart", async () => {
  const { give, end, speakWith, rewindChild, records } = start();
  await give("甲");
  end("甲", { runId: "一", outcomeStatus: "failed", resultErrors: ["没有网络"] });
  await speakWith("甲");
  rewindChild("甲", "conversation", "再来");
  // Looked up anew each time, because an update replaces the record and a kept object would still
  // show the old status.
  const child = () => [...records.values()].find(({ title }) => title === "甲")!;
  expect(child().delegationStatus).toBe("failed");
  rewindChild("甲", "conversation", "再来", true);
  expect(child().delegationStatus).toBe("completed");
  const { call } = start({ records });
  expect(await call("list_delegations")).toMatchObject({ delegations: [{ resultSummary: "甲又好了" }] });
});

test("what is taken back in a child is no result any more, and who knows it hears so", async () => {
  const { give, end, rewindChild, told, call } = start();
  const result = async () => {
    const { delegations: all } = (await call("list_delegations")) as never as { delegations: object[] };
    return all[0];
  };
  await give("甲");
  end("甲", { runId: "一" });
  // Taking back files leaves the status `completed` and only adds a remark to the summary. Taking
  // back the conversation below makes the child `interrupted` and its result void. All the news
  // about it carries one subject.
  rewindChild("甲", "files", "一");
  expect(await result()).toMatchObject({ status: "completed", resultSummary: /^甲好了\n\n（用户后来撤回了/ });
  rewindChild("甲", "files", "一", true);
  expect(await result()).toMatchObject({ resultSummary: "甲好了" });
  rewindChild("甲", "conversation", "一");
  expect(await result()).toMatchObject({ status: "interrupted", resultSummary: /不再成立/ });
  expect(new Set(told.map(({ subject }) => subject)).size).toBe(1);
  expect(wordsOf(told.slice(-1))).toMatch(/以这里为准[^]*甲[^]*不再成立/);
});

test("children whose order was taken back go on when it is there again", async () => {
  const { give, takeBack, bringBack, turns, stops, end, wakes } = start();
  await give("做着");
  await give("做完了");
  end("做完了");
  takeBack();
  // The second take-back must not stop the child again. The order then returns while the stopped
  // turn is still open, so the child goes on only after that turn has ended, and not at once:
  // hence the `waitFor`. The wake at the end also brings `做完了`, which had finished before the
  // take-back.
  takeBack();
  expect(stops).toEqual(["做着 parent_cancel"]);
  bringBack();
  end("做着", { outcomeStatus: "stopped", stopReason: "parent_cancel" });
  await vi.waitFor(() => expect(turns.get("做着")?.[0].userMessage).toContain("请从中断的地方继续"));
  end("做着");
  expect(wakes).toHaveLength(1);
  expect(wakes[0]).toContain("做完了好了");
});

test("they also go on when the host was started anew in between", async () => {
  const { give, takeBack, end, records } = start();
  await give("做着");
  takeBack();
  end("做着", { outcomeStatus: "stopped", stopReason: "parent_cancel" });
  const { bringBack, delegations, turns, notices, takeBack: again, stops } = start({ records });
  // The child was stopped by the take-back, not by the restart, so settling neither posts a notice
  // nor starts a turn. Only the returning order sets it going again.
  delegations.settleInterrupted();
  expect([notices, turns.size]).toEqual([[], 0]);
  bringBack();
  await vi.waitFor(() => expect(turns.get("做着")?.[0].userMessage).toContain("请从中断的地方继续"));
  again();
  expect(stops).toEqual(["做着 parent_cancel"]);
});

test("what a child had brought before its parent could hear of it is read after a restart, once", async () => {
  const { give, end, records } = start();
  await give("做完了");
  await give("做着");
  end("做完了");
  // Each call is another restart, and only the records pass from one to the next. The first reads
  // the interrupted child and the result that waited for it. The second must find both marked as
  // told, although `start` has written the parent's record anew.
  const next = () => {
    const { delegations } = start({ records });
    delegations.settleInterrupted();
    return wordsOf(delegations.companion.takeNews!("parent"));
  };
  expect(next()).toMatch(/随之中断[^]*- 做着（[^]*### 做完了[^]*做完了好了/);
  expect(next()).toBe("");
});

test("an agent that hands out work each time it is woken comes to rest until somebody speaks to it", async () => {
  const { delegations, give, end, wakes, notices } = start();
  const round = async () => {
    await give("甲");
    end("甲");
  };
  // Sixty rounds give fifty wakes and a single notice; the last ten rounds wake nobody. A turn
  // that the person starts lifts this, so the next round brings wake 51.
  for (let count = 0; count < 60; count++) await round();
  expect([wakes.length, notices.length]).toEqual([50, 1]);
  const turn = { session: { id: "parent" }, request: { initiator: "user" }, stop: new AbortController().signal };
  void delegations.companion.begin(turn as never);
  await round();
  expect(wakes).toHaveLength(51);
});

test("a parent whose provider is away hears the same again later, whatever the clock says, and gives up in the end", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { give, end, failWake, wakes, notices, network } = start();
  await give("甲");
  end("甲");
  failWake();
  network.isAway = true;
  await vi.advanceTimersByTimeAsync(8 * 3_600_000);
  expect(wakes).toHaveLength(1);
  network.isAway = false;
  await vi.advanceTimersByTimeAsync(60_000);
  for (let count = 0; count < 3; count++) {
    failWake();
    // The wall clock goes back a day while the timers run on. A wait that compared `Date.now()`
    // with a stored time would not be over after this hour. In the end there are four wakes with
    // the same text, the first and three repeats, and no more after the last failure.
    vi.setSystemTime(Date.now() - 86_400_000);
    await vi.advanceTimersByTimeAsync(3_600_000);
  }
  expect(wakes).toEqual(Array(4).fill(wakes[0]));
  expect(notices).toHaveLength(3);
});

test("a question wakes the parent once, and a wait returns for each question once", async () => {
  const { give, ask, end, wakes, call } = start();
  await give("甲");
  await give("乙");
  ask("甲");
  ask("甲");
  expect(wakes).toHaveLength(1);
  expect(wakes[0]).toContain("阻塞事件 ID：ask 甲");
  // The parent has heard of that question, so it waits on for the others.
  const wait = call("wait_for_delegations");
  ask("乙");
  expect(await wait).toMatchObject({ status: "blocked", blockedEvent: { id: "ask 乙" }, runningCount: 2 });
  end("甲");
  const { delegations } = (await call("list_delegations")) as never as { delegations: { delegationId: string }[] };
  const delegationIds = delegations.map(({ delegationId }) => delegationId);
  expect(await call("wait_for_delegations", { delegationIds, mode: "any", minCompleted: 0 })).toMatchObject({
    status: "completed",
    completedCount: 1,
  });
  end("乙");
  expect(wakes).toHaveLength(2);
  // The result of `甲` was handed over by the wait above, so the second wake holds only `乙`. The
  // question of `乙` has brought no wake of its own either, since the wait returned it.
  expect([wakes[1]!.includes("乙好了"), wakes[1]!.includes("甲好了")]).toEqual([true, false]);
});

test("the parent hears of a plan that waits for approval, until it is decided", async () => {
  const { delegations, give, ask, wakes, turns, call } = start();
  await give("甲");
  ask("甲", "一、先写测试");
  expect(wakes).toEqual([expect.stringMatching(/类型：计划审批[^]*一、先写测试/)]);
  const pending = async () => {
    const { delegations: views } = (await call("list_delegations")) as never as { delegations: object[] };
    return views[0];
  };
  expect(await pending()).toMatchObject({ pendingBlockedEvents: [{ kind: "plan", plan: "一、先写测试" }] });
  const [{ sessionId }] = turns.get("甲")!;
  // The id must be the one that `ask` has built from the title, or the plan would remain among the
  // pending events.
  delegations.hearRequest(sessionId, { type: "settled", kind: "plan", requestId: "ask 甲", behavior: "deny" });
  expect(await pending()).toMatchObject({ pendingBlockedEvents: [] });
});

test("a key finds its worker again, who can go on, and who is replaced only when that is said", async () => {
  const { give, end, records, call } = start();
  const first = (await give("甲", { taskKey: "k" })) as never as { delegation: { delegationId: string } };
  expect(await give("又", { taskKey: "k" })).toMatchObject({ reused: true, delegation: { title: "甲" } });
  await expect(give("又", { taskKey: "k", modelId: "large" })).rejects.toThrow("不同位置、关系或模型");
  await expect(give("又", { taskKey: "k".repeat(201) })).rejects.toThrow("最多 200 个字符");
  await expect(give("又", { modelId: "large" })).rejects.toThrow("模型不属于当前渠道或未启用: large");
  const { delegationId } = first.delegation;
  await expect(call("continue_delegation", { delegationId, message: "再来" })).rejects.toThrow("正在运行中");
  end("甲");
  // The new turn has to be delivered before `call` gives control back: the first `end` removed the
  // old one, and the next `end` would fail on a turn that is not there. Awaiting here would hang,
  // as the tool answers with the finished result.
  const goingOn = call("continue_delegation", { delegationId, message: "再来" });
  end("甲");
  expect(await goingOn).toMatchObject({ delegation: { status: "completed", resultSummary: "甲好了" } });
  await give("新", { taskKey: "k", forceNew: true });
  expect([...records.values()].flatMap(({ title, delegationTaskKey }) => (delegationTaskKey ? [title] : []))).toEqual([
    "新",
  ]);
});

// The parent's mode is `auto`. A stricter mode chosen by the person stays, a wider one is cut down
// to `auto`, and one that the agent had set gives way to the parent's.
test.each([
  ["plan", "user", "plan"],
  ["bypassPermissions", "user", "auto"],
  ["plan", "agent", "auto"],
] as const)("a worker in %s by its %s goes on under a parent in auto in %s", async (permissionMode, source, next) => {
  const { give, end, records, call } = start();
  const { delegation } = (await give("甲")) as never as { delegation: { delegationId: string } };
  end("甲");
  const child = [...records.values()].find(({ title }) => title === "甲")!;
  // Changes the stored object itself, which works because `child` was read after the last update.
  // The mode is then checked before anything is awaited, so it must be set by the time the turn is
  // handed over.
  Object.assign(child, { permissionMode, permissionModeSource: source });
  const goingOn = call("continue_delegation", { delegationId: delegation.delegationId, message: "再来" });
  expect(records.get(child.id)!.permissionMode).toBe(next);
  end("甲");
  await goingOn;
});

test("one level deep, so many at once, and a batch goes on behind a refusal", async () => {
  // One blank task among fifty makes 49 created and 1 failed, and the items behind it still run.
  // The failed one takes no place: one more order fits, and the next is refused at 50.
  const { delegations, turns, records, call } = start();
  const items = Array.from({ length: MAX_RUNNING_DELEGATIONS }, (_, index) => ({
    task: index === 1 ? " " : `第${index}`,
    presetReference,
  }));
  expect(await call("delegate_agents", { items })).toMatchObject({
    createdCount: 49,
    failedCount: 1,
    failures: [{ index: 1 }],
  });
  await call("delegate_agent", { task: "满了", presetReference });
  await expect(call("delegate_agent", { task: "多了", presetReference })).rejects.toThrow(
    "已有 50 个运行中的协作子会话，最多允许 50 个",
  );
  expect(turns.size).toBe(50);
  const child = [...records.values()].find(({ delegationDepth }) => delegationDepth)!;
  expect(delegations.toolsFor({ sessionId: child.id })).toEqual([]);
});

test("children that are programs stand in line, where the person can call them off; one that asks makes room", async () => {
  const { delegations, give, ask, end, records, turns, call } = start({ runtime: "claude" });
  for (let count = 0; count < 11; count++) await give(`子${count}`);
  expect(turns.size).toBe(8);
  const { delegations: listed } = (await call("list_delegations")) as unknown as {
    delegations: { title: string; inLine?: string }[];
  };
  expect(listed.flatMap(({ title, inLine }) => (inLine ? [title] : []))).toEqual(["子8", "子9", "子10"]);
  await give("不要了");
  const { sourceDelegationId: delegationId } = [...records.values()].find(({ title }) => title === "不要了")!;
  const stop = async () => (await call("stop_delegation", { delegationId })) as unknown;
  expect([await stop(), await stop()]).toEqual(
    [true, false].map((stopped) => ({ stopped, delegation: expect.anything() })),
  );
  ask("子0");
  expect(turns.has("子8")).toBe(true);
  const last = [...records.values()].find(({ title }) => title === "子10")!;
  expect([delegations.companion.callOff!(last.id), records.get(last.id)!.delegationStatus]).toEqual([
    true,
    "interrupted",
  ]);
  // Eight ran at first. `子0` asks and gives its place to `子8`, which makes nine open turns. `子1`
  // ends and `子9` moves up, so it is nine again, while `子10` was called off in line and stays out.
  end("子1");
  expect([turns.has("子9"), turns.has("子10"), turns.size]).toEqual([true, false, 9]);

  for (let count = 11; count < 30; count++) await give(`子${count}`);
  // `turns.has` is checked at each step, so children let in by an earlier question ask in their
  // turn too. Each question makes room, yet the open turns stop at 16 here. With 64 GiB, 32 of 40
  // run without any question.
  for (let count = 2; count < 30; count++) if (turns.has(`子${count}`)) ask(`子${count}`);
  expect(turns.size).toBe(16);

  const large = start({ runtime: "claude", memory: 64 });
  for (let count = 0; count < 40; count++) await large.give(`子${count}`);
  expect(large.turns.size).toBe(32);
});

test("a child knows that it shares its parent's folder, and has a .context of its own", async () => {
  const { give, turns, records } = start();
  await give("甲");
  const [{ userMessage, sessionId }] = turns.get("甲")!;
  expect(records.get(sessionId)!.title).toBe("甲");
  expect(userMessage).toContain("在同一个文件夹里工作");
  expect(userMessage).toContain(`/${sessionId}/.context`);
});

test("after a restart nothing is running, both the person and the agent are told, and what was can go on", async () => {
  const { delegations, records, notices, call } = start();
  const child = { title: "旧", parentSessionId: "parent", sourceDelegationId: "d", channelId: "c", modelId: "small" };
  // Put into the map by hand with status `running` but without a turn, which is how a child looks
  // when the host went away in the middle of its work.
  records.set("old", {
    id: "old",
    createdAt: 1,
    updatedAt: 2,
    workspaceId: "w",
    delegationStatus: "running",
    ...child,
  });
  delegations.settleInterrupted();
  expect(notices).toMatchObject([{ message: "1 个子会话因 Riziro 退出而中断；发送消息即可继续" }]);
  expect([
    wordsOf(delegations.companion.takeNews!("parent")).includes("旧（委派 ID：d）"),
    delegations.companion.takeNews!("parent"),
  ]).toEqual([true, []]);
  expect(await call("list_delegations")).toMatchObject({ runningCount: 0, delegations: [{ status: "interrupted" }] });
  expect(await call("stop_delegation", { delegationId: "d" })).toMatchObject({
    stopped: false,
    note: /^该委派不在当前运行内存中/,
  });
});

// The task has blank lines and a heading of its own. The title text must give it back whole, so
// the end of the task cannot be taken from the first heading in the prompt.
test("people see the task that was handed over, without what the child is told about it", () => {
  const task = "写一页指南。\n\n## 输出要求\n\n三步以内";
  const given = {
    parentSessionId: "p",
    delegationId: "d",
    role: "custom",
    relation: "subtask",
    task,
    contextDir: "/d",
    isShared: true,
  };
  const content = [{ type: "text" as const, text: buildCollaboratorPrompt(given) }];
  expect(userMessageTitleText({ type: "user", message: { content } })).toBe(task);
});
