import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished } from "vitest";
import { startNoticeService } from "../tools/testing/notice-service";
import { bannerOf, reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { isUsable, reachWithPointer } from "./frame/riziro";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("with the main window closed, a reminder and an agent's question reach the person, and a click leads to them", async ({
  startAgent,
}) => {
  const notices = await startNoticeService();
  onTestFinished(notices.close);
  const { page, riziro, provider } = await startAgent({ environment: notices.environment });
  await page.evaluate(() => window.desktopAPI.openPlanningWindow());
  // `find` gives undefined until a second window exists, and `until` then asks again.
  const planning = await until("the planning window is there", () => riziro.windows().find((each) => each !== page));
  await planning.getByRole("button", { name: "日程", exact: true }).waitFor();
  await page.close({ runBeforeUnload: true });

  /** Clicks on the notice, and gives the main window that comes. */
  async function follow(title: string) {
    const notice = await until(`"${title}" is told`, () => notices.shown.find((shown) => shown.title === title));
    notice.click();
    const main = await until("the main window is there", () => riziro.windows().find((each) => each !== planning));
    await until("it can be used", () => isUsable(main));
    await reachWithPointer(main);
    return main;
  }

  // Nobody is reminded of a time that is over when the host hears of it.
  await until("a reminder is set", () =>
    planning.evaluate(async () => {
      const { reminders } = await window.desktopAPI.createTodo({ title: "交周报", dueAt: Date.now() + 1_000 });
      return reminders.length > 0;
    }),
  );
  const reminded = await follow("Todo 提醒");
  await reminded.getByRole("dialog", { name: "Todo 详情" }).waitFor();
  await reminded.close({ runBeforeUnload: true });

  // The machine sleeps over the moment at which the agent was to begin.
  const question = { question: "数哪个？", header: "选择", multiSelect: false };
  const options = ["甲", "乙"].map((label) => ({ label, description: label }));
  // Played in order: the first reply asks, and the second is due once the answer has been
  // submitted.
  provider.play(
    reply({ call: "AskUserQuestion", with: { questions: [{ ...question, options }] } }),
    reply({ say: "一共 42 个。" }),
  );
  await planning.evaluate(async () => {
    const [workspace] = await window.desktopAPI.listAgentWorkspaces();
    const [channel] = await window.desktopAPI.listChannels();
    const place = { workspaceId: workspace!.id, channelId: channel!.id, modelId: "riziro-small" };
    const task = { name: "清点", prompt: "数一数", scheduleType: "daily", timeOfDay: ["09:00"] } as const;
    const { id } = await window.desktopAPI.createAutomation({ ...task, timeOfDay: ["09:00"], ...place });
    await window.desktopAPI.updateAutomation({ id, scheduleType: "once", scheduledAt: Date.now() + 2_000 });
  });
  // The task is due two seconds after the update, and the process stands still for four: the
  // moment passes during the stop, and the run has to be caught up on waking.
  process.kill(riziro.id, "SIGSTOP");
  await wait(4_000);
  process.kill(riziro.id, "SIGCONT");
  const asked = await follow("Agent 等待你的回答");
  await bannerOf(asked).getByText("甲").first().click();
  await bannerOf(asked).getByRole("button", { name: "提交" }).click();
  await messagesOf(asked, "assistant").getByText("一共 42 个。").waitFor();
  expect(notices.shown.map(({ title }) => title)).toEqual(["Todo 提醒", "Agent 等待你的回答"]);
});
