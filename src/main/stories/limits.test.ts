/** What an agent may use up, on the whole host with both real runtimes. */
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test } from "vitest";
import type { Question, Script, ScriptStep } from "../../../tools/model-provider";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

const calls = (...steps: ScriptStep[]): Script => ({ steps, usage: { input: 1_000, output: 1_000 } });
const item = {
  task: "一直看下去",
  title: "看看",
  presetReference: { presetId: "standard", presetScope: "builtin-meta" },
};
const delegate = { call: "mcp__collaboration__delegate_agents", with: { items: [item] } };

/** The child never comes to an end by itself. */
function answer({ text, results, toolNames }: Question): Script | undefined {
  if (toolNames.length === 0) return undefined;
  if (text.includes("你是 Riziro 协作 Agent")) return calls({ call: "Bash", with: { command: "echo 看过了" } });
  return results.length === 0 ? calls(delegate) : calls({ say: "派出去了" });
}

test.for<AgentRuntime>(["pi", "claude"])(
  "children draw on their parent's purse, on %s",
  async (runtime, { expect }) => {
    // By the list it costs $0.03 a time.
    const host = await startAgentHost(runtime, { answer, model: "claude-opus-4-5" });
    try {
      await host.page.call("settings:update", { agentMaxBudgetUsd: 0.2 });
      await host.turn("派人去看");

      const child = async () =>
        (await host.page.call("agent:list-sessions")).find(
          ({ parentSessionId }) => parentSessionId === host.sessionId,
        )!;
      await until(async () => (await child()).delegationStatus === "failed");
      await until(async () => (await host.log()).some((message) => JSON.stringify(message).includes("已达到运行上限")));
      expect(host.asked()).toHaveLength(7);
      const { messages } = await host.page.call("agent:get-sdk-messages", (await child()).id, { tail: 9 });
      expect(messages.find(({ type }) => type === "result")).toMatchObject({
        subtype: "error_max_budget_usd",
        total_cost_usd: expect.closeTo(0.15),
      });

      // Who speaks lets them go on.
      await host.turn("继续");
      await until(() => host.asked().length > 8);
    } finally {
      await host.end();
    }
  },
);

test.for<AgentRuntime>(["pi", "claude"])(
  "what the service had kept costs what sellers ask for that, on %s",
  async (runtime, { expect }) => {
    // Some sellers name no price for it, and none gives it away: $0.6 and $0.08 for a million, and $2.2 for what comes.
    const host = await startAgentHost(runtime, { model: "glm-4.7" });
    try {
      host.provider.play({ steps: [{ say: "好" }], usage: { input: 1_000_000, cached: 980_000, output: 5_000 } });
      await host.turn("接着做");
      const end = (await host.log()).find(({ type }) => type === "result");
      expect(end).toMatchObject({ total_cost_usd: expect.closeTo(0.012 + 0.0784 + 0.011, 3) });
    } finally {
      await host.end();
    }
  },
);
