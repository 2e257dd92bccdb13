/** What host and page hold on to while one turn goes on and on. */
import { existsSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { askAgent, bash, reply, startAgent, turnHasEnded } from "../e2e/frame/agent";
import { send } from "../e2e/frame/chat";
import { until } from "../e2e/frame/until";
import type { Question, Script } from "../tools/model-provider";
import { once, type Measurement } from "./measurement";
import { memoryOf, withMemoryProbe } from "./memory";
import { workWith } from "./work-with";

/**
 * Both figures come from the same turn: the state after 100 rounds is what the state after 1000 is
 * compared with.
 */
const [EARLY, LATE] = [100, 1000];
/** As long as a source file mostly is. */
const noteText = (round: number) =>
  `第 ${round} 份笔记：${"const total = items.reduce(add, 0); ".repeat(2)}\n`.repeat(80);

export const memoryAfterManyRounds = (["pi", "claude"] as const).flatMap((runtime) => {
  // Host and page are measured at the same two moments, so both measurements read one recording
  // for each runtime.
  const recorded = once(() => recordMemory(runtime));
  const measurement = (of: "host" | "page", name: string): Measurement => ({
    title: `Agent（${runtime}）一轮对话里 ${LATE} 次工具调用之后，${name}的内存`,
    bare: ` ${EARLY} 次之后`,
    unit: "MB",
    aim: { atMostTimesBare: 1.5 },
    async run() {
      const { early, late } = await recorded();
      return { ours: [late[of]], bare: [early[of]] };
    },
  });
  return [measurement("host", "主进程"), measurement("page", "页面")];
});

/** Both times the turn is still running: it waits in a command until it has been measured. */
async function recordMemory(runtime: AgentRuntime) {
  const files = Object.fromEntries(Array.from({ length: LATE }, (_, round) => [`${round}.txt`, noteText(round)]));
  const pauses = [EARLY, LATE];
  let round: number | undefined;

  // Decides each step of the turn from the number of reads asked for so far. Before the counted
  // turn, and for a summary, it has no script of its own and returns undefined.
  function answer({ wantsSummary, results }: Question): Script | undefined {
    // This happens at each question, so that requests do not pile up over a thousand rounds.
    agent.provider.forgetRequests();
    if (round === undefined || wantsSummary) return undefined;
    // Pauses once the latest result shows that the previous file was read: at round 100 it must
    // contain note 99. A question without results passes too. The shift makes 1000 the next pause,
    // so the question after the command goes on to read 100.txt.
    if (round === pauses[0] && results.at(-1)?.includes(`第 ${round - 1} 份笔记`) !== false) {
      pauses.shift();
      return reply(bash(`touch waits-${round}; until [ -e go-${round} ]; do sleep 0.1; done`));
    }
    // Reached at a pause whose note was not in the result. The turn then ends without a waiting
    // command, and measureAt runs into its time limit.
    if (round === pauses[0]) return reply({ say: "没有读到。" });
    // This has to come after the test for a pause. The second pause empties the list, so the
    // question after it gets this far and ends the turn.
    if (round === LATE) return reply({ say: "读完了。" });
    // The round goes up as the path is made: the first read is of 0.txt and leaves round at 1.
    return reply({ say: "再读一份。" }, { call: "Read", with: { file_path: path.join(agent.cwd, `${round++}.txt`) } });
  }

  // The file shows that the command is running, and its text that the page has caught up. Until
  // the answering file is written the command sleeps, so nothing streams during the measurement.
  async function measureAt(pause: number) {
    await until(`${pause} rounds are done`, () => existsSync(path.join(agent.cwd, `waits-${pause}`)), 900_000);
    await agent.page.getByText(`waits-${pause}`).first().waitFor({ timeout: 300_000 });
    const memory = await memoryOf(agent);
    writeFileSync(path.join(agent.cwd, `go-${pause}`), "");
    return memory;
  }

  // The answer function uses this constant, so no question may arrive before the agent has
  // started.
  const agent = await startAgent({
    runtime,
    files,
    answer,
    environment: withMemoryProbe,
    permissionMode: "bypassPermissions",
  });
  return workWith(agent, async ({ page }) => {
    await askAgent(page, "你好");
    // Set after the greeting, so that the greeting is neither counted nor given a file to read.
    round = 0;
    await send(page, "请把笔记都读一遍");
    // The properties are evaluated in the order they are written, so the late measurement begins
    // when the early one has let the turn go on.
    const recording = { early: await measureAt(EARLY), late: await measureAt(LATE) };
    await turnHasEnded(page);
    return recording;
  });
}
