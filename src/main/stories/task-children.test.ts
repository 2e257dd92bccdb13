/** What another program has ordered goes on in turns that nobody has ordered: they have no more rights than its task. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test, vi } from "vitest";
import { freePort } from "../../../tools/testing/loopback-server";
import type { Question, Script } from "../../../tools/model-provider";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

const presetReference = { presetId: "standard", presetScope: "builtin-meta" };

/**
 * Plays both the agent and its helper. It keeps no state: the text tells whose turn it is, and
 * `results` whether a tool has already answered in it. The check for the woken turn has to come
 * before the general one for results, or the agent would repeat that the work was handed out.
 */
function answer({ text, results, toolNames }: Question): Script | undefined {
  if (toolNames.length === 0) return undefined;
  // The wait keeps the helper busy while the agent ends its first turn, so that a task ending with
  // that turn would be noticed.
  if (text.includes("你是 Riziro 协作 Agent")) return { steps: [{ waitMs: 500 }, { say: "做完了" }] };
  if (text.includes("所有协作子会话均已结束")) {
    if (results.length > 0) return { steps: [{ say: "查完了，命令没有运行" }] };
    // The file is the trace of the command: if it exists, the command ran without anybody's
    // consent.
    return { steps: [{ call: "Bash", with: { command: "node -e \"fs.writeFileSync('woken.txt', '')\"" } }] };
  }
  if (results.length > 0) return { steps: [{ say: "派出去了" }] };
  const input = { task: "查一查", title: "查一查", presetReference };
  return { steps: [{ call: "mcp__collaboration__delegate_agent", with: input }] };
}

test("a task lasts until its helpers have ended, and the agent that hears of them still asks before it runs a command", async ({
  expect,
}) => {
  vi.stubEnv("RIZIRO_AGENT_FABRIC_PORT", String(await freePort()));
  const host = await startAgentHost("pi", { project: true, answer });
  try {
    await host.page.call("settings:update", { agentChannelId: host.channelId, agentRuntime: "pi" });
    const { address } = await host.page.call("task-service:set-enabled", true);
    const { token } = await host.page.call("task-service:pair-client", "脚本");
    // The task gets the right to write, and still the woken turn has to ask for its command.
    await host.page.call("task-service:let-client-write", "脚本", true);
    const policy = { writeIntent: { paths: ["a.txt"] } };
    const named = { workspaceId: host.workspace.id, targetAgentId: "riziro", orchestratorAgentId: "脚本" };
    const payload = { taskId: "t", objective: "分头查", policy, ...named };
    const response = await fetch(`http://${address}/v1/tasks`, {
      method: "POST",
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify({ protocolVersion: "1.0", requestId: "t", payload }),
    });
    expect(response.status).toBe(201);
    const asked = async () => (await host.page.call("agent:get-pending-requests")).permissions[0];
    const hasRun = () => existsSync(join(host.cwd, "woken.txt"));
    // Waits for either outcome, so that a command run without asking fails the next line at once
    // and not after a long timeout.
    await until(async () => hasRun() || (await asked()) !== undefined);
    expect(hasRun()).toBe(false);

    // Whoever has ordered it hears the last word, and not that the work was handed out.
    const read = async (path: string) => {
      const answer = await fetch(`http://${address}/v1/tasks/t${path}`, {
        headers: { authorization: `Bearer ${token}` },
      });
      return ((await answer.json()) as { payload: { task: { status: string }; result: { summary: string } } }).payload;
    };
    // The first turn is over by now, but the woken one waits for an answer.
    expect((await read("")).task.status).not.toBe("completed");
    // The refusal goes back to the agent as a tool result, which leads `answer` to its closing
    // words.
    await host.page.call("agent:permission:respond", { ...(await asked())!, behavior: "deny", alwaysAllow: false });
    await until(async () => (await read("")).task.status === "completed");
    expect((await read("/result")).result.summary).toBe("查完了，命令没有运行");
  } finally {
    await host.end();
  }
});
