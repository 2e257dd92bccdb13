/*
 * Compares an app that holds 5,000 events and 200 automations with one that holds none, both
 * running at the same time. One measurement switches each window from the week to the month by
 * turns. The other leaves both alone for a minute and takes the processor time from /proc, so it
 * needs Linux.
 */
import { readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";
import type { Page } from "playwright-core";
import { removeFolder } from "../tools/testing/remove-folder";
import { startRiziro, type Riziro } from "../e2e/frame/riziro";
import { homeWithOpenConversations } from "../e2e/frame/stored-conversations";
import { storePlanning } from "../e2e/frame/stored-planning";
import type { Measurement, Times } from "./measurement";

const EVENTS = 5000;
const AUTOMATIONS = 200;
const runs = 9;

export const fullMonth: Measurement = {
  title: `显示有 ${EVENTS} 个日程和 ${AUTOMATIONS} 个定时任务的月历`,
  bare: "空的月历",
  aim: { atMostTimesBare: 1.5 },
  run: () =>
    withBoth(async (full, empty) => {
      const pages = { ours: await full.mainWindow(), bare: await empty.mainWindow() };
      const times: Times = { ours: [], bare: [] };
      for (const page of Object.values(pages)) {
        // The name is matched in part, so whatever follows the comma may differ between the two
        // windows.
        await page.getByRole("button", { name: "日程，" }).click();
        await page.getByRole("group", { name: "月历" }).waitFor();
      }
      // Waits for a first button in the full month before any timing, so that the first loading of
      // its entries is kept out.
      await pages.ours.getByRole("group", { name: "月历" }).getByRole("button").first().waitFor();
      for (let run = 0; run < runs; run++) {
        times.bare.push(await timeUntilMonth(pages.bare));
        times.ours.push(await timeUntilMonth(pages.ours));
      }
      return times;
    }),
};

export const idleMinute: Measurement = {
  title: `有 ${AUTOMATIONS} 个定时任务时，主进程闲置一分钟所用的处理器时间`,
  bare: "没有任何任务时",
  aim: { atMostTimesBare: 1.5 },
  run: () =>
    withBoth(async (full, empty) => {
      // What the start has left to do is done by then.
      await wait(20_000);
      // Both are read in the same order before and after the minute, so the two spans are about
      // equally long.
      const before = [processorTimeOf(full), processorTimeOf(empty)];
      await wait(60_000);
      return { ours: [processorTimeOf(full) - before[0]!], bare: [processorTimeOf(empty) - before[1]!] };
    }),
};

async function withBoth<Result>(work: (full: Riziro, empty: Riziro) => Promise<Result>): Promise<Result> {
  const full = await startRiziro({ home: fullHome() });
  const empty = await startRiziro({ home: homeWithOpenConversations([]) });
  try {
    return await work(full, empty);
  } finally {
    // Runs after a failure as well; each home is removed once its own app has stopped.
    for (const riziro of [full, empty]) {
      await riziro.stop();
      await removeFolder(riziro.home);
    }
  }
}

function fullHome(): string {
  const home = homeWithOpenConversations([]);
  storePlanning(home, { events: EVENTS, automations: Array.from({ length: AUTOMATIONS }, () => ({})) });
  return home;
}

/** From the click on "月" to the frame in which the month stands there. */
const timeUntilMonth = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const press = (name: string) =>
      [...document.querySelectorAll<HTMLElement>("[aria-label=日历视图] button")]
        .find((button) => button.textContent === name)!
        .click();
    // The month has to go first: if it still stood there, the loop below would find it at once.
    press("周");
    // Two frames give the week time to be drawn before the clock starts.
    await nextFrame();
    await nextFrame();
    const startedAt = performance.now();
    press("月");
    while (!document.querySelector("[aria-label=月历]")) await nextFrame();
    // One more frame, so that the drawing of the month is counted too.
    await nextFrame();
    return performance.now() - startedAt;
  });

/** In milliseconds; the system counts in hundredths of a second. */
function processorTimeOf({ id }: Riziro): number {
  // The process name stands in brackets and may hold spaces, so fields are counted from behind it.
  // Index 0 is then the third field of the file, and 11 and 12 are the user and system time. With
  // 250 and 50 ticks the answer is 3,000 ms.
  const fields = readFileSync(`/proc/${id}/stat`, "utf8").split(") ")[1]!.split(" ");
  return (Number(fields[11]) + Number(fields[12])) * 10;
}
