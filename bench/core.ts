/** What it costs that the work lies with a Core. It runs on this machine: the network between them is not measured. */
import type { Page } from "playwright-core";
import { askAgent, startAgent, turnHasEnded, type Agent } from "../e2e/frame/agent";
import { ask, composerOf, replyHasEnded } from "../e2e/frame/chat";
import { storedSessionFiles } from "../e2e/frame/stored-sessions";
import type { Script } from "../tools/model-provider";
import type { Measurement } from "./measurement";
import { timeUntilShown } from "./shown-text";
import { workWith } from "./work-with";

const runs = 9;
const sessionCount = 2000;

/** No model answers at once, and against no time at all no ratio can be taken. */
const reply = (word: string): Script => ({ steps: [{ waitMs: 500 }, { say: `${word}，然后说下去。` }] });

const modes = {
  Agent: { begin: async () => {}, warmUp: askAgent, hasEnded: turnHasEnded },
  Chat: {
    begin: (page: Page) => page.getByRole("button", { name: "Chat", exact: true }).click(),
    warmUp: ask,
    hasEnded: replyHasEnded,
  },
};

export const firstWordFromCore = Object.entries(modes).map(([mode, { begin, warmUp, hasEnded }]): Measurement => ({
  title: `${mode} 经过 Core，从回车到看见第一个字（模型 0.5 秒后开口）`,
  bare: "同一轮在这台电脑上",
  aim: { atMostTimesBare: 1.1 },
  async run() {
    const times = { ours: [] as number[], bare: [] as number[] };
    const time = async ({ page, provider }: Agent, word: string) => {
      provider.play(reply(word));
      await composerOf(page).fill("请说");
      const [elapsed] = await timeUntilShown(page, [word], () => page.keyboard.press("Enter"));
      await hasEnded(page);
      return elapsed!;
    };
    const prepare = async (agent: Agent) => {
      await begin(agent.page);
      await composerOf(agent.page).waitFor();
      await warmUp(agent.page, "你好");
    };
    await withCore({}, (there) =>
      startAgent().then((started) =>
        workWith(started, async (here) => {
          await prepare(there);
          await prepare(here);
          for (let run = 0; run < runs; run++) {
            times.ours.push(await time(there, `远${run}`));
            times.bare.push(await time(here, `近${run}`));
          }
        }),
      ),
    );
    return times;
  },
}));

export const coreChosen: Measurement = {
  title: `换到有 ${sessionCount} 个会话的 Core，到侧边栏显示它们`,
  bare: "只向它要这些会话",
  aim: { atMostMs: 500 },
  run: () => {
    const stored = Array.from({ length: sessionCount }, (_, index) => ({ title: `第 ${index} 个会话`, messages: [] }));
    return withCore({ homeFiles: storedSessionFiles(stored) }, async ({ page }) => {
      const times = { ours: [] as number[], bare: [] as number[] };
      await page.getByRole("button", { name: /^当前内核/ }).click();
      const strip = page.getByRole("group", { name: "切换 Core" });
      for (let run = 0; run < runs; run++) {
        await strip.getByRole("button", { name: "Desktop" }).click();
        await page.waitForFunction(() => !document.querySelector('[data-row-id^="core:"]'));
        await page.waitForTimeout(500);
        const shown = page.evaluate(async () => {
          const { timeStamp } = await new Promise<Event>((resolve) =>
            addEventListener("pointerdown", resolve, { capture: true, once: true }),
          );
          while (!document.querySelector('[data-row-id^="core:"]')) await new Promise(requestAnimationFrame);
          return performance.now() - timeStamp;
        });
        await strip.getByRole("button", { name: "工作室" }).click();
        times.ours.push(await shown);
        await page.getByRole("button", { name: "当前内核：工作室" }).waitFor();
        times.bare.push(
          await page.evaluate(async () => {
            const startedAt = performance.now();
            await window.desktopAPI.listAgentSessions(true);
            return performance.now() - startedAt;
          }),
        );
      }
      return times;
    });
  },
};

async function withCore<Result>(
  options: Parameters<typeof startAgent>[0],
  work: (agent: Agent) => Promise<Result>,
): Promise<Result> {
  const agent = await startAgent({ ...options, onCore: true });
  try {
    return await workWith(agent, work);
  } finally {
    await agent.core!.end();
  }
}
