/** What turns change beside the conversation and the files goes back with them, on the whole host with both real runtimes. */
import { randomUUID } from "node:crypto";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentGoal } from "@riziro/shared/goals";
import type { RewindMode } from "@riziro/shared/messages";
import { describe, test, type TestContext } from "vitest";
import type { Script } from "../../../tools/model-provider";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/**
 * One scripted reply that only speaks, which is enough to close a turn.
 */
const say = (text: string): Script => ({ steps: [{ say: text }] });
const call = (name: string, input: object): Script => ({ steps: [{ call: name, with: input }] });
/**
 * One goal round takes two replies: the tool call that reports the status, then a closing line.
 * Callers spread the pair into play, so two reports make four replies in order.
 */
const report = (status: string, summary: string) => [
  call("mcp__goal__update_goal", { status, summary, evidence: ["book.md"] }),
  say("本轮到此"),
];

describe.each(["pi", "claude"] as const)("%s", (runtime) => {
  // Each test gets a host of its own, and its end is registered before anything else can fail, so
  // it is shut down after a failed assertion too.
  async function begin({ onTestFinished }: TestContext) {
    const host = await startAgentHost(runtime);
    onTestFinished(host.end);
    const { sessionId } = host;
    // The added condition holds only for requests that offer tools, so a request without any does
    // not use up a reply meant for the conversation.
    const play = (...scripts: Script[]) =>
      host.provider.play(
        ...scripts.map((script) => ({ ...script, when: (q: { toolNames: string[] }) => q.toolNames.length > 0 })),
      );
    // The replies must be queued before the prompt is sent. The turn's id is made here and
    // returned, since it is what a later rewind names as its target.
    async function turn(prompt: string, ...work: Script[]) {
      play(...work, say("好了"));
      const turnId = randomUUID();
      await (await host.send(prompt, turnId)).end();
      return turnId;
    }
    // Rewinding takes two calls: the first makes a plan, the second carries it out by the plan's
    // id and the revision it was made at. The target is the point before the turn, so the named
    // turn itself goes as well.
    async function rewind(turnId: string, mode: RewindMode = "both") {
      const target = { kind: "before-turn", turnId } as const;
      const { plan } = await host.page.call("agent:rewind-prepare", { sessionId, target, mode });
      const expectedRevision = plan.revision;
      await host.page.call("agent:rewind-execute", { sessionId, planId: plan.planId, expectedRevision });
    }
    // Takes the first recovery in the list, so a rewind must have been executed before this is
    // called.
    async function undo() {
      const { recoveryId, revision } = (await host.page.call("agent:rewind-recoveries", sessionId))[0]!;
      await host.page.call("agent:rewind-undo", { sessionId, recoveryId, expectedRevision: revision! });
    }
    return { host, sessionId, play, turn, rewind, undo, asked: () => host.asked().at(-1)! };
  }

  test("mode, preset, tasks and proofs are those from before the turn, and after an undo those from after it", async (context) => {
    const { expect } = context;
    const { host, sessionId, turn, rewind, undo, asked } = await begin(context);
    const { cwd } = host;
    // The test script passes exactly when made.txt exists, which ties the proof to a file that a
    // rewind can take away.
    writeFileSync(join(cwd, "package.json"), JSON.stringify({ scripts: { test: "test -e made.txt" } }));
    // Collects what the comparisons need in one plain object. A session without a graph yields an
    // empty task list, and under claude the ledger is simply false, so toEqual works for both
    // runtimes.
    async function state() {
      const { permissionMode, permissionModeSource, presetId, stoppedByUser, lastInterruptReason } =
        await host.record();
      const { nodes = {} } = (await host.page.call("agent:get-graph", sessionId)) ?? {};
      const ledger = await host.page.call("agent:get-pi-harness-snapshot", sessionId);
      return {
        record: { permissionMode, permissionModeSource, presetId, stoppedByUser, lastInterruptReason },
        tasks: Object.values(nodes).map(({ subject, status }) => `${subject} ${status}`),
        ledger: runtime === "pi" && ledger,
        hasFile: existsSync(join(cwd, "made.txt")),
      };
    }
    const task = { subject: "写文件", description: "@verify: npm test" };
    await turn("分两步做：先建一个任务", call("TaskCreate", task));
    // Set between the two turns, so the state before the second one already has plan mode in it.
    await host.page.call("agent:update-session-permission-mode", sessionId, "plan");
    const before = await state();

    // Started but not awaited yet: the turn below asks to leave plan mode and needs this answer
    // while it runs. Awaiting it here would wait for a request that nothing has made.
    const approved = until(async () => (await host.page.call("agent:get-pending-requests")).exitPlans[0]).then(
      ({ sessionId, runId, requestId }) =>
        host.page.call("agent:exit-plan-mode:respond", { sessionId, runId, requestId, action: "approve_auto" }),
    );
    // The order matters: plan mode is left first, and the file is written before npm test looks
    // for it.
    const second = await turn(
      "把会话切换到代码模式，再写文件",
      call("ExitPlanMode", { plan: "先写文件" }),
      call("mcp__agent-presets__preset_switch_session", { targetId: "code", targetScope: "builtin-meta" }),
      call("Write", { file_path: join(cwd, "made.txt"), content: "一" }),
      call("Bash", { command: "npm test" }),
    );
    await approved;
    const after = await state();
    // Makes sure that the turn has changed something; otherwise the comparisons after the rewind
    // and the undo would prove nothing.
    expect(after).toMatchObject({ record: { permissionMode: "bypassPermissions", presetId: "code" }, hasFile: true });
    if (runtime === "pi") expect(JSON.stringify(after.ledger)).toContain("verified");

    await rewind(second);
    expect(await state()).toEqual(before);
    await undo();
    expect(await state()).toEqual(after);

    // Only the files go: nothing is proven any more, and the conversation keeps what was agreed in it.
    await rewind(second, "files");
    expect(await state()).toMatchObject({
      record: { permissionMode: "bypassPermissions", presetId: "code" },
      hasFile: false,
    });
    // A new turn is needed to get a request whose text shows what the model is told after the
    // files went.
    await turn("测试还通过吗");
    expect(asked()).not.toContain("assurance: verified");

    // What the person has chosen since is theirs.
    await host.page.call("agent:update-session-permission-mode", sessionId, "auto");
    await host.restart();
    await rewind(second);
    // The mode was chosen after the turn and stays, while the preset was last changed by the turn
    // itself and goes back.
    expect(await state()).toMatchObject({ record: { permissionMode: "auto", presetId: before.record.presetId } });
  });

  test("a goal goes on from where it stood before the turn", async (context) => {
    const { expect } = context;
    const { host, sessionId, play, turn, rewind, undo, asked } = await begin(context);
    // The exclamation mark only quiets the type checker; after the command is rewound this does
    // return null, as checked below.
    const goal = async () => (await host.page.call("agent:goal-get", sessionId))!;
    // Goal rounds run on without a call that the test could await, so it waits for the status
    // instead.
    const comesTo = (status: AgentGoal["status"]) => until(async () => (await goal()).status === status);
    const todos = () => host.page.call("planning:list-todos");
    // Finds the newest message that carries a goal iteration; its uuid serves as the turn id for a
    // rewind.
    const lastTurn = async () => (await host.log()).findLast(({ _goalIteration }) => _goalIteration)!.uuid!;
    await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
    await turn("你好，先看看这里有什么文件");

    // Two rounds: the first reports "continue", the second "blocked". Rewinding the second leaves
    // iteration 1 with the first round's summary, and the goal paused.
    play(...report("continue", "写了第一章"), ...report("blocked", "第二章写谁"));
    await host.page.call("agent:goal-start", sessionId, "写一本书");
    await comesTo("blocked");
    expect(await todos()).toMatchObject([{ status: "open" }]);
    const blocked = await goal();
    await rewind(await lastTurn());
    expect(await goal()).toMatchObject({ status: "paused", iteration: 1, lastSummary: "写了第一章" });
    expect(await todos()).toMatchObject([{ status: "completed" }]);
    await undo();
    const { status, iteration, lastSummary, history, lifecycle } = blocked;
    expect(await goal()).toMatchObject({ status, iteration, lastSummary, lifecycle });
    // Only the number of history entries is compared, not their content.
    expect((await goal()).history).toHaveLength(history!.length);
    expect(await todos()).toMatchObject([{ status: "open" }]);

    // An answer wakes it, and its limit is one that it can come back from.
    await host.page.call("agent:goal-update", sessionId, { limits: { maxIterations: 3 } });
    // The first reply answers the person's message, the other two are the goal's third round,
    // which reaches the limit of 3. Rewinding that round leaves iteration 2, so there is room for
    // one more.
    play(say("记下了"), ...report("continue", "写了第二章"));
    await (await host.send("写老王")).end();
    await comesTo("budget_limited");
    await rewind(await lastTurn());
    await host.restart();
    expect(await goal()).toMatchObject({ status: "paused", iteration: 2, limits: { maxIterations: 3 } });
    // Marks where the requests so far end, so that the prompts checked below are only those sent
    // after the rewind and the restart.
    const known = host.asked().length;
    play(say("好"), ...report("complete", "写完了"));
    await (await host.send("接着做")).end();
    await comesTo("completed");
    const prompts = host.asked().slice(known).join();
    // The resumed goal must quote the last report that still stands, the blocked one, and not the
    // report of the round that was rewound.
    expect(prompts).toContain("上一轮的汇报：第二章写谁");
    expect(prompts).not.toContain("写了第二章");

    // With the command that has set it up the goal goes, too.
    const command = (await host.log()).find((message) => JSON.stringify(message).includes("/goal 写一本书"))!;
    await rewind(command.uuid!);
    expect(await goal()).toBeNull();
    await undo();
    expect(await goal()).toMatchObject({ status: "completed", goal: "写一本书" });
    expect(asked()).not.toContain("写了第二章");
  });

  test("a goal that was set while the agent worked goes with its command, and with nothing before that", async (context) => {
    const { expect } = context;
    const { host, sessionId, play, turn, rewind, undo } = await begin(context);
    const goal = () => host.page.call("agent:goal-get", sessionId);
    await turn("你好");
    // The wait of a second keeps the first turn open long enough for the goal to be set while it
    // runs; the report is for the round that follows.
    play({ steps: [{ say: "先看看" }, { waitMs: 1000 }, { say: "看完了" }] }, ...report("complete", "写完了"));
    const talk = await host.send("看看目录");
    await host.page.call("agent:goal-start", sessionId, "写一本书");
    await talk.end();
    await until(async () => (await goal())?.status === "completed");
    const command = (await host.log()).find((message) => JSON.stringify(message).includes("/goal 写一本书"))!;
    await rewind(command.uuid!);
    expect(await goal()).toBeNull();
    await undo();
    expect(await goal()).toMatchObject({ status: "completed", lastSummary: "写完了" });
  });

  test("news come again when the question that has brought them goes", async (context) => {
    const { expect } = context;
    const { host, sessionId, turn, rewind, asked } = await begin(context);
    const { cwd } = host;
    await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
    const write = (name: string) => call("Write", { file_path: join(cwd, name), content: name });
    const first = await turn("第一问：写甲", write("甲.txt"));
    const second = await turn("第二问：写乙", write("乙.txt"));
    await rewind(second, "files");
    await rewind(first, "files");
    // The global flag makes match return every occurrence, so its length is a count; without it
    // two notices would still give 1.
    const NOTICE = /<workspace_rewind_notice>/g;
    // Counts the notices in the last message of a request only. Without a notice match gives null
    // and the result is undefined, not 0.
    const toldIn = (body: string) =>
      (JSON.parse(body) as { messages: unknown[] }).messages
        .slice(-1)
        .map((m) => JSON.stringify(m).match(NOTICE)?.length)[0];

    let third = await turn("第三问：现在有什么文件");
    expect(toldIn(asked())).toBe(2);
    // This drops the question that carried both notices, so the question asked in its place must
    // bring both again.
    await rewind(third, "conversation");
    await host.restart();
    third = await turn("第三问，改过：现在有什么文件");
    expect(toldIn(asked())).toBe(2);
    await turn("第四问：还有呢");
    expect(toldIn(asked())).toBeUndefined();

    // Searching from the end, this finds the entry just before the third question, or failing that
    // the second question. A fork cut there has not been told the notices yet.
    const reply = (await host.log()).findLast(
      ({ uuid }, place, log) => log[place + 1]?.uuid === third || uuid === second,
    )!;
    const fork = await host.page.call("agent:fork-session", { sessionId, upToMessageUuid: reply.uuid! });
    host.provider.play({ ...say("在"), when: ({ toolNames }) => toolNames.length > 0 });
    const asks = host.asked().length;
    const sent = {
      sessionId: fork.id,
      userMessage: "分叉里看看文件",
      channelId: host.channelId,
      modelId: fork.modelId!,
    };
    await host.page.call("agent:send-message", { ...sent, uuid: randomUUID() });
    // Sending does not wait for the turn here, so the test waits until one more request has
    // arrived.
    await until(() => host.asked().length > asks);
    expect(toldIn(asked())).toBe(2);
  });
});

