/** What stands at the head of each request is the same in all of a session: only so does a provider find it in its cache. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test, vi } from "vitest";
import type { Question, Script, ScriptStep } from "../../../tools/model-provider";
import { runsAtWork, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

// With "spy" the module's real code keeps running; its calls are merely recorded.
vi.mock("../agents/runs", { spy: true });
provideHome();

const calls = (...steps: ScriptStep[]): Script => ({ steps });
const build = "until [ -e go ]; do sleep 0.05; done";
const item = { task: "看一眼", title: "看看", presetReference: { presetId: "standard", presetScope: "builtin-meta" } };

interface Body {
  tools?: unknown[];
  system: unknown;
  messages: { role: string; content: string | object[] }[];
}
/** Without the marks that say up to where a provider shall remember it. */
const plain = ({ role, content }: Body["messages"][number]) =>
  JSON.stringify([role, typeof content === "string" ? [{ type: "text", text: content }] : content], (name, value) =>
    name === "cache_control" ? undefined : (value as unknown),
  );

/**
 * The first match wins, so the order matters. Requests without tools are left to the provider, and
 * a child is recognised before anything else. Results come before the wishes, or the request that
 * brings a call's result would set off the same call again.
 */
function answer({ text, results, toolNames }: Question): Script | undefined {
  if (toolNames.length === 0) return undefined;
  if (text.includes("你是 Riziro 协作 Agent")) return calls({ say: "看过了" });
  if (results.length > 0) return calls({ say: "好" });
  if (text.includes("派人")) return calls({ call: "mcp__collaboration__delegate_agents", with: { items: [item] } });
  if (text.includes("去构建")) return calls({ call: "Bash", with: { command: build, run_in_background: true } });
  return calls({ say: "好" });
}

test.for<AgentRuntime>(["pi", "claude"])("whatever wakes an agent on %s", async (runtime, { expect }) => {
  const host = await startAgentHost(runtime, { answer });
  const { page, sessionId, provider } = host;
  /** Of each request since the last look. */
  let seen = 0;
  const heads: [moment: string, tools: unknown, system: unknown][] = [];
  const conversations: string[][] = [];
  // Files the requests since the last look under a moment. Children and requests without tools are
  // skipped, as they have heads of their own.
  function look(moment: string): void {
    const requests = provider.requests.slice(seen).map(({ body }) => body as Body);
    seen = provider.requests.length;
    for (const { tools, system, messages } of requests) {
      const isChilds = JSON.stringify(messages).includes("你是 Riziro 协作 Agent");
      if (isChilds || !tools?.length) continue;
      heads.push([moment, tools, system]);
      conversations.push(messages.map(plain));
    }
  }
  // The count runs from the start and not from the last step: 2 after the build, 4 after the
  // delegation.
  const idle = (count: number) => until(() => host.events("run_idle").length === count);
  try {
    await page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
    await host.turn("看看这个目录");
    look("the person");
    await host.send("去构建");
    // The count of rests is still 1, from the first turn: the session does not come to rest while
    // its build waits for "go".
    await until(() => host.events("run_idle").length === 1 && host.asked().length >= 3);
    writeFileSync(join(host.cwd, "go"), "");
    await idle(2);
    look("a background task");
    await host.turn("派人看一眼");
    await idle(4);
    look("a child");
    // Starts a run without the page, as a message from a group would.
    await runsAtWork().runAgentHeadless({ sessionId, userMessage: "群里的人问" }, { source: "feishu" });
    look("a bot");
    await page.call("agent:goal-start", sessionId, "写一份说明");
    // Stopped only at its second round, so the goal itself has woken the agent at least once.
    await until(async () => (await page.call("agent:goal-get", sessionId))?.iteration === 2);
    await page.call("agent:goal-stop", sessionId);
    await host.turn("接着说");
    look("a goal");
    await page.call("agent:update-session-permission-mode", sessionId, "plan");
    await host.turn("先想一想");
    // The mode is set back before the look, yet the requests made in plan mode are still among
    // those it files.
    await page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
    look("plan mode");
    await page.call("agent:create-handoff-session", { sessionId });
    look("a handoff");
    await host.restart();
    await host.turn("还在吗，再看看");
    look("a restart");
    // The very first head is the measure for all others; the default keeps this line from failing
    // when there are none.
    const [[, tools, system] = []] = heads;
    const differing = heads.flatMap(([moment, ...head]) =>
      JSON.stringify(head) === JSON.stringify([tools, system]) ? [] : [moment],
    );
    // All eight moments must have brought a request that counts; otherwise the comparison below
    // could pass with nothing to compare.
    expect(new Set(heads.map(([moment]) => moment)).size).toBe(8);
    expect(differing).toEqual([]);
    // Each conversation must begin with the whole of the one before. If one had 5 messages, the
    // first 5 of the next must equal them, so history may grow at its end but not change.
    for (const [index, before] of conversations.slice(0, -1).entries()) {
      expect(conversations[index + 1]!.slice(0, before.length)).toEqual(before);
    }
  } finally {
    await host.end();
  }
});
