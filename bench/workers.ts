/** An agent that hands out as much as it may, with a model that takes its time for each. */
import { setTimeout as wait } from "node:timers/promises";
import { MAX_RUNNING_DELEGATIONS } from "@riziro/shared/sessions";
import { askAgent, startAgent, turnHasEnded } from "../e2e/frame/agent";
import { messagesOf, send } from "../e2e/frame/chat";
import type { Question, Script } from "../tools/model-provider";
import { watch } from "./agent-streams";
import { withDelayProbe } from "./host-delays";
import { once, slowest, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

/** As many as work at the same time: on the Claude runtime each is a program, and the others stand in line. */
const counts = { pi: MAX_RUNNING_DELEGATIONS, claude: 8 };
const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
const MODEL_MS = 2_000;
const runs = 3;

/**
 * Plays the model for all the sessions and tells them apart by their text: a child session waits
 * and reports, a session that has received the reports sums up, and one that was asked to share
 * out delegates. Questions that fit none of these, or come without tools, get undefined.
 */
function answer({ text, results, toolNames }: Question): Script | undefined {
  if (toolNames.length === 0) return undefined;
  if (text.includes("你是 Riziro 协作 Agent")) return { steps: [{ waitMs: MODEL_MS }, { say: "数好了" }] };
  // The heading comes from the title of a task: "### 3 之 1" belongs to round 3 and is answered
  // with "合计3", the text that share waits for.
  const [, round] = /### (\d+) 之/.exec(text) ?? [];
  if (round) return { steps: [{ say: `合计${round}` }] };
  // "分给 8 个，第 2 次" gives count 8 and id 2, so the tasks are titled "2 之 1" to "2 之 8".
  const [, count, id] = /分给 (\d+) 个，第 (\d+) 次/.exec(text) ?? [];
  if (!count) return undefined;
  const items = Array.from({ length: Number(count) }, (_, index) => ({
    task: `数第 ${index + 1} 箱`,
    title: `${id} 之 ${index + 1}`,
    presetReference,
  }));
  const call = { call: "mcp__collaboration__delegate_agents", with: { items } };
  // Once the call has a result, the model only says so. Calling again would hand out the tasks a
  // second time.
  return { steps: [results.length > 0 ? { say: "派出去了" } : call] };
}

/**
 * Gives two measurements for each runtime. Both take their part from the same recorded function,
 * one the times and the other the frames.
 */
export const fullHouse = (["pi", "claude"] as const).flatMap((runtime): Measurement[] => {
  const recorded = once(() => record(runtime));
  return [
    {
      title: `Agent（${runtime}）把任务分给 ${counts[runtime]} 个子会话，直到汇总`,
      bare: "只分给一个",
      aim: { atMostTimesBare: 1.3 },
      run: async () => (await recorded()).times,
    },
    {
      title: `Agent（${runtime}）${counts[runtime]} 个子会话同时工作时，最慢的百分之一的帧`,
      bare: "静止窗口的帧",
      aim: { atMostMs: 50 },
      run: async () => slowest(0.99, (await recorded()).frames),
    },
  ];
});

async function record(runtime: keyof typeof counts): Promise<Record<"times" | "frames", Times>> {
  const started = await startAgent({
    runtime,
    permissionMode: "bypassPermissions",
    answer,
    environment: withDelayProbe,
  });
  return workWith(started, async (agent) => {
    const { page } = agent;
    await askAgent(page, "你好");
    let round = 0;
    // Every round has its own number, so the exact text of its sum cannot be found in an earlier
    // answer. The time is taken when that sum appears. Waiting for the end of the turn is not
    // counted, but keeps the next round from beginning inside this one.
    async function share(count: number): Promise<number> {
      const id = ++round;
      const begunAt = performance.now();
      await send(page, `分给 ${count} 个，第 ${id} 次`);
      await messagesOf(page, "assistant").getByText(`合计${id}`, { exact: true }).waitFor({ timeout: 120_000 });
      const time = performance.now() - begunAt;
      await turnHasEnded(page);
      return time;
    }
    // Three seconds in which the test does nothing give the frames to compare with.
    const idle = await watch(agent, () => wait(3_000));
    const times: Times = { ours: [], bare: [] };
    const frames: Times = { ours: [], bare: idle.frames };
    for (let run = 0; run < runs; run++) {
      times.bare.push(await share(1));
      // One full round serves both results: its duration is pushed inside the watched work, and
      // its frames are added afterwards.
      const watched = await watch(agent, async () => void times.ours.push(await share(counts[runtime])));
      frames.ours.push(...watched.frames);
    }
    return { times, frames };
  });
}
