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
    if (command.includes("wait")) await wait(1_200);
    if (!command.includes("ask")) return { behavior: "allow", updatedInput: input };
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
  expect(readQuestion(provider.requests.at(-1)!.body).results).toEqual(["不可以"]);
});

test("an agent reads a folder's rules beside the call that was held for them, and so does its helper", async () => {
  const { provider, turn, lastQuestion } = await startClaude();
  const bash = (command: string) => ({ call: "Bash", with: { command } });
  const held = { steps: [bash("touch a"), bash("touch b")] };
  provider.play(
    held,
    { steps: [{ call: "Agent", with: { description: "看看", prompt: "看看" } }] },
    held,
    { steps: [{ say: "看过了" }] },
    { steps: [{ say: "好" }] },
  );
  const replies: (number | undefined)[] = [];
  const told = new Set<string | undefined>();
  const read: string[] = [];
  await turn({
    async canUseTool(name, input, { reply }) {
      replies.push(reply);
      return name === "Bash" ? { behavior: "deny", message: "先读规则" } : { behavior: "allow", updatedInput: input };
    },
    takeInstructions(subagentId) {
      if (told.has(subagentId)) return undefined;
      told.add(subagentId);
      return `规则：${subagentId ? "助手" : "主"}`;
    },
  });
  for (const { body } of provider.requests)
    read.push(
      JSON.stringify(body)
        .match(/规则：(?:助手|主)/g)
        ?.join() ?? "",
    );
  expect(read).toEqual(["", "规则：主", "", "规则：助手", "规则：主"]);
  expect(replies).toEqual([1, 1, 2, 3, 3]);
  expect(lastQuestion().results.slice(0, 2)).toEqual(["先读规则", "先读规则"]);
});

test("a call that is broken off before the library waits for the person is not shown to them", async () => {
  const { cwd, provider, adapter, turn } = await startClaude();
  provider.play({ steps: [{ call: "Bash", with: { command: "touch ask" } }] }, { steps: [{ say: "换好了" }] });
  const person: string[] = [];
  const decide = askingPerson((command) => person.push(command));
  const { said } = await turn({
    async canUseTool(...call) {
      void adapter.sendQueuedMessage(SESSION, queued, { interrupt: true });
      await wait(0);
      return decide(...call);
    },
  });
  expect([said, person, existsSync(join(cwd, "ask"))]).toEqual([["换好了"], [], false]);
});
