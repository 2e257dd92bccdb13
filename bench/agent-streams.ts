/** Whether an agent's words keep flowing while the host has much else to do. */
import { setTimeout as wait } from "node:timers/promises";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { Page } from "playwright-core";
import { askAgent, bash, startAgent, turnHasEnded, type Agent } from "../e2e/frame/agent";
import { messagesOf, send } from "../e2e/frame/chat";
import { storedSessionFiles } from "../e2e/frame/stored-sessions";
import { until } from "../e2e/frame/until";
import type { Question, Script } from "../tools/model-provider";
import { framesDuring } from "./frames";
import { hostDelaysDuring, withDelayProbe } from "./host-delays";
import { once, slowest, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

const runtimes = ["pi", "claude"] as const;
/**
 * The bold words are also what recordFirstLoad waits for, as a text of their own, to know that
 * writing has begun.
 */
const paragraph = `${"文字应当一直流动，**读的人**不必等它，已经写好的段落也不再重画。".repeat(4)}\n\n`;
/** About 150 ms for each paragraph. */
const writing = (paragraphs: number) => ({ piecesPerSecond: 200, steps: [{ say: paragraph.repeat(paragraphs) }] });

export const eightStreams = runtimes.flatMap((runtime): Measurement[] => {
  // Frames and host delays are recorded during the same streams, so the two measurements share one
  // recording for each runtime.
  const recorded = once(() => recordEightStreams(runtime));
  const measurement = (of: "frames" | "delays", name: string, bare: string): Measurement => ({
    title: `Agent（${runtime}）八个会话同时输出时，最慢的百分之一的${name}`,
    bare,
    aim: { atMostMs: 50 },
    run: async () => slowest(0.99, (await recorded())[of]),
  });
  return [measurement("frames", "帧", "静止窗口的帧"), measurement("delays", "主进程延迟", "空闲的主进程")];
});

/** Each has a tab, writes for three seconds, runs a command, and so on until it has been watched long enough. */
async function recordEightStreams(runtime: AgentRuntime): Promise<Record<"frames" | "delays", Times>> {
  const titles = [..."甲乙丙丁戊己庚辛"].map((name) => `会话${name}`);
  // Holds how many commands each session has finished. A title gets its entry, with 0, at its
  // first question, which is how the loop below knows that it streams.
  const rounds = new Map<string, number>();
  let isWatched = true;
  function answer({ text, results }: Question): Script | undefined {
    // Eight sessions ask the same provider, so the title within the request tells them apart. The
    // greeting names no title and gets no script from here.
    const title = titles.find((each) => text.includes(`请写${each}`));
    if (!title || !isWatched) return undefined;
    // Counted from the results in the question itself and not added up, so a question asked twice
    // does not count as two rounds.
    rounds.set(title, results.filter((result) => result.includes("写好了")).length);
    const script = writing(20);
    // Ending with a command makes the agent come back with its result, which keeps the turn going
    // for another round.
    return { ...script, steps: [...script.steps, bash("echo 写好了")] };
  }
  const homeFiles = storedSessionFiles(titles.map((title) => ({ title, pinned: true, agentRuntime: runtime })));

  return workWith(await startAgent({ runtime, homeFiles, answer, environment: withDelayProbe }), async (agent) => {
    const { page } = agent;
    await askAgent(page, "你好");
    // The bare side is watched before any session streams, for three seconds, in the same app and
    // with the same probes.
    const bare = await watch(agent, () => wait(3_000));
    for (const name of titles) {
      await page.getByRole("list", { name: "会话", exact: true }).getByRole("button", { name, exact: true }).click();
      await page.getByRole("tab", { selected: true }).getByText(name).waitFor();
      await send(page, `请写${name}`);
      await until(`${name} streams`, () => rounds.has(name), 60_000);
    }
    // Left on its row, the pointer would open a preview.
    await page.mouse.move(0, 0);
    // A copy is needed because the map goes on changing. A session that stands at 2 here has to
    // reach 6 before watching ends.
    const before = new Map(rounds);
    const haveGoneOn = () => titles.every((title) => rounds.get(title)! >= before.get(title)! + 4);
    const ours = await watch(agent, () => until("all have written four times more", haveGoneOn, 120_000));
    // From here on answer gives no more commands, so the turns can come to an end. Without this
    // the next line would wait for a turn that goes on.
    isWatched = false;
    await turnHasEnded(page);
    return { frames: { ours: ours.frames, bare: bare.frames }, delays: { ours: ours.delays, bare: bare.delays } };
  });
}

/**
 * The two recordings are nested around the same work, so frames and delays cover the same time.
 * The delays leave the inner callback through the variable, since the outer call returns the
 * frames.
 */
export async function watch({ page, riziro }: Agent, work: () => Promise<unknown>) {
  let delays: number[] = [];
  const frames = await framesDuring(page, async () => void (delays = await hostDelaysDuring(riziro, work)));
  return { frames, delays };
}

export const firstLoad = runtimes.map((runtime): Measurement => {
  const other = runtime === "pi" ? "claude" : "pi";
  return {
    title: `Agent（${runtime}）的输出在 ${other} 第一次加载时，最长的停顿`,
    bare: "不加载时最长的停顿",
    aim: { atMostMs: 150 },
    async run() {
      const times: Times = { ours: [], bare: [] };
      // A library is loaded once in a host's life.
      for (let run = 0; run < 3; run++) {
        // With 1 in place of 0.99, what counts is the longest pause and not the slowest hundredth.
        const { ours, bare } = slowest(1, await recordFirstLoad(runtime, other));
        times.ours.push(...ours);
        times.bare.push(...bare);
      }
      return times;
    },
  };
});

/** While the session in front is written to, one without a tab has its first turn, as if from another window. */
async function recordFirstLoad(runtime: AgentRuntime, other: AgentRuntime): Promise<Times> {
  const homeFiles = storedSessionFiles([
    { title: "在写的", agentRuntime: runtime },
    { title: "另一个", agentRuntime: other, id: "other" },
  ]);
  return workWith(await startAgent({ runtime, homeFiles }), async ({ page, provider }) => {
    await askAgent(page, "你好");
    // The first script is for the session in front and the second for the other, so the messages
    // must be sent in that order. At about 150 ms a paragraph, 400 of them last a minute, longer
    // than the bare three seconds and the loading together should take.
    provider.play(writing(400), { steps: [{ say: "加载好了" }] });
    await send(page, "请写");
    // Measuring before any text has appeared would count the wait for the first word as a pause.
    await messagesOf(page, "assistant").getByText("读的人").first().waitFor();
    const bare = await pausesDuring(page, () => wait(3_000));
    const ours = await pausesDuring(page, () => page.evaluate(answerOf, "other"));
    return { ours, bare };
  });
}

/** Runs in the page. */
function answerOf(sessionId: string): Promise<void> {
  // The function is sent to the page as source, so it may use its argument and the page's globals
  // but nothing from this module.
  return new Promise((resolve, reject) => {
    // Listening starts before the message is sent, so that a quick completion is not missed.
    window.desktopAPI.onAgentStreamEvent(({ sessionId: id, payload }) => {
      // The session in front is streaming as well, so events of other sessions are passed over.
      if (id !== sessionId || payload.kind !== "run_complete") return;
      // A turn that failed would also complete, and sooner. The scripted words prove that the
      // other runtime was really loaded and has answered.
      if (JSON.stringify(payload.completion.messages).includes("加载好了")) resolve();
      else reject(new Error("The other runtime has not answered."));
    });
    window.desktopAPI.sendAgentMessage({ sessionId, userMessage: "你好" }).catch(reject);
  });
}

/** The times in which the text of the last turn did not grow. */
async function pausesDuring(page: Page, work: () => Promise<unknown>): Promise<number[]> {
  // The list of times stays in the page behind a handle, and the observer stays with the turn that
  // was last when watching began.
  const watching = await messagesOf(page, "assistant")
    .last()
    .evaluateHandle((turn) => {
      // The start is the first entry, so a wait before the first change counts as a pause.
      const times = [performance.now()];
      const observer = new MutationObserver(() => times.push(performance.now()));
      observer.observe(turn, { childList: true, characterData: true, subtree: true });
      return { times, observer };
    });
  await work();
  return watching.evaluate(({ times, observer }) => {
    observer.disconnect();
    // The end is added for the same reason. Times of 0, 40 and 90 with an end at 100 give pauses
    // of 40, 50 and 10.
    return [...times.slice(1), performance.now()].map((time, index) => time - times[index]!);
  });
}
