/*
 * Measures the app with 2,000 stored conversations: its start until the sidebar names one of them,
 * a search for words of the oldest, and scrolling through the list. The start is compared with
 * that of an empty home, the search with plainly reading the files, and the scrolling with frames
 * of a still window. Search and scrolling share a helper that prepares the home, starts the app,
 * hands over its page and clears up after the work.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { removeFolder } from "../tools/testing/remove-folder";
import { startRiziro } from "../e2e/frame/riziro";
import { homeWithOpenConversations } from "../e2e/frame/stored-conversations";
import { until } from "../e2e/frame/until";
import type { Measurement } from "./measurement";

const runs = 5;
const count = 2000;
/**
 * The words searched for are all pieces of its first message, and the ordinary messages hold none
 * of them.
 */
const oldest = { title: "最早的对话", messages: ["那只走失的猫后来找到了吗", "找到了。"] };
const ordinary = { title: "周报", messages: ["帮我看看这份周报", "好的。先看数据，再看结论。"] };
/** Every search is for other words: an answer that is there already takes no time. */
const wordsOfOldest = ["走失的猫", "那只走失", "猫后来", "后来找到", "只走失的猫"];

export const manyConversationsShown: Measurement = {
  title: "从启动到侧边栏显示 2000 个对话",
  bare: "没有对话时的启动",
  aim: { atMostTimesBare: 1.25 },
  async run() {
    const homes = { ours: createHome(), bare: homeWithOpenConversations([]) };
    const times = { ours: [] as number[], bare: [] as number[] };
    // Counts from 0 to 5 inclusive, so each home is started six times and five times are kept.
    for (let run = 0; run <= runs; run++) {
      const bare = await startUntil(homes.bare, "还没有对话");
      // A part of the text is enough for the wait, so any of the 1,999 titles that contain 周报 ends
      // it.
      const ours = await startUntil(homes.ours, ordinary.title);
      // The first start makes new folders.
      if (run === 0) continue;
      times.bare.push(bare);
      times.ours.push(ours);
    }
    await Promise.all(Object.values(homes).map(removeFolder));
    return times;
  },
};

export const oldestFound: Measurement = {
  title: "在 2000 个对话的内容里找到最早的一个",
  bare: "逐个读取同样的文件",
  aim: { atMostMs: 500 },
  run: () =>
    withManyConversations(async (page, root) => {
      const times = { ours: [] as number[], bare: [] as number[] };
      await page.keyboard.press("ControlOrMeta+Shift+F");
      const field = page.getByRole("searchbox");
      for (const words of wordsOfOldest) {
        const startedAt = performance.now();
        // The wait below compares the first mark with the whole of these words, so a hit left from
        // the words before cannot end it early.
        await field.fill(words);
        // In every frame: a locator would look only twice a second.
        await page.waitForFunction((text) => document.querySelector("[role=option] mark")?.textContent === text, words);
        times.ours.push(performance.now() - startedAt);
        // Emptied after the clock is read, so that clearing the field does not count and the next
        // words start from a blank one.
        await field.fill("");
        times.bare.push(readAll(path.join(root, "conversations"), words));
      }
      return times;
    }),
};

export const oldestScrolledTo: Measurement = {
  title: "滚动到最早的对话时，最慢的百分之五的帧",
  bare: "静止窗口的帧",
  aim: { atMostTimesBare: 1.5 },
  run: () =>
    withManyConversations(async (page) => {
      const times = { ours: [] as number[], bare: [] as number[] };
      for (let run = 0; run < runs; run++) {
        // A step of 0 leaves the list at its top and times frames in which nothing moves.
        times.bare.push(await slowFrames(page, 0));
        times.ours.push(await slowFrames(page, 600));
        // Fails when the row of the oldest conversation does not appear, so a list that stopped
        // short would not pass as a fast one.
        await page
          .getByRole("list", { name: "对话" })
          .getByRole("button", { name: oldest.title, exact: true })
          .waitFor();
      }
      return times;
    }),
};

function createHome(): string {
  // The titles run from 周报 2 to 周报 1999, which is 1,998 of them; the oldest and the plain 周报 make
  // up the 2,000.
  const others = Array.from({ length: count - 2 }, (_, number) => ({
    ...ordinary,
    title: `${ordinary.title} ${number + 2}`,
  }));
  return homeWithOpenConversations([oldest, ordinary, ...others].map((each) => ({ ...each, hasTab: false })));
}

async function withManyConversations<Result>(work: (page: Page, root: string) => Promise<Result>): Promise<Result> {
  const riziro = await startRiziro({ home: createHome() });
  const page = await riziro.mainWindow();
  // The work begins once a first row is there, so its times are free of the start.
  await page.waitForSelector("[data-list=all] [data-row-id]");
  const result = await work(page, riziro.root);
  await riziro.stop();
  await removeFolder(riziro.home);
  return result;
}

/**
 * Gives the time from before the launch until the sidebar holds the text. The clock is read before
 * the app stops, and the home stays, so that the caller can start from it again.
 */
export async function startUntil(home: string, text: string, environment = {}): Promise<number> {
  const startedAt = performance.now();
  const riziro = await startRiziro({ home, environment });
  const page = await until("the window is there", () => riziro.windows()[0]);
  await page.waitForFunction(isShown, text);
  const elapsed = performance.now() - startedAt;
  await riziro.stop();
  return elapsed;
}

/**
 * Runs in the page. While there is no sidebar it gives undefined, which the wait takes as "not
 * yet".
 */
const isShown = (text: string) => document.querySelector("[data-riziro-sidebar]")?.textContent.includes(text);

/**
 * The filter does not stop at a hit, so every file is read in full. Finding nothing throws,
 * because the time would then say nothing about a search that succeeds.
 */
function readAll(folder: string, words: string): number {
  const startedAt = performance.now();
  const found = readdirSync(folder).filter((name) => readFileSync(path.join(folder, name), "utf8").includes(words));
  if (found.length === 0) throw new Error("The oldest conversation is not there.");
  return performance.now() - startedAt;
}

/** Scrolls the list from its beginning to its end, as far in every frame. Of 100 frames 95 were faster than the answer. */
export const slowFrames = (page: Page, step: number): Promise<number> =>
  page.evaluate(async (distance) => {
    const region = document.querySelector("[data-list=all]")!.parentElement!;
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    region.scrollTop = 0;
    // The first frame lets the jump to the top take effect; the second gives the time from which
    // the first measured frame counts.
    await nextFrame();
    let last = await nextFrame();
    const frames: number[] = [];
    // Without a step the end of the list would not come nearer, so 100 frames are the limit there.
    // The one pixel of slack allows for a fractional scroll position.
    const isOver = () =>
      distance === 0 ? frames.length >= 100 : region.scrollTop + region.clientHeight >= region.scrollHeight - 1;
    while (!isOver()) {
      region.scrollTop += distance;
      const now = await nextFrame();
      frames.push(now - last);
      last = now;
    }
    return frames.sort((a, b) => a - b)[Math.floor(frames.length * 0.95)]!;
  }, step);
