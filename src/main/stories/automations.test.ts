/** Agents at work without anybody, on the whole host with both real runtimes. */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve, sep } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test, vi } from "vitest";
import { whyUnreachable } from "../models/channels/reachability";
import { MODEL, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";
import { copyFolder } from "../../../tools/testing/copy-folder";

// The spy keeps the real functions and only records their calls, so the tests run the real
// reachability check. One test further down holds back a single answer through it.
vi.mock("../models/channels/reachability", { spy: true });

provideHome();

test.for<AgentRuntime>(["pi", "claude"])("on %s", async (runtime, { expect }) => {
  const host = await startAgentHost(runtime);
  const { layout, provider, workspace } = host;
  // Read afresh on each call, since windows open and close during the test: the first one here is
  // at first the host's own page, later the planning window.
  const windows = () => host.desktop.windows.all();
  // It asks through whichever window is first, because the host's own page is closed halfway. The
  // first entry stays the automation under test while others are added and deleted behind it.
  const automation = async () => (await windows()[0]!.page.call("automation:list"))[0]!;
  // The length must match exactly, so a run too many is not passed over: with four entries,
  // waiting for three does not succeed. The newest run stands first.
  const runs = async (count: number) => {
    await until(async () => (await automation()).runHistory.length === count);
    return (await automation()).runHistory;
  };
  // Relative paths of an agent's tools end up in this folder, so a file in it shows from outside
  // how far a run has come.
  const folderOf = (sessionId: string) => join(layout.agentWorkspacesDir, workspace.slug, "sessions", sessionId);
  copyFolder("shipped/default-skills/automation", join(layout.agentWorkspacesDir, workspace.slug, "skills/automation"));
  try {
    // One sentence is enough: the Skill comes along by itself, and says how it is done well.
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    const task = { name: "清点", prompt: "数一数文件，写进 count.txt", scheduleType: "daily", timeOfDay: "09:00" };
    // One script answers one request of the model: the first calls the tool, the second speaks
    // once the tool's result has come back.
    provider.play(
      { steps: [{ call: "mcp__automation__create_automation", with: task }] },
      { steps: [{ say: "每天九点会数" }] },
    );
    await host.turn("每天早上九点帮我数一数文件");
    // The last request is the one that follows the tool call, so this text has reached the model
    // by the end of the turn.
    expect(host.asked().at(-1)).toContain("到点运行时没有人在旁边");
    const created = await automation();
    // The time was given as one string and is kept as a list, here "09:00" as ["09:00"]. The
    // runtime is that of the session which ordered it.
    expect(created).toMatchObject({ name: "清点", active: true, timeOfDay: ["09:00"], agentRuntime: runtime });

    // The machine sleeps over nine o'clock.
    provider.play(
      { steps: [{ call: "Write", with: { file_path: "count.txt", content: "42" } }] },
      { steps: [{ say: "数完了" }] },
    );
    // The real clock is kept before it is replaced, as the replacement calls it and would
    // otherwise call itself without end.
    const now = Date.now;
    // This lands one minute past the due time. At 14:00, with the next run at 09:00 tomorrow, it
    // is 19 hours and one minute. As a constant offset it lets the clock run on from there.
    const ahead = created.nextRunAt! + 60_000 - now();
    vi.spyOn(Date, "now").mockImplementation(() => now() + ahead);
    // Replacing Date.now moves no timer that is already set, so the host has to be told of the
    // waking. The clock must have jumped before that, or nothing would be due yet.
    host.desktop.presence.happens("resumed");
    const [done] = await runs(1);
    const sessionId = done!.sessionId;
    expect(done!.status).toBe("success");
    expect(await host.page.call("agent:get-session-meta", sessionId)).toMatchObject({ sourceAutomationId: created.id });
    expect(readFileSync(join(folderOf(sessionId), "count.txt"), "utf8")).toBe("42");
    expect(host.asked().at(-1)).toContain("这次执行本身就是那个定时任务");
    // Both sides are on the shifted clock: the missed time has been made up for by one run, and
    // the next lies ahead of the moment of waking.
    expect((await automation()).nextRunAt).toBeGreaterThan(Date.now());

    // Only the planning window is open. The person is told of an end, and once of a question; a click leads to it.
    await host.page.call("planning:open-window");
    // This closes the host's own page, and the planning window moves up to index 0. From here on
    // calls go through the window list and not through host.page.
    await windows()[0]!.userCloses();
    // The same array is watched while it grows, so the waits below count from what it already
    // holds.
    const { shown } = host.desktop.notices;
    // Of what ends on a Core the host has told all the same.
    const alreadyTold = process.env.ON_CORE ? 1 : 0;
    // The first run's notice, where one is expected, has to be in before the next run starts.
    // Otherwise it could be taken for that run's.
    await until(() => shown.length === alreadyTold);
    provider.play({ steps: [{ say: "还是 42" }] });
    await windows()[0]!.page.call("automation:run-now", created.id);
    await until(() => shown.length === alreadyTold + 1);
    // The count of earlier notices is also the index of the new one: index 0 without a Core, index
    // 1 with one.
    expect(shown[alreadyTold]).toMatchObject({ title: "自动化任务已完成", body: "清点" });
    const options = ["甲", "乙"].map((label) => ({ label, description: label }));
    const question = { question: "数哪个？", header: "选择", multiSelect: false, options };
    provider.play(
      { steps: [{ call: "AskUserQuestion", with: { questions: [question] } }] },
      { steps: [{ say: "好，数甲" }] },
    );
    await windows()[0]!.page.call("automation:run-now", created.id);
    await until(() => shown.length === alreadyTold + 2);
    expect(shown[alreadyTold + 1]).toMatchObject({ title: "Agent 等待你的回答", body: "[清点] 数哪个？" });
    // Only the planning window is open at this moment, so the click has to bring up a second one,
    // and the message naming the session must reach it there.
    shown[alreadyTold + 1]!.end("clicked");
    await until(() => windows().length === 2);
    const { page } = windows()[1]!;
    await until(() => page.received("tray:open-agent-session").length > 0);
    // The outer list has one entry for each message received, so the match also says that it came
    // once. The session is that of the first run: later runs go on in it.
    expect(page.received("tray:open-agent-session")).toEqual([[{ sessionId, title: "清点" }]]);
    const [request] = (await page.call("agent:get-pending-requests")).askUsers;
    // The answers are keyed by the wording of the question, and the value is the label of the
    // chosen option.
    await page.call("agent:ask-user:respond", { ...request!, answers: { "数哪个？": "甲" } });
    // Three runs by now: the one after waking, the one that said 42 again, and this one, which
    // went on to its end after the answer.
    expect((await runs(3))[0]).toMatchObject({ status: "success", sessionId });

    // Who deletes it wants nothing more of it.
    provider.play({ steps: [{ call: "Bash", with: { command: "touch counting; sleep 600" } }] });
    // The copy is made from what was read before the first run, so it brings no history of the
    // other automation along.
    const { id } = await page.call("automation:create", { ...created, name: "再数" } as never);
    await page.call("automation:run-now", id);
    const listed = async () => (await page.call("automation:list")).find((each) => each.id === id);
    // A run that is under way is among the pending triggers and not yet in the history, and its
    // session can be learned there.
    await until(async () => (await listed())!.pendingTriggers!.some(({ status }) => status === "running"));
    const { targetSessionId = "" } = (await listed())!.pendingTriggers![0]!;
    // The file shows that the shell command has really begun. The sleep after it lasts ten
    // minutes, so an earlier end can only come from the deletion.
    await until(() => existsSync(join(folderOf(targetSessionId), "counting")));
    await page.call("automation:delete", id);
    await until(async () => (await page.call("agent:get-session-meta", targetSessionId))!.stoppedByUser);

    // The run has not failed when the person deletes the session in which it runs.
    provider.play({ steps: [{ call: "Bash", with: { command: "touch counting; sleep 600" } }] });
    const again = (await page.call("automation:create", { ...created, name: "数第三遍" } as never)).id;
    await page.call("automation:run-now", again);
    const third = async () => (await page.call("automation:list")).find((each) => each.id === again)!;
    // The wait hands back the first value that counts as true, so it ends with the id of the
    // session as soon as the run has one.
    const itsSession = await until(async () => (await third()).pendingTriggers![0]?.targetSessionId);
    await until(() => existsSync(join(folderOf(itsSession), "counting")));
    await page.call("agent:delete-session", itsSession);
    await until(async () => (await third()).runHistory.length === 1);
    expect((await third()).runHistory).toMatchObject([{ status: "error", error: expect.stringContaining("已删除") }]);
    // The run stands in the history as an error, yet it does not count towards the failures in a
    // row. A counter that is not there counts as zero.
    expect((await third()).consecutiveFailures ?? 0).toBe(0);
    await page.call("automation:delete", again);

    const { id: nextId } = await page.call("automation:create", {
      ...created,
      name: "复查",
      boundSessionId: sessionId,
    } as never);
    // A host that ends in the middle of a run neither repeats it nor forgets it, and blames nobody for it.
    for (const [count, isKilled] of [false, true].entries()) {
      // Both rounds work in the same session folder, so each has a file name of its own, begun0
      // and begun1. With a shared name the second round would find the first one's file and go on
      // too early.
      const begun = join(folderOf(sessionId), `begun${count}`);
      provider.play({ steps: [{ call: "Bash", with: { command: `touch begun${count}; sleep 60` } }] });
      await windows()[0]!.page.call("automation:run-now", created.id);
      await until(() => existsSync(begun));
      // What waits for the same session is expected by nobody after the restart.
      expect(await windows()[0]!.page.call("automation:run-now", nextId)).toBe("waiting");
      // The count of requests is compared after the restart: one more would mean that the
      // interrupted run had been started again.
      const before = host.asked().length;
      await host.restart({ isKilled });
      // Three runs came before this loop, so the first round makes the fourth and the second the
      // fifth. What the other automation was waiting to do goes into its own history and does not
      // disturb the count.
      expect((await runs(4 + count))[0]).toMatchObject({ status: "error", sessionId });
      expect((await automation()).consecutiveFailures).toBe(0);
      expect((await automation()).nextRunAt).toBeGreaterThan(Date.now());
      // The list is fetched anew after each restart. Both rounds expect exactly the same two
      // titles, which holds only because nothing of the round before is in it.
      const titles = host.desktop.notices.shown.map(({ title }) => title);
      // A Core says it where it runs.
      expect(titles).toEqual(process.env.ON_CORE ? [] : ["定时任务「清点」没有执行完", "定时任务「复查」没有执行"]);
      expect(host.asked()).toHaveLength(before);
    }

    await windows()[0]!.page.call("automation:delete", nextId);

    // The run was done, and only the automation had not heard of it yet.
    const index = JSON.parse(readFileSync(layout.automationsPath, "utf8"));
    // The trigger is found by the id which the very first run left in the history, so the ledger
    // and the session speak of the same work.
    const trigger = index.triggers.find(({ triggerId }: { triggerId: string }) => triggerId === done!.triggerId);
    // This puts the ledger back to the moment before the end was noted: the trigger still runs and
    // the history is empty, while the session itself has long finished.
    trigger.status = "running";
    index.automations[0].runHistory = [];
    writeFileSync(layout.automationsPath, JSON.stringify(index));
    const before = host.asked().length;
    // A kill leaves the host no orderly end in which it could write its own state over the edited
    // file.
    await host.restart({ isKilled: true });
    // The history was emptied, so one entry is the whole of it. It has the old trigger id and is a
    // success, and the unchanged count of requests shows that the outcome was not gained by
    // running again.
    expect(await runs(1)).toMatchObject([{ status: "success", sessionId, triggerId: done!.triggerId }]);
    expect(host.asked()).toHaveLength(before);
  } finally {
    // If the test fails before the clock is replaced, Date.now has no mockRestore. The optional
    // call keeps that from throwing here, which would hide the first error and leave the host
    // running.
    vi.mocked(Date.now).mockRestore?.();
    await host.end();
  }
});

test("a single time that comes just before a sudden end is kept: what had not begun begins with the next start, once", async ({
  expect,
}) => {
  const host = await startAgentHost("pi");
  const servers = join(host.layout.agentWorkspacesDir, host.workspace.slug, "mcp.json");
  const automation = async () => (await host.page.call("automation:list"))[0]!;
  try {
    // Its agent waits for a tool server that says nothing.
    const args = [resolve("src/main/agents/mcp-servers/testing/server-program.mjs"), "hangs"];
    // The server runs with the same Node program as the test. As it never answers, the run is
    // marked as running while its agent has not yet asked the model anything.
    const silent = { type: "stdio", enabled: true, command: process.execPath, args };
    writeFileSync(servers, JSON.stringify({ servers: { silent } }));
    const { channelId, modelId, workspaceId } = (await host.page.call("agent:get-session-meta", host.sessionId))!;
    const work = { name: "提醒", prompt: "写一份提醒", channelId, modelId, workspaceId, agentRuntime: "pi" } as const;
    const { id } = await host.page.call("automation:create", {
      ...work,
      scheduleType: "daily",
      timeOfDay: "09:00",
    } as never);
    // It is created as a daily one and then turned into a single time one second ahead, which
    // leaves room for the update to arrive before it is due.
    const once = { id, scheduleType: "once", scheduledAt: Date.now() + 1_000 } as const;
    await host.page.call("automation:update", once);
    // The kill must fall after the run was taken up and before its first request. The silent
    // server holds it at that point.
    await until(async () => (await automation()).pendingTriggers?.[0]?.status === "running");
    await host.restart({ isKilled: true });
    writeFileSync(servers, "{}");
    host.provider.play({ steps: [{ say: "写好了" }] });
    await until(async () => (await automation()).runHistory.length > 0);
    expect((await automation()).runHistory).toMatchObject([{ status: "success" }]);
    // The requests are kept across a restart, so this counts both lives of the host: one request
    // with the prompt means that the run began once.
    expect(host.asked().filter((text) => text.includes("写一份提醒"))).toHaveLength(1);
    // Nothing had begun before the kill, so there was no unfinished work to tell of.
    expect(host.desktop.notices.shown.map(({ title }) => title)).not.toContain("定时任务「提醒」没有执行完");
  } finally {
    await host.end();
  }
});

test("who works for an automation's run orders no new automations", async ({ expect }) => {
  const told: string[] = [];
  const task = { name: "清点", prompt: "找人数一数", scheduleType: "daily", timeOfDay: "09:00" } as const;
  const host = await startAgentHost("pi", {
    // Two agents ask in an order that is not fixed, so each answer is worked out from the request
    // itself instead of being taken from a queue.
    answer({ text, results }) {
      const isWorker = text.includes("你是 Riziro 协作 Agent");
      if (isWorker) told.push(...results);
      // The number of tool results tells how far an agent is. The worker is done after one. The
      // automation's own agent is done after two: with none it delegates, with one it waits for
      // the worker.
      if (results.length > (isWorker ? 0 : 1)) return { steps: [{ say: "好了" }] };
      if (isWorker) return { steps: [{ call: "mcp__automation__create_automation", with: task }] };
      const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
      const [name, input] =
        results.length > 0 ? ["wait_for_delegations", {}] : ["delegate_agent", { task: "数一数", presetReference }];
      return { steps: [{ call: `mcp__collaboration__${name}`, with: input }] };
    },
  });
  try {
    const place = { workspaceId: host.workspace.id, channelId: host.channelId, modelId: MODEL };
    const { id } = await host.page.call("automation:create", { ...task, ...place });
    await host.page.call("automation:run-now", id);
    await until(() => told.length > 0);
    expect(told[0]).toContain("禁止递归创建新的定时任务");
    // The run has to be over before the automations are counted, so that one ordered late would
    // still be seen.
    await until(async () => (await host.page.call("automation:list"))[0]!.runHistory.length === 1);
    expect(await host.page.call("automation:list")).toHaveLength(1);
  } finally {
    await host.end();
  }
});

test("a run's session stays the automation's when a command ends there, and is the person's once they write", async ({
  expect,
}) => {
  const host = await startAgentHost("pi");
  const { channelId, workspace, page, provider } = host;
  try {
    const place = { channelId, modelId: MODEL, workspaceId: workspace.id };
    const { id } = await page.call("automation:create", {
      ...place,
      name: "预览",
      prompt: "打开预览",
      scheduleType: "daily",
      timeOfDay: "09:00",
    } as never);
    // The path goes into a string of JavaScript inside a shell command, where the backslashes of a
    // Windows path would be read as escapes.
    const end = join(host.cwd, "end").replaceAll(sep, "/");
    // Port 0 lets the system choose a free port, so tests do not get in each other's way. The
    // program looks for the file every 50 ms and leaves by itself once it is there.
    const serve = `require("net").createServer().listen(0); setInterval(() => fs.existsSync("${end}") && process.exit(), 50)`;
    // The single quotes keep the shell from touching the double quotes inside the program.
    const command = `"${process.execPath}" -e '${serve}'`;
    provider.play(
      { steps: [{ call: "Bash", with: { command, run_in_background: true } }] },
      { steps: [{ say: "可以预览了" }] },
      { steps: [{ say: "预览结束了" }] },
    );
    await page.call("automation:run-now", id);
    // The run enters the history while the server still listens. The file that ends it is written
    // only afterwards, so the command's end finds the run already closed.
    await until(async () => (await page.call("automation:list"))[0]!.runHistory.length === 1);
    writeFileSync(end, "");
    // The first two requests belong to the run. The third is the agent being woken by the end of
    // the command, which must not hand the session over to the person.
    await until(() => host.asked().length === 3);
    const session = async () => (await page.call("agent:list-sessions")).find((one) => one.sourceAutomationId === id)!;
    expect((await session()).automationGraduated ?? false).toBe(false);
    const { id: sessionId } = await session();
    // A message can be refused while the woken turn is still going. The refusal becomes false, so
    // the wait tries again instead of failing.
    await until(() =>
      page.call("agent:send-message", { ...place, sessionId, userMessage: "再来一遍" }).then(
        () => true,
        () => false,
      ),
    );
    expect((await session()).automationGraduated).toBe(true);
  } finally {
    await host.end();
  }
});

/** An automation whose own turn is over, while a worker is at it, or its agent again with what that has brought. */
async function startWithWorker(workerIsDone = false) {
  const host = await startAgentHost("pi", {
    answer({ text, results }) {
      // This has to come first: the request is from the automation's own agent, and the branches
      // below would answer it with words or with another delegation. Silence keeps it at work.
      if (text.includes("所有协作子会话均已结束")) return { steps: ["silence"] };
      // A worker that is done says 42 and ends. Otherwise silence follows the words, and its
      // answer stays open.
      if (text.includes("你是 Riziro 协作 Agent"))
        return { steps: [{ say: "42" }, ...(workerIsDone ? [] : ["silence" as const])] };
      if (results.length > 0) return { steps: [{ say: "派出去了" }] };
      const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
      const call = "mcp__collaboration__delegate_agent";
      return { steps: [{ call, with: { task: "数一数", presetReference } }] };
    },
  });
  const task = { name: "清点", prompt: "找人数一数", scheduleType: "daily", timeOfDay: "09:00" } as const;
  const place = { workspaceId: host.workspace.id, channelId: host.channelId, modelId: MODEL };
  const { id } = await host.page.call("automation:create", { ...task, ...place });
  await host.page.call("automation:run-now", id);
  const child = async () =>
    (await host.page.call("agent:list-sessions")).find(({ delegationStatus }) => delegationStatus !== undefined)!;
  // Three requests are the agent's first, the one after its delegation, and the worker's. A worker
  // that is done adds a fourth, in which the agent is woken.
  await until(() => host.asked().length === (workerIsDone ? 4 : 3));
  const parentId = (await child()).parentSessionId!;
  // The session is active exactly when the worker is done, as its agent is then at work again.
  // Otherwise its own turn is over and only the worker's session is busy.
  await until(async () => Boolean(await host.page.call("agent:get-session-activity", parentId)) === workerIsDone);
  return { host, id, child, parentId };
}

test.for([
  [false, false],
  [true, false],
  [true, true],
])("a run whose work goes on is not done when the host ends (killed: %s, worker done: %s)", async (given, context) => {
  const [isKilled, workerIsDone] = given;
  const { host, parentId: sessionId } = await startWithWorker(workerIsDone);
  context.onTestFinished(host.end);
  // The ledger has the turn of a moment ago.
  await new Promise((resolve) => setTimeout(resolve, 500));
  await host.restart({ isKilled });
  const history = async () => (await host.page.call("automation:list"))[0]!.runHistory;
  await until(async () => (await history()).length > 0);
  // The agent's turn had ended without an error, but its work was still open, so the one entry is
  // an error.
  context.expect(await history()).toMatchObject([{ status: "error", sessionId }]);
});

test("who works for a deleted automation stops too, and wakes nobody", async ({ expect }) => {
  const { host, id, child, parentId } = await startWithWorker();
  try {
    const before = host.asked().length;
    await host.page.call("automation:delete", id);
    // Only once the worker has stopped can its end have woken anybody, so the two checks below
    // come after this.
    await until(async () => (await child()).delegationStatus !== "running");
    expect(await host.page.call("agent:get-session-activity", parentId)).toBeFalsy();
    expect(host.asked()).toHaveLength(before);
  } finally {
    await host.end();
  }
});

test("a project brings its automations along, turned off, and they rest while it is away", async ({ expect }) => {
  const host = await startAgentHost("pi");
  const rootPath = mkdtempSync(join(host.layout.configDir, "../project-"));
  mkdirSync(join(rootPath, ".riziro"));
  const copy = {
    id: "foreign",
    name: "清点",
    prompt: "数一数",
    scheduleType: "daily",
    timeOfDay: ["09:00"],
    updatedAt: 5,
  };
  // The file says that the automation is on, so the false expected after opening comes from the
  // host and not from the file.
  writeFileSync(
    join(rootPath, ".riziro/automations.json"),
    JSON.stringify({ automations: [{ ...copy, active: true }] }),
  );
  const open = async () => (await host.page.call("agent:open-project-workspace", { rootPath })).workspace.id;
  const place = async () => {
    // The empty default makes a missing automation show as undefined fields in the comparison,
    // where taking it apart would throw.
    const [{ workspaceId, active } = {}] = await host.page.call("automation:list");
    return { workspaceId, active };
  };
  try {
    const first = await open();
    expect(await place()).toEqual({ workspaceId: first, active: false });
    // It gets a channel and is turned on first. Without this, being off after the removal would
    // prove nothing.
    await host.page.call("automation:update", { id: "foreign", channelId: host.channelId, active: true });
    await host.page.call("agent:remove-project-workspace", first);
    expect(await place()).toEqual({ workspaceId: first, active: false });
    await host.page.call("automation:update", { id: "foreign", prompt: "数两遍" });
    // The same folder gets the same workspace id back, so the automation that kept that id belongs
    // to it again.
    expect(await open()).toBe(first);
    // Coming back does not turn it on, and the prompt changed in the meantime outlives the
    // reopening.
    expect((await host.page.call("automation:list"))[0]).toMatchObject({ active: false, prompt: "数两遍" });
  } finally {
    await host.end();
  }
});

test("who wants a run at once hears when it waits for its session or for the run before it", async ({ expect }) => {
  const host = await startAgentHost("pi");
  const { page, provider, channelId, cwd, sessionId: boundSessionId } = host;
  try {
    // The command ends only when the test writes the named file, so the test decides how long the
    // session is busy.
    const untilThere = (name: string) => ({
      steps: [{ call: "Bash", with: { command: `until [ -e ${name} ]; do sleep 0.1; done` } }],
    });
    provider.play(untilThere("one"), { steps: [{ say: "好" }] });
    const turn = await host.send("整理书架");
    const { workspaceId, agentRuntime } = (await page.call("agent:get-session-meta", boundSessionId))!;
    const task = { name: "清点", prompt: "数一数", scheduleType: "daily", timeOfDay: "09:00", boundSessionId } as const;
    const place = { channelId, modelId: MODEL, workspaceId: workspaceId!, agentRuntime: agentRuntime! };
    const { id } = await page.call("automation:create", { ...task, ...place });
    const ask = () => page.call("automation:run-now", id);
    expect(await ask()).toBe("waiting");
    writeFileSync(join(cwd, "one"), "");
    await turn.end();

    // The first run takes two of these scripts, for its command and its closing words, and the
    // second run takes the last.
    provider.play(untilThere("two"), { steps: [{ say: "一共 42 个" }] }, { steps: [{ say: "还是 42 个" }] });
    // However often it is asked for, there is one more.
    expect([await ask(), await ask(), await ask()]).toEqual(["begun", "running", "running"]);
    writeFileSync(join(cwd, "two"), "");
    // Four requests were made in all, one while the session was busy and three after it, and two
    // runs come of them.
    await until(async () => (await page.call("automation:list"))[0]!.runHistory.length === 2);
    expect((await page.call("automation:list"))[0]!.pendingTriggers ?? []).toEqual([]);
  } finally {
    await host.end();
  }
});

test("who wants a run at once while a due one asks for its service gets it, when that does not answer", async ({
  expect,
}) => {
  const host = await startAgentHost("pi");
  const { page, provider, channelId } = host;
  const answer = Promise.withResolvers<string>();
  // Calls of earlier tests are cleared, or the wait below would end at once. Only the first check
  // gets the held promise, and later ones go to the real function.
  vi.mocked(whyUnreachable).mockClear().mockReturnValueOnce(answer.promise);
  try {
    const task = { name: "清点", prompt: "数一数", scheduleType: "daily", timeOfDay: "09:00" } as const;
    const place = { workspaceId: host.workspace.id, channelId, modelId: MODEL };
    const { id } = await page.call("automation:create", { ...task, ...place });
    await page.call("automation:update", { id, scheduleType: "once", scheduledAt: Date.now() + 500 });
    await until(() => vi.mocked(whyUnreachable).mock.calls.length > 0);
    provider.play({ steps: [{ say: "一共 42 个" }] }, { steps: [{ say: "还是 42 个" }] });
    // Neither call is awaited yet: both are to arrive while the due run's check is still open.
    const starts = Promise.all([page.call("automation:run-now", id), page.call("automation:run-now", id)]);
    // Until a Core has been asked too.
    if (process.env.ON_CORE) await new Promise((resolve) => setTimeout(resolve, 500));
    answer.resolve("没有网络");
    expect(await starts).toEqual(["begun", "running"]);
    await until(async () => (await page.call("automation:list"))[0]!.runHistory.length > 0);
    // The last entry is the oldest, so the first run to finish was a success, although the due
    // one's check came back with a reason against it.
    expect((await page.call("automation:list"))[0]!.runHistory.at(-1)).toMatchObject({ status: "success" });
  } finally {
    await host.end();
  }
});

test("an automation goes on in a session of the person, which keeps its title", async ({ expect }) => {
  const host = await startAgentHost("pi");
  const session = async () => (await host.page.call("agent:get-session-meta", host.sessionId))!;
  try {
    // The first script is for the person's own turn, the second for the run that follows in the
    // same session.
    host.provider.play({ steps: [{ say: "好" }] }, { steps: [{ say: "一共 42 个" }] });
    await host.turn("整理书架");
    const { title, channelId, modelId, workspaceId } = await session();
    expect(title).toBe("整理书架");
    const task = { name: "清点", prompt: "数一数文件", scheduleType: "daily", timeOfDay: ["09:00"] } as const;
    const place = { channelId: channelId!, modelId: modelId!, workspaceId: workspaceId!, agentRuntime: "pi" } as const;
    const { id } = await host.page.call("automation:create", {
      ...task,
      ...place,
      timeOfDay: ["09:00"],
      boundSessionId: host.sessionId,
    });
    await host.page.call("automation:run-now", id);
    await until(async () => (await host.page.call("automation:list"))[0]!.runHistory.length === 1);
    const [automation] = await host.page.call("automation:list");
    expect(automation!.runHistory).toMatchObject([{ status: "success", sessionId: host.sessionId }]);
    expect((await session()).title).toBe("整理书架");
  } finally {
    await host.end();
  }
});

test.skipIf(process.env.ON_CORE)(
  "a run that cannot even begin is told, though no window has heard of it",
  async ({ expect }) => {
    const host = await startAgentHost("pi");
    try {
      const task = { name: "清点", prompt: "数一数文件", scheduleType: "daily", timeOfDay: "09:00" } as const;
      const place = { workspaceId: host.workspace.id, channelId: host.channelId, modelId: MODEL };
      const { id } = await host.page.call("automation:create", { ...task, ...place });
      // The channel is turned off only after the automation was created with it, so the run is
      // what meets the closed channel.
      await host.page.call("channel:update", host.channelId, { enabled: false });
      await host.page.call("automation:run-now", id);
      await until(async () => (await host.page.call("automation:list"))[0]!.runHistory.length === 1);
      // The history and the notice need not come at the same moment, so each is waited for.
      await until(() => host.desktop.notices.shown.length > 0);
      expect(host.desktop.notices.shown).toMatchObject([{ title: "自动化任务未成功完成", body: "清点" }]);
    } finally {
      await host.end();
    }
  },
);
