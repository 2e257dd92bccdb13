/*
 * Scripts the model's replies through `provider.play`, runs a turn with a given `canUseTool`, and
 * compares what came of it: calls asked about, questions to the person, results the model reads,
 * files on disk. `askingPerson` plays the host and decides by words in the command. It notes a
 * question only after `beforeAsking` resolves, so the person's list shows when the library really
 * waited.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { CanUseTool } from "@riziro/agent-core/contract";
import { expect, test } from "vitest";
import { readQuestion } from "../../../../../tools/model-provider";
import { SESSION, startClaude } from "./test-claude";

const queued = { type: "user", message: { content: "换件事" }, uuid: "u", priority: "now" } as const;

/** "wait" in a command is slow to be judged, and "ask" is for the person. */
function askingPerson(ask: (command: string) => unknown): CanUseTool {
  return async (_name, input, { beforeAsking }) => {
    const command = String(input["command"]);
    // Longer than the 1,000 ms that the hook waits, so the hook answers "ask" and `canUseTool`
    // must take up the check already begun.
    if (command.includes("wait")) await wait(1_200);
    if (!command.includes("ask")) return { behavior: "allow", updatedInput: input };
    // Resolves once `canUseTool` has called `letAsk` for this check; a call that never gets there
    // leaves no question.
    await beforeAsking!();
    await ask(command);
    return { behavior: "allow", updatedInput: input };
  };
}

test("each call is decided once, however often the library asks about it", async () => {
  const { cwd, provider, turn } = await startClaude();
  const bash = (command: string, id?: string) => ({ call: "Bash", with: { command }, id });
  provider.play(
    // Two calls under one id, as some providers send them.
    { steps: [bash("echo ask one", "same"), bash("echo ask two", "same")] },
    {
      steps: [
        bash("echo wait"),
        { call: "Write", with: { file_path: join(cwd, ".claude/settings.json"), content: "" } },
      ],
    },
    { steps: [{ call: "Agent", with: { description: "看看", prompt: "看看" } }] },
    { steps: [bash("echo ask three")] },
    { steps: [{ say: "看过了" }] },
    { steps: [{ say: "好" }] },
  );
  const person: string[] = [];
  const { asked } = await turn({ canUseTool: askingPerson((command) => person.push(command)) });
  // "echo wait" outlasts the hook, yet stands here once; the two calls under one id stay apart
  // because their inputs differ.
  expect(asked.map(([name, { command }]) => command ?? name)).toEqual([
    "echo ask one",
    "echo ask two",
    "echo wait",
    "Write",
    "Agent",
    "echo ask three",
  ]);
  expect(person).toEqual(["echo ask one", "echo ask two", "echo ask three"]);
  expect(existsSync(join(cwd, ".claude/settings.json"))).toBe(true);
});

test("an agent reads why it may not, and nothing else", async () => {
  const { provider, turn } = await startClaude();
  provider.play({ steps: [{ call: "Bash", with: { command: "touch a" } }] }, { steps: [{ say: "好" }] });
  await turn({ canUseTool: async () => ({ behavior: "deny", message: "不可以" }) });
  // The hook answers a denial with "ask", so the message comes from `canUseTool` without words put
  // before it.
  expect(readQuestion(provider.requests.at(-1)!.body).results).toEqual(["不可以"]);
});

test("a call that is broken off before the library waits for the person is not shown to them", async () => {
  const { cwd, provider, adapter, turn } = await startClaude();
  provider.play({ steps: [{ call: "Bash", with: { command: "touch ask" } }] }, { steps: [{ say: "换好了" }] });
  const person: string[] = [];
  const decide = askingPerson((command) => person.push(command));
  const { said } = await turn({
    async canUseTool(...call) {
      // Not awaited: the interruption has to start while this check is still open in the hook.
      void adapter.joinTurn(SESSION, queued, { interrupt: true });
      await wait(0);
      return decide(...call);
    },
  });
  expect([said, person, existsSync(join(cwd, "ask"))]).toEqual([["换好了"], [], false]);
});
