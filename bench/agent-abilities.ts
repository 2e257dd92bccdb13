/*
 * Measures how long an agent with 200 skills and five tool servers takes from Enter until the
 * model is asked, against an agent without them, for both runtimes. The two agents run side by
 * side, have one untimed turn each, and then take turns for seven timed rounds. The moment of
 * asking is noted by the scripted model provider, so the model's answer is not part of the time.
 */
import path from "node:path";
import { askAgent, startAgent, turnHasEnded, type Agent } from "../e2e/frame/agent";
import { composerOf } from "../e2e/frame/chat";
import type { Measurement } from "./measurement";
import { workWith } from "./work-with";

const runs = 7;
const SERVER = path.resolve(import.meta.dirname, "../src/main/agents/mcp-servers/testing/server-program.mjs");
/**
 * Counts from one: numbers(3) is [1, 2, 3]. The last server is therefore server-5, the name that
 * assertHasTools looks for.
 */
const numbers = (count: number) => Array.from({ length: count }, (_, place) => place + 1);

/** What lies in the home folder of a person who has taught their agents a lot. */
const manyAbilities = Object.fromEntries([
  ...numbers(200).map((n) => [
    `.riziro/agent-workspaces/default/skills/skill-${n}/SKILL.md`,
    `---\nname: 第 ${n} 种做法\ndescription: 做第 ${n} 种事情时使用\n---\n${"先看，再做，最后检查。\n".repeat(100)}`,
  ]),
  [
    ".riziro/agent-workspaces/default/mcp.json",
    JSON.stringify({
      servers: Object.fromEntries(
        numbers(5).map((n) => [`server-${n}`, { type: "stdio", command: process.execPath, args: [SERVER, "works"] }]),
      ),
    }),
  ],
]) as Record<string, string>;

export const manyAbilitiesAsked = (["pi", "claude"] as const).map((runtime): Measurement => ({
  title: `Agent（${runtime}）有 200 个 Skill 和 5 个 MCP 服务器，从回车到问模型`,
  bare: "一个也没有",
  aim: { atMostTimesBare: 1.2 },
  run: async () =>
    workWith(await startAgent({ runtime, homeFiles: manyAbilities }), async (able) =>
      workWith(await startAgent({ runtime }), async (bare) => {
        // What is started once for all turns is not measured.
        for (const agent of [able, bare]) await askAgent(agent.page, "先准备好，再开始工作");
        // If the servers had not started, this agent would have as little to do as the bare one
        // and the result would look good for the wrong reason.
        assertHasTools(able);
        const times = { ours: [] as number[], bare: [] as number[] };
        for (let run = 0; run < runs; run++) {
          times.ours.push(await timeUntilAsked(able));
          times.bare.push(await timeUntilAsked(bare));
        }
        return times;
      }),
    ),
}));

async function timeUntilAsked({ page, provider }: Agent): Promise<number> {
  const asked = Promise.withResolvers<number>();
  // The comma expression notes the moment of the question and still answers true, so the script is
  // played.
  provider.play({ steps: [{ say: "好" }], when: () => (asked.resolve(performance.now()), true) });
  // The text is filled in before the clock starts, which leaves just the key press and what
  // follows it.
  await composerOf(page).fill("继续做下一件事");
  const startedAt = performance.now();
  await page.keyboard.press("Enter");
  const time = (await asked.promise) - startedAt;
  // The next round needs an idle agent, so the turn is waited for, outside the measured time.
  await turnHasEnded(page);
  return time;
}

function assertHasTools({ provider }: Agent): void {
  const bodies = provider.requests.map(({ body }) => JSON.stringify(body));
  if (!bodies.some((body) => body.includes("mcp__server-5__echo"))) throw new Error("The agent has no servers.");
}
