/** Somebody's home after a year, against that of somebody who has just begun. */
import type { Page } from "playwright-core";
import { composerOf } from "../e2e/frame/chat";
import { startRiziro, type Riziro } from "../e2e/frame/riziro";
import { homeWithOpenConversations } from "../e2e/frame/stored-conversations";
import { startYear } from "../e2e/frame/year-home";
import { removeFolder } from "../tools/testing/remove-folder";
import { slowFrames, startUntil } from "./many-conversations";
import { once, type Measurement, type Times } from "./measurement";
import { memoryOf, withMemoryProbe } from "./memory";
import { timeUntilShown } from "./shown-text";
import { keyTimes } from "./typing";

/**
 * Starting the app is repeated four times for each home and the first time is dropped, so three
 * remain.
 */
const runs = 3;
/**
 * The title is part of both messages, so a text waited for belongs to one conversation: "周报 0，第 1
 * 条" cannot appear in "周报 8".
 */
const conversationOf = (title: string) => ({ title, messages: [`${title}，第 0 条`, `${title}，第 1 条`] });
/** Both have them. */
const [first, second] = [conversationOf("周报 0"), conversationOf("周报 8")] as const;
/** Each with what its page shows once it is there. */
const planningPages = {
  "Todo，": "[aria-label=Todo]",
  "日程，": "[aria-label=月历]",
  "定时任务，": "[data-planning-primary-action=automations]",
};

/** Nobody has said them, so everything is read. */
const unheardWords = ["量子纠缠", "Kubernetes", "走失的猫"];

const noTimes = (): Times => ({ ours: [], bare: [] });

/**
 * The rows at the end all take their times from this one recording, each under its own key. A
 * failure in any step here therefore fails them together.
 */
const recorded = once(async () => {
  const year = await startYear();
  const homes = { bare: homeWithOpenConversations([first, second]), ours: year.home };
  const times = {
    start: noTimes(),
    quit: noTimes(),
    switching: noTimes(),
    scrolling: noTimes(),
    planning: noTimes(),
    typing: noTimes(),
    searching: noTimes(),
    host: noTimes(),
    page: noTimes(),
  };
  // The two homes take turns within a round, so a machine that grows slower during the bench
  // affects both sides alike.
  for (let run = 0; run <= runs; run++) {
    for (const [side, home] of Object.entries(homes) as [keyof Times, string][]) {
      const elapsed = await startUntil(home, second.title, year.environment);
      // The first start makes new folders.
      if (run > 0) times.start[side].push(elapsed);
    }
  }
  for (const [side, home] of Object.entries(homes) as [keyof Times, string][]) {
    // The memory probe is set here and not in the timed starts above, so it cannot lengthen them.
    const riziro = await startRiziro({ home, environment: { ...year.environment, ...withMemoryProbe } });
    const page = await riziro.mainWindow();
    await walk(riziro, page, side);
    // Quitting is timed after the whole walk, when the app has opened everything it is asked to
    // open. This gives one time for each side.
    const startedAt = performance.now();
    await riziro.stop();
    times.quit[side].push(performance.now() - startedAt);
  }
  // Both apps have stopped by now. Removing the home any earlier would take it from under a
  // running app.
  await removeFolder(homes.bare);
  await year.end();
  return times;

  // The steps run in a fixed order, with memory last, so that its figure includes what switching,
  // planning and searching have made the app hold.
  async function walk(riziro: Riziro, page: Page, side: keyof Times): Promise<void> {
    await page.getByRole("button", { name: "Chat", exact: true }).click();
    for (let run = 0; run < runs; run++) {
      // The two conversations alternate, so from the second click on the one asked for is not the
      // one in front.
      for (const { title, messages } of [second, first]) {
        const open = () => page.getByRole("tab", { name: title, exact: true }).click();
        // The second message is the one waited for, as its text differs between the two
        // conversations.
        times.switching[side].push(...(await timeUntilShown(page, [messages[1]!], open)));
      }
      // The side with little in it gets 0, so its frames are those of a window at rest. The row
      // for scrolling names its comparison accordingly.
      times.scrolling[side].push(await slowFrames(page, side === "ours" ? 600 : 0));
    }
    times.typing[side] = await keyTimes(composerOf(page).and(page.locator("[contenteditable]")));
    // The pages are opened in rotation. Opening the same one twice in a row would find its
    // selector already there and measure next to nothing.
    for (let run = 0; run < runs; run++)
      for (const [name, content] of Object.entries(planningPages))
        times.planning[side].push(await timeUntilOpen(page, name, content));
    // No words are searched for twice in one app, so no search can profit from an earlier one.
    for (const words of unheardWords) times.searching[side].push(await timeToSearch(page, words));
    const memory = await memoryOf({ riziro, page });
    times.host[side].push(memory.host);
    times.page[side].push(memory.page);
  }
});

/**
 * The clock runs inside the page, so the way between this process and the page is not in the time.
 */
const timeUntilOpen = (page: Page, name: string, content: string): Promise<number> =>
  page.evaluate(
    async ([label, selector]) => {
      const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
      const startedAt = performance.now();
      // The label is matched by its beginning, up to and including the comma, so whatever follows
      // the comma may vary.
      document.querySelector<HTMLElement>(`button[aria-label^="${label}"]`)!.click();
      // One frame passes before the first look, so the time is at least that of a frame.
      do await nextFrame();
      while (!document.querySelector(selector!));
      // A frame callback runs before its frame is painted. If the content is found in the third
      // frame, the time is taken in the fourth, when the third has been drawn.
      await nextFrame();
      return performance.now() - startedAt;
    },
    [name, content],
  );

/** As the search dialog asks. */
const timeToSearch = (page: Page, words: string): Promise<number> =>
  page.evaluate(async (query) => {
    const startedAt = performance.now();
    // Both searches are sent at once, so the time is that of the slower one and not the sum.
    await Promise.all([
      window.desktopAPI.searchConversationMessages(query),
      window.desktopAPI.searchAgentSessionMessages(query),
    ]);
    return performance.now() - startedAt;
  }, words);

/**
 * What is given in rest is spread last and so replaces the defaults, as scrolling does with its
 * own words for the bare side.
 */
const row = (
  name: keyof Awaited<ReturnType<typeof recorded>>,
  title: string,
  aim: Measurement["aim"],
  rest: Partial<Measurement> = {},
): Measurement => ({
  title: `用了一年之后，${title}`,
  bare: "刚开始用的时候",
  aim,
  run: async () => (await recorded())[name],
  ...rest,
});

export const afterAYear = [
  row("start", "从启动到侧边栏显示对话", { atMostTimesBare: 1.25 }),
  row("switching", "切换到另一个对话", { atMostTimesBare: 1.5 }),
  row("scrolling", "滚动侧边栏时最慢的百分之五的帧", { atMostTimesBare: 1.5 }, { bare: "静止窗口的帧" }),
  row("typing", "打字时从按键到画面", { atMostMs: 33 }),
  row("planning", "打开规划的各页", { atMostMs: 200 }),
  row("searching", "在所有对话和会话的内容里搜索", { atMostMs: 1000 }),
  row("quit", "退出", { atMostTimesBare: 1.5 }),
  row("host", "主进程的内存", { atMostTimesBare: 1.5 }, { unit: "MB" }),
  row("page", "页面的内存", { atMostTimesBare: 1.5 }, { unit: "MB" }),
];
