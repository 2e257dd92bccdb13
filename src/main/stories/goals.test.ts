/** An agent keeps at a goal, on the whole host with both real runtimes. */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { AgentGoal } from "@riziro/shared/goals";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test } from "vitest";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/**
 * Without evidence given, the list is empty, and the long test below shows that "complete" is then
 * not accepted.
 */
const report = (status: string, summary: string, evidence: string[] = []) => [
  { steps: [{ call: "mcp__goal__update_goal", with: { status, summary, evidence } }] },
  { steps: [{ say: "本轮到此" }] },
];

// The folders below follow the Linux way of finding a configuration folder, so the test runs only
// there.
test.runIf(process.platform === "linux" && !process.env.ON_CORE)(
  "goals that an early version kept elsewhere are found with their sessions",
  async ({ expect }) => {
    const host = await startAgentHost("pi");
    const { sessionId } = host;
    try {
      const counts = { iteration: 2, consecutiveFailures: 0, startedAt: 1, updatedAt: 2 };
      const { id: blockedTodoId } = await host.page.call("planning:create-todo", { title: "目标受阻：写一份说明" });
      const rest = { ...counts, limits: { maxConsecutiveFailures: 3 }, lastSummary: "缺一个数字", blockedTodoId };
      const early = { status: "blocked", ...rest };
      // With || an empty variable counts like one that is not set.
      const folder = (name: string) => join(process.env["XDG_CONFIG_HOME"] || join(homedir(), ".config"), name);
      // One goal belongs to a session that the host knows, the other to one it does not. Only the
      // first may turn up later.
      for (const [name, ofSession] of [
        ["Riziro", sessionId],
        ["riziro-elsewhere", "another"],
      ] as const) {
        const goals = [{ ...early, id: name, sessionId: ofSession, goal: "写一份说明" }];
        mkdirSync(folder(name), { recursive: true });
        writeFileSync(join(folder(name), "goals.json"), JSON.stringify({ version: 2, goals, history: [] }));
      }
      // The next start finds a damaged list of sessions, which is whole again only later.
      const { agentSessionsIndexPath: list } = host.layout;
      const whole = readFileSync(list);
      // Without its backup the damaged list cannot be mended from there, so the host really starts
      // without knowing its sessions.
      rmSync(`${list}.bak`, { force: true });
      writeFileSync(list, "{");
      await host.restart({ isKilled: true });
      // Nothing is found yet, and the goal must not be given up for that: it has to appear once
      // the list is whole, without another start.
      expect(await host.page.call("agent:goal-list")).toEqual([]);
      writeFileSync(list, whole);
      const found = [{ id: "Riziro", sessionId, status: "blocked" }];
      await expect.poll(() => host.page.call("agent:goal-list"), { timeout: 20_000 }).toMatchObject(found);

      // That version has told of it, and has made a todo.
      await host.page.call("agent:goal-update", sessionId, { goal: "写一份短的说明" });
      expect(JSON.stringify(await host.log())).not.toContain("缺一个数字");
      await host.page.call("agent:goal-clear", sessionId);
      const todos = await host.page.call("planning:list-todos");
      expect(todos).toMatchObject([{ id: blockedTodoId, status: "completed" }]);
    } finally {
      await host.end();
    }
  },
);

