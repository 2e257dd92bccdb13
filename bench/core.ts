/** What it costs that the work lies with a Core. It runs on this machine: the network between them is not measured. */
import { randomUUID } from "node:crypto";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import type { Page } from "playwright-core";
import { askAgent, startAgent, turnHasEnded, type Agent } from "../e2e/frame/agent";
import { ask, composerOf, replyHasEnded } from "../e2e/frame/chat";
import type { CoreOfTest } from "../e2e/frame/core";
import type { Script } from "../tools/model-provider";
import type { Measurement } from "./measurement";
import { timeUntilShown } from "./shown-text";
import { workWith } from "./work-with";

const runs = 9;
const sessionCount = 2000;

/** No model answers at once, and against no time at all no ratio can be taken. */
const reply = (word: string): Script => ({ steps: [{ waitMs: 500 }, { say: `${word}，然后说下去。` }] });

/**
 * What differs between the two modes of the window: how to get there, how to send a first turn,
 * and how to tell that a turn is over. Agent needs no step to get there.
 */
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
    // Only the way from Enter to the word is timed: the text is filled in before. Waiting for the
    // end keeps the rest of this reply out of the next sample.
    const time = async ({ page, provider }: Agent, word: string) => {
      provider.play(reply(word));
      await composerOf(page).fill("请说");
      const [elapsed] = await timeUntilShown(page, [word], () => page.keyboard.press("Enter"));
      await hasEnded(page);
      return elapsed!;
    };
    // The first turn goes untimed, so that what is loaded once does not count in either window.
    const prepare = async (agent: Agent) => {
      await begin(agent.page);
      await composerOf(agent.page).waitFor();
      await warmUp(agent.page, "你好");
    };
    // Both windows stay open through all runs, one working through the Core and one on this
    // computer. Their samples alternate under the same load.
    await withCore((there) =>
      startAgent().then((started) =>
        workWith(started, async (here) => {
          await prepare(there);
          await prepare(here);
          for (let run = 0; run < runs; run++) {
            // The word is new in each run, as in 远0 and then 远1. Otherwise the reply of an earlier
            // run, still on the page, would end the timing at once.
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
  run: () =>
    withCore(async ({ page, core }) => {
      // This restarts the Core, so the row awaited below shows that the window has its sessions
      // again.
      await fill(core!);
      const times = { ours: [] as number[], bare: [] as number[] };
      const switcher = page.getByRole("button", { name: /^当前内核/ });
      const strip = page.getByRole("group", { name: "切换 Core" });
      const isWith = (name: string) => page.getByRole("button", { name: `当前内核：${name}` }).waitFor();
      await page.locator('[data-row-id^="core:"]').first().waitFor();
      for (let run = 0; run < runs; run++) {
        // Each run starts from Desktop, so that choosing the Core is a real change.
        await switcher.click();
        await strip.getByRole("button", { name: "Desktop" }).click();
        await isWith("Desktop");
        // A window that has been there before remembers the list.
        await page.reload();
        await isWith("Desktop");
        await page.getByRole("button", { name: "新建会话" }).waitFor();
        // The strip is opened before the listener is set. The listener takes one press only, and
        // this click would use it up.
        await switcher.click();
        await strip.waitFor();
        // Not awaited here: the promise resolves only after the click below, so waiting for it
        // first would never end.
        const shown = page.evaluate(async () => {
          // The event's timeStamp and performance.now() count from the same origin, so the time
          // runs from the press itself and leaves out what the test needs to find the button.
          const { timeStamp } = await new Promise<Event>((resolve) =>
            addEventListener("pointerdown", resolve, { capture: true, once: true }),
          );
          // Looks once a frame, so the result is exact to about one frame.
          while (!document.querySelector('[data-row-id^="core:"]')) await new Promise(requestAnimationFrame);
          return performance.now() - timeStamp;
        });
        await strip.getByRole("button", { name: "工作室" }).click();
        times.ours.push(await shown);
        await isWith("工作室");
        await page.keyboard.press("Escape");
        // Asked after the switch, when the window is with the Core. It is the same list without
        // the work of showing it.
        times.bare.push(
          await page.evaluate(async () => {
            const startedAt = performance.now();
            await window.desktopAPI.listAgentSessions(true);
            return performance.now() - startedAt;
          }),
        );
      }
      return times;
    }),
};

/** Gives it as many sessions as somebody has after years. */
async function fill(core: CoreOfTest): Promise<void> {
  // The Core must be down while its file is rewritten: a running one could overwrite it or go on
  // with the sessions it has in memory.
  await core.kill();
  const file = path.join(core.root, "agent-sessions.json");
  const stored = JSON.parse(readFileSync(file, "utf8")) as { sessions: AgentSessionRecord[] };
  const [first] = stored.sessions;
  // Counts from the sessions already there, so the total is 2,000: with one stored, 1,999 are
  // added. At least one must exist, since the others are copies of it with an id and title of
  // their own.
  for (let number = stored.sessions.length; number < sessionCount; number++) {
    stored.sessions.push({ ...first!, id: randomUUID(), title: `第 ${number} 个会话`, draft: false });
  }
  writeFileSync(file, JSON.stringify(stored));
  await core.startAgain();
}

async function withCore<Result>(work: (agent: Agent) => Promise<Result>): Promise<Result> {
  const agent = await startAgent({ onCore: true });
  try {
    return await workWith(agent, work);
  } finally {
    // Runs also when the work has failed, and after workWith is done with the agent that uses this
    // Core.
    await agent.core!.end();
  }
}
