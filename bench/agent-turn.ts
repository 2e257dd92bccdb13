/*
 * Measures tool calls within a turn in two ways: ten calls through the application against the
 * same ten made by the agent library directly, and the 200th call of a long turn against its 10th.
 * Both play scripted model answers in which each round reads one note, so the model's own time is
 * fixed. withAgent lays out the notes and has a first turn before the work starts, and assertRead
 * then makes sure that the notes were really read.
 */
import path from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { askAgent, startAgent, turnHasEnded, type Agent } from "../e2e/frame/agent";
import { composerOf, send } from "../e2e/frame/chat";
import { until } from "../e2e/frame/until";
import { readQuestion, type Script } from "../tools/model-provider";
import type { Measurement } from "./measurement";
import { timeUntilShown } from "./shown-text";
import { workWith } from "./work-with";

const runs = 5;
const runtimes = ["pi", "claude"] as const;
const noteName = (round: number) => `note-${round}.txt`;
const noteText = (round: number) => `第 ${round} 份笔记的内容`;

/** One file for each round, then the last word. pi, called directly, has its own spelling. */
function readingTurn(cwd: string, rounds: number, { waitMs = 0, lastWord = "终", isBarePi = false }): Script[] {
  const reads = Array.from({ length: rounds }, (_, round) => {
    const file = path.join(cwd, noteName(round));
    return isBarePi ? { call: "read", with: { path: file } } : { call: "Read", with: { file_path: file } };
  });
  // Each answer waits first, the last word included. Ten rounds at 100 ms make eleven answers and
  // 1.1 seconds of waiting, the same on both sides.
  return [...reads, { say: lastWord }].map((step) => ({ steps: [{ waitMs }, step] }));
}

export const tenToolCalls = runtimes.map((runtime): Measurement => ({
  title: `Agent（${runtime}）十次工具调用，从回车到看见最后一个字`,
  bare: "直接调用这个库",
  aim: { atMostTimesBare: 1.15 },
  run: () =>
    withAgent(runtime, 10, async (agent) => {
      const { page, provider, cwd, riziro } = agent;
      // Loaded here, before any clock starts, so that loading the libraries is not counted as part
      // of the bare turn.
      const { askLibrary } = await import("./bare-agents");
      const times = { ours: [] as number[], bare: [] as number[] };
      for (let run = 0; run < runs; run++) {
        provider.play(...readingTurn(cwd, 10, { waitMs: 100, isBarePi: runtime === "pi" }));
        const startedAt = performance.now();
        await askLibrary[runtime]({ url: provider.url, cwd, home: riziro.home, prompt: "请读" });
        times.bare.push(performance.now() - startedAt);
        assertRead(agent, 10);

        // The last word differs from run to run, since the words of earlier turns are still in the
        // conversation and would be found at once.
        const lastWord = `终${run}`;
        provider.play(...readingTurn(cwd, 10, { waitMs: 100, lastWord }));
        await composerOf(page).fill("请读");
        // The clock covers the key press and what follows, as the prompt has been filled in
        // already.
        times.ours.push(...(await timeUntilShown(page, [lastWord], () => page.keyboard.press("Enter"))));
        await turnHasEnded(page);
      }
      return times;
    }),
}));

export const lateRound = runtimes.map((runtime): Measurement => ({
  title: `Agent（${runtime}）一轮对话里的第 200 次工具调用`,
  bare: "第 10 次",
  aim: { atMostTimesBare: 1.1 },
  run: () =>
    withAgent(runtime, 205, async (agent) => {
      const askedAt: number[] = [];
      // push returns the new length, so this notes the time of the question and is true each time.
      const when = () => askedAt.push(performance.now()) > 0;
      agent.provider.play(...readingTurn(agent.cwd, 205, { waitMs: 100 }).map((script) => ({ ...script, when })));
      await send(agent.page, "请读");
      // There are 205 reads and a last word, which makes 206 questions.
      await until("every round has been asked for", () => askedAt.length > 205, 600_000);
      await turnHasEnded(agent.page);
      assertRead(agent, 205);
      // Gives nine gaps between questions, with the wanted call in the middle. For 10 these run
      // from askedAt[6] - askedAt[5] to askedAt[14] - askedAt[13], and the fifth, askedAt[10] -
      // askedAt[9], is the tenth call. For 200 the last index is 204, which is why the turn goes
      // on to 205 rounds.
      const around = (round: number) =>
        askedAt.slice(round - 4, round + 5).map((time, index) => time - askedAt[round - 5 + index]!);
      return { ours: around(200), bare: around(10) };
    }),
}));

/** A turn whose calls fail is quick too. */
function assertRead({ provider }: Agent, rounds: number): void {
  // The latest question that carries results must end with the last note. Notes count from 0, so
  // after ten rounds that is note 9.
  const bodies = provider.requests.map(({ body }) => readQuestion(body));
  if (
    !bodies
      .findLast(({ hasToolResults }) => hasToolResults)
      ?.results.at(-1)
      ?.includes(noteText(rounds - 1))
  ) {
    throw new Error("The agent has not read its files.");
  }
}

/** After a first turn: what is loaded once for all sessions is not measured. */
async function withAgent<Result>(
  runtime: AgentRuntime,
  notes: number,
  work: (agent: Agent) => Promise<Result>,
): Promise<Result> {
  // The names come from noteName, as in readingTurn, so at least as many notes as rounds must be
  // asked for.
  const files = Object.fromEntries(Array.from({ length: notes }, (_, round) => [noteName(round), noteText(round)]));
  return workWith(await startAgent({ runtime, files }), async (agent) => {
    await askAgent(agent.page, "你好");
    return work(agent);
  });
}