test.for<AgentRuntime>(["pi", "claude"])("on %s", async (runtime, { expect }) => {
  const host = await startAgentHost(runtime);
  const { provider, sessionId, layout } = host;
  // The ! holds only while the session has a goal. After a clear the page is asked directly.
  const goal = async () => (await host.page.call("agent:goal-get", sessionId))!;
  const comesTo = (status: AgentGoal["status"]) => until(async () => (await goal()).status === status);
  const texts = async () => (await host.log()).map((message) => JSON.stringify(message));
  const todos = () => host.page.call("planning:list-todos");
  await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
  try {
    // Three turns, and an end with a proof.
    provider.play(
      { steps: [{ call: "Write", with: { file_path: "notes.md", content: "一" } }] },
      ...report("continue", "写了开头"),
      ...report("complete", "写完了"),
      ...report("complete", "写完并核对了", ["notes.md 有三段"]),
    );
    // Turn one writes the file and reports "continue", a success. Turn two reports "complete"
    // without evidence and counts as failed. Turn three brings evidence and ends the goal, hence
    // three iterations and these three outcomes.
    await host.page.call("agent:goal-start", sessionId, "写一份说明", { verification: "文件有三段" });
    await comesTo("completed");
    expect(await goal()).toMatchObject({ iteration: 3, lastEvidence: ["notes.md 有三段"] });
    expect((await goal()).history).toMatchObject([
      { outcome: "success" },
      { outcome: "failed" },
      { status: "complete" },
    ]);
    expect(host.asked()[0]).toContain("验收证据：文件有三段");
    // A report that was not accepted still reaches the next turn, so the agent knows what it
    // claimed.
    expect(host.asked().at(-1)).toContain("上一轮的汇报：写完了");
    const log = await texts();
    // The lines of the log are JSON text, in which a line break is a backslash and an n; therefore
    // the doubled backslash here.
    expect(log[0]).toContain("/goal 写一份说明\\n@verify: 文件有三段");
    expect(log.filter((line) => line.includes("_goalIteration"))).toHaveLength(3);
    expect(log.at(-1)).toContain("Goal 已完成\\n\\n写完并核对了\\n\\n证据：\\n- notes.md 有三段");
    expect(await host.record()).toMatchObject({ completedButUnconfirmed: true });

    // Who stops the agent does not want it to begin with something else.
    const known = host.asked().length;
    // The person's own turn stays open, so the goal started next has to wait behind it.
    provider.play({ steps: ["silence"] });
    await host.send("看看目录");
    await host.page.call("agent:goal-start", sessionId, "再写一份");
    await until(() => host.asked().length > known);
    await host.page.call("agent:stop", sessionId);
    // The stop was meant for the running turn, but pauses the waiting goal too. Its command still
    // gets into the log, so that the conversation shows what was asked for.
    expect(await goal()).toMatchObject({ status: "paused", reasonCode: "user_interrupt" });
    expect((await texts()).at(-1)).toContain("/goal 再写一份");
    await host.page.call("agent:goal-clear", sessionId);

    // Nor does the host's sudden end leave its command out.
    const heard = host.asked().length;
    provider.play({ steps: ["silence"] });
    await host.send("看看目录");
    // The kill must hit a running turn with the goal's command waiting behind it, so the model has
    // to be asked first.
    await until(() => host.asked().length > heard);
    await host.page.call("agent:goal-start", sessionId, "写第三份");
    await host.restart({ isKilled: true });
    await until(async () => (await texts()).some((line) => line.includes("/goal 写第三份")));
    await host.page.call("agent:goal-clear", sessionId);

    // The goal needs the person, says so in their todos, and goes on when they have answered.
    provider.play({ steps: [{ say: "先看看" }, { waitMs: 1000 }, { say: "看完了" }] });
    const talk = await host.send("看看目录");
    // These answers are queued behind those of the talk, which is still in its pause of one
    // second.
    provider.play(...report("blocked", "需要数据库密码"));
    await host.page.call("agent:goal-start", sessionId, "连上数据库");
    await talk.end();
    await comesTo("blocked");
    // The command waits for its place behind the turn that was running.
    const said = (await texts()).map((line) => /看完了|\/goal 连上|第 2 轮/.exec(line)?.[0]).filter(Boolean);
    expect(said).toEqual(["看完了", "/goal 连上"]);
    expect(await todos()).toMatchObject([{ title: "[Goal 受阻] 连上数据库", status: "open", priority: "high" }]);
    provider.play(
      { steps: [{ say: "记下了" }] },
      { steps: [{ call: "Bash", with: { command: "touch begun; sleep 60" } }] },
    );
    // The first answer goes to the person and the second to the goal, which goes on by itself. Its
    // command sleeps for a minute, so the kill below falls into the turn.
    await host.turn("密码在保险箱里");
    await comesTo("active");
    expect(await todos()).toMatchObject([{ status: "completed", notes: "Goal 已恢复执行" }]);

    // The host is killed in the middle of a turn: nothing goes on by itself.
    await until(() => existsSync(join(host.cwd, "begun")));
    // Counted before the kill, so that a question asked right after the start would show in the
    // comparison below.
    const asked = host.asked().length;
    await host.restart({ isKilled: true });
    expect(await goal()).toMatchObject({ status: "paused", reasonCode: "app_restart" });
    // Phones read it there, and whoever says "继续" has it go on.
    await until(async () => (await texts()).at(-1)!.includes("Goal 停在这里。发送“继续”接着做"));
    await new Promise((resolve) => setTimeout(resolve, 1500));
    expect(host.asked()).toHaveLength(asked);

    // The goal's budget runs out, and more of it lets the goal go on.
    await host.page.call("agent:goal-update", sessionId, { limits: { maxIterations: 3 } });
    provider.play(...report("continue", "还差一点"));
    // The blocked turn was the first and the killed one the second. This is the third, so its
    // "continue" meets the limit of 3.
    await host.page.call("agent:goal-resume", sessionId);
    await comesTo("budget_limited");
    await expect(host.page.call("agent:goal-resume", sessionId)).rejects.toThrow("Goal 预算不足：已达到 3 轮的上限");
    // null takes the limit away, without which the next resume would be refused like the one
    // above.
    await host.page.call("agent:goal-update", sessionId, { limits: { maxIterations: null } });
    provider.play({ steps: [{ say: "在做" }, { waitMs: 4000 }] });
    const before = host.asked().length;
    await host.page.call("agent:goal-resume", sessionId);
    // The pause has to meet a turn that is under way. The four seconds in the model's answer leave
    // time for it.
    await until(() => host.asked().length > before);
    await host.page.call("agent:goal-pause", sessionId);
    expect(await goal()).toMatchObject({ status: "paused", reasonCode: "user_pause" });

    // What the person has paused themselves stays so, whatever they say.
    provider.play({ steps: [{ say: "好" }] });
    // The same kind of message woke the blocked goal above. What differs is who stopped the goal.
    await host.turn("先等等");
    expect(await goal()).toMatchObject({ status: "paused" });
    await host.page.call("agent:goal-clear", sessionId);
    expect(await host.page.call("agent:goal-get", sessionId)).toBeNull();
    const { live, history } = await host.page.call("agent:goal-overview");
    expect(live).toEqual([]);
    // Newest first. Goals that were cleared or replaced remain here, while the stored list of
    // current goals is empty.
    expect(history.map(({ goal }) => goal.goal)).toEqual(["连上数据库", "写第三份", "再写一份", "写一份说明"]);
    expect(JSON.parse(readFileSync(layout.goalsPath, "utf8")).goals).toEqual([]);

    // An agent may set one up itself where the person wants that, and says nothing in their name.
    await host.page.call("settings:update", { goalProposalPolicy: "auto" });
    const proposal = { objective: "译完四十篇文档", rationale: "一轮做不完" };
    provider.play(
      { steps: [{ call: "mcp__goal_proposal__propose_goal", with: proposal }] },
      { steps: [{ say: "先译第一篇" }] },
      ...report("complete", "都译好了", ["docs/en"]),
    );
    await host.turn("把文档译成英文");
    await until(async () => (await host.page.call("agent:goal-get", sessionId))?.status === "completed");
    expect((await texts()).filter((line) => line.includes("/goal 译完"))).toEqual([]);

    await host.page.call("agent:delete-session", sessionId);
    // A goal does not outlive its session.
    await until(async () => (await host.page.call("agent:goal-list")).length === 0);
  } finally {
    await host.end();
  }
});

