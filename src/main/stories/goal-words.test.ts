/** What a person says to a goal, and to the proposal of one, on the whole host. */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

const say = (text: string) => ({ steps: [{ say: text }] });
/**
 * One goal turn takes two answers of the model: the call that reports, and the words that end the
 * turn.
 */
const report = (status: string, summary: string) => [
  { steps: [{ call: "mcp__goal__update_goal", with: { status, summary, evidence: [] } }] },
  say("本轮到此"),
];

test("a goal begins with a yes, rests after a no, and hears what was said", async ({ onTestFinished }) => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { provider, sessionId } = host;
  const status = async () => (await host.page.call("agent:goal-get", sessionId))?.status;
  await host.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");

  const proposal = { objective: "清理数据库", rationale: "要做很多轮" };
  provider.play({ steps: [{ call: "mcp__goal_proposal__propose_goal", with: proposal }] }, say("可以吗？"));
  await host.turn("数据库太大了");
  // A proposal alone starts nothing: without a goal, the status is undefined.
  expect(await status()).toBeUndefined();
  // Answers are used in order: the first for the person's yes, the other two for the goal's own
  // first turn.
  provider.play(say("开始"), ...report("blocked", "可以删除旧表吗？"));
  await host.turn("可以");
  await until(async () => (await status()) === "blocked");

  provider.play(say("好，不删"));
  await host.turn("算了，不用做了");
  const asked = host.asked().length;
  // Time enough for a goal that took the no for an answer to ask the model again.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect([await status(), host.asked().length]).toEqual(["blocked", asked]);

  provider.play(say("明白"), ...report("blocked", "做完了"));
  await host.turn("只删一月的");
  await until(() => host.asked().some((text) => text.includes("没有同意的事不要做）：只删一月的")));
});

test("a no that joins a goal's running turn ends the goal with it", async ({ onTestFinished }) => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { provider, sessionId, cwd, page } = host;
  await page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
  // The command tells through one file that it runs and waits for another, so the test decides how
  // long the turn lasts.
  const command = "touch begun; until [ -e go ]; do sleep 0.05; done";
  provider.play(
    { steps: [{ call: "Bash", with: { command } }] },
    ...report("continue", "一半"),
    ...Array(4).fill(say("好，不做了")),
  );
  await page.call("agent:goal-start", sessionId, "清理数据库");
  await until(() => existsSync(join(cwd, "begun")));
  // Not awaited yet: the message has to arrive while the command still waits for the file go.
  const joining = page.call("agent:queue-message", {
    sessionId,
    userMessage: "不要再做了",
    uuid: "no",
    interrupt: false,
  });
  writeFileSync(join(cwd, "go"), "");
  await joining;
  // The model reported "continue", so only the person's words can have stopped the goal before a
  // second turn.
  await until(async () => (await page.call("agent:goal-get", sessionId))?.status === "paused");
  expect(host.asked().filter((text) => text.includes("这是第 2 轮"))).toEqual([]);
});
