import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { removeHome } from "../e2e/frame/host-process";
import { startRiziro } from "../e2e/frame/riziro";
import { homeWithOpenConversations } from "../e2e/frame/stored-conversations";
import { until } from "../e2e/frame/until";
import type { Measurement } from "./measurement";

const runs = 5;
const conversations = Array.from({ length: 2000 }, (_, index) => ({
  title: `第 ${index + 1} 个对话`,
  messages: [index === 0 ? "那只走失的猫后来找到了吗" : "帮我看看这份周报", "好的。先看数据，再看结论。"],
}));
const oldestTitle = "第 1 个对话";
const wordsOfOldest = "走失的猫";

export const manyConversationsShown: Measurement = {
  title: "从启动到侧边栏显示 2000 个对话",
  bare: "没有对话时的启动",
  aim: { atMostTimesBare: 1.25 },
  async run() {
    const homes = { ours: createHome(), bare: homeWithOpenConversations([]) };
    const times = { ours: [] as number[], bare: [] as number[] };
    for (let run = 0; run <= runs; run++) {
      const bare = await startUntil(homes.bare, "text=还没有对话");
      const ours = await startUntil(homes.ours, "[data-list=all] [data-conversation-id]");
      // The first start makes new folders.
      if (run === 0) continue;
      times.bare.push(bare);
      times.ours.push(ours);
    }
    Object.values(homes).forEach(removeHome);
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
      for (let run = 0; run < runs; run++) {
        const startedAt = performance.now();
        await field.fill(wordsOfOldest);
        await page.getByRole("option", { name: oldestTitle }).waitFor();
        times.ours.push(performance.now() - startedAt);
        await field.fill("");
        times.bare.push(readAll(path.join(root, "conversations")));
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
        times.bare.push(await slowFrames(page, 0));
        times.ours.push(await slowFrames(page, 600));
        await page
          .getByRole("list", { name: "对话" })
          .getByRole("button", { name: oldestTitle, exact: true })
          .waitFor();
      }
      return times;
    }),
};

/** The conversations are stored, and none has a tab. */
function createHome(): string {
  const home = homeWithOpenConversations(conversations);
  writeFileSync(path.join(home, ".riziro/settings.json"), "{}");
  return home;
}

async function withManyConversations<Result>(work: (page: Page, root: string) => Promise<Result>): Promise<Result> {
  const riziro = await startRiziro({ home: createHome() });
  const page = await riziro.mainWindow();
  await page.waitForSelector("[data-list=all] [data-conversation-id]");
  const result = await work(page, riziro.root);
  await riziro.stop();
  removeHome(riziro.home);
  return result;
}

async function startUntil(home: string, selector: string): Promise<number> {
  const startedAt = performance.now();
  const riziro = await startRiziro({ home });
  const page = await until("the window is there", () => riziro.windows()[0]);
  await page.waitForSelector(selector);
  const elapsed = performance.now() - startedAt;
  await riziro.stop();
  return elapsed;
}

function readAll(folder: string): number {
  const startedAt = performance.now();
  const found = readdirSync(folder).filter((name) =>
    readFileSync(path.join(folder, name), "utf8").includes(wordsOfOldest),
  );
  if (found.length === 0) throw new Error("The oldest conversation is not there.");
  return performance.now() - startedAt;
}

/** Scrolls the list from its beginning to its end, as far in every frame. Of 100 frames 95 were faster than the answer. */
const slowFrames = (page: Page, step: number): Promise<number> =>
  page.evaluate(async (distance) => {
    const region = document.querySelector("[data-list=all]")!.parentElement!;
    const nextFrame = () => new Promise<number>((resolve) => requestAnimationFrame(resolve));
    region.scrollTop = 0;
    await nextFrame();
    let last = await nextFrame();
    const frames: number[] = [];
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