test("what a goal's child sessions wake the agent for is part of the goal: its end is no news, and a pause stops it", async ({
  expect,
}) => {
  let wakes = 0;
  const say = (text: string) => ({ steps: [{ say: text }] });
  const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
  const order = { call: "mcp__collaboration__delegate_agent", with: { task: "数一数", presetReference } };
  const host = await startAgentHost("pi", {
    // Agent and child sessions ask the model in no fixed order, so answers are chosen by what a
    // request says instead of from a queue.
    answer({ text, results, toolNames }) {
      if (toolNames.length === 0) return undefined;
      if (text.includes("你是 Riziro 协作 Agent")) return say("数完了");
      // Before the children are done, a request without tool results gets the order to send one
      // out, and the request that brings the result of that order ends the turn.
      if (!text.includes("所有协作子会话均已结束")) return results.length > 0 ? say("派出去了") : { steps: [order] };
      // The first wake is answered to its end, the second stays open, so that the pause has a
      // running turn to stop.
      return ++wakes === 1 ? say("汇总好了") : { steps: [{ say: "接着改文件" }, "silence"] };
    },
  });
  const { sessionId } = host;
  const isIdle = async () => !(await host.page.call("agent:get-session-activity", sessionId));
  try {
    // The goal's own next turn would have it read again at once.
    await host.page.call("settings:update", { goalIdleCheckinMinutes: 60 });
    await host.page.call("agent:goal-start", sessionId, "清点书架");
    await until(() => wakes === 1);
    // Only when the session is idle could its end have been marked as news.
    await until(isIdle);
    expect((await host.record()).completedButUnconfirmed).toBeFalsy();

    await host.turn("再数一遍");
    await until(() => wakes === 2);
    await host.page.call("agent:goal-pause", sessionId);
    // Asked once, without waiting: when the pause returns, the woken turn must already be over.
    expect(await isIdle()).toBe(true);
    expect(await host.page.call("agent:goal-get", sessionId)).toMatchObject({ status: "paused" });
  } finally {
    await host.end();
  }
});