test("a fork hears that a command answers to its source, and what a refused question has brought is told again", async ({
  expect,
  onTestFinished,
}) => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { sessionId, cwd } = host;
  await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
  const play = (...scripts: Script[]) =>
    host.provider.play(...scripts.map((script): Script => ({ ...script, when: (q) => q.toolNames.length > 0 })));
  // Every question starts with "第", so the last but one piece is what stands between the previous
  // "第" and the newest question. News told with earlier questions is thus left out. This holds
  // only while prompts and replies use that character nowhere else.
  const news = () => /<background_tasks>(.*?)<\/background_tasks>/.exec(host.asked().at(-1)!.split("第").at(-2)!)?.[1];
  // The file shows that the command has started, and the sleep keeps it running far longer than
  // the test needs.
  const serve = { command: "touch up; sleep 600", description: "服务", run_in_background: true, keeps_running: true };
  play(call("Bash", serve), say("开了"));
  await host.turn("第一问：开一个服务");
  await until(() => existsSync(join(cwd, "up")));

  // Forking at the last reply puts the start of the service into the fork's history, though the
  // service belongs to the source session.
  const reply = (await host.log()).findLast(({ type }) => type === "assistant")!;
  const { id, modelId } = await host.page.call("agent:fork-session", { sessionId, upToMessageUuid: reply.uuid! });
  play(say("在"));
  const asked = host.asked().length;
  const sent = { sessionId: id, channelId: host.channelId, modelId: modelId!, uuid: randomUUID() };
  await host.page.call("agent:send-message", { ...sent, userMessage: "第二问：看看分叉里的文件" });
  await until(() => host.asked().length > asked);
  expect(news()).toMatch(/（服务）属于分叉前的会话/);

  await host.restart({ isKilled: true });
  play({
    refusal: { status: 400, message: "Your request was rejected because of sensitive content (content_filter)" },
  });
  expect(await host.turn("第三问：说不得的话")).toMatchObject({ errorCode: "content_refused" });
  // The refused request did carry the news. As that question failed, the fourth must carry it
  // again, and only after that one is answered does the fifth come without it.
  expect(news()).toContain("（服务）已不在运行");
  play(say("好"), say("好"));
  await host.turn("第四问：再看看文件");
  expect(news()).toContain("（服务）已不在运行");
  await host.turn("第五问：还有文件吗");
  expect(news()).toBeUndefined();
});