test("a goal does not go on by itself in a project that was removed and is opened again", async ({ expect }) => {
  const host = await startAgentHost("pi", { project: true });
  const { sessionId, workspace, cwd: rootPath } = host;
  const goal = () => host.page.call("agent:goal-get", sessionId);
  try {
    // 0.05 minutes are 3 seconds. The wait of 4 seconds below is longer, so a check-in that
    // outlived the project would show itself.
    await host.page.call("settings:update", { goalIdleCheckinMinutes: 0.05 });
    host.provider.play(...report("continue", "写了开头"));
    await host.page.call("agent:goal-start", sessionId, "写一份说明");
    // The goal must have its next check-in planned before the project goes, or there would be
    // nothing to call off.
    await until(async () => (await goal())?.idleCheckin?.nextAt);
    const [asked, said] = [host.asked().length, (await host.log()).length];
    await host.page.call("agent:remove-project-workspace", workspace.id);
    await host.page.call("agent:open-project-workspace", { rootPath });
    await new Promise((resolve) => setTimeout(resolve, 4000));
    expect(host.asked()).toHaveLength(asked);
    expect(await host.log()).toHaveLength(said);
    // The goal is kept, only at rest, and a "继续" from the person is enough to take it up again.
    expect(await goal()).toMatchObject({ status: "paused" });

    host.provider.play({ steps: [{ say: "好" }] }, ...report("complete", "写完了", ["notes.md"]));
    await host.turn("继续");
    await until(async () => (await goal())?.status === "completed");
  } finally {
    await host.end();
  }
});

test.skipIf(process.env.ON_CORE)(
  "who closes the last window hears what ends with it: a goal that rests, and what they are to be reminded of soon",
  async ({ expect }) => {
    const host = await startAgentHost("pi");
    const { page, desktop, sessionId } = host;
    try {
      // An hour between check-ins keeps the goal resting while the window is closed.
      await page.call("settings:update", { goalIdleCheckinMinutes: 60 });
      host.provider.play(...report("continue", "写了开头"));
      await page.call("agent:goal-start", sessionId, "写一份说明");
      await until(async () => (await page.call("agent:goal-get", sessionId))?.idleCheckin?.nextAt);
      const hour = 3_600_000;
      await page.call("planning:create-todo", { title: "交房租", dueAt: Date.now() + hour });
      // Due in 90 days, so it must not be named. The full stop right after 「交房租」 in the expected
      // text rules out a second title.
      await page.call("planning:create-todo", { title: "体检", dueAt: Date.now() + 90 * 24 * hour });
      // Has to be set before the window closes, because the question comes up during the closing.
      desktop.dialogs.answerNext("showMessage", 1);
      await desktop.windows.all()[0]!.userCloses();
      const [{ text } = { text: "" }] = desktop.dialogs.asked("showMessage");
      expect(text).toMatch(/中断「.+」的 Goal。/);
      expect(text).toContain("直到再次打开 Riziro：提醒「交房租」。");
    } finally {
      await host.end();
    }
  },
);
