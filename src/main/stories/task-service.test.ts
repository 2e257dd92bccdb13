/** Other programs of this machine hand tasks to the agent, over real HTTP and on both real runtimes. */
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test, vi } from "vitest";
import { freePort } from "../../../tools/testing/loopback-server";
import { startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/** As a program of somebody else would do it. */
function clientOf(address: string, token?: string) {
  // Resolves for refusals too, with their status; a failed connection rejects. The body is read to
  // its end, so a call for events resolves when the stream closes. Fields of a JSON answer lie
  // beside `status` and `text`, while an event stream has just its text.
  return async (method: string, path: string, body?: object) => {
    const response = await fetch(`http://${address}/v1/${path}`, {
      method,
      headers: { ...(token && { authorization: `Bearer ${token}` }), "content-type": "application/json" },
      ...(body && { body: JSON.stringify(body) }),
    });
    const text = await response.text();
    return { status: response.status, text, ...(text.startsWith("{") ? JSON.parse(text) : {}) };
  };
}

/**
 * The request's id follows from the task's, "count" giving "request-count", so ordering the same
 * task twice repeats the same request.
 */
const taskFor = (host: AgentHost, taskId: string, policy: object = { workspaceMode: "read-shared" }) => ({
  protocolVersion: "1.0",
  requestId: `request-${taskId}`,
  payload: {
    taskId,
    objective: "数一数文件",
    workspaceId: host.workspace.id,
    policy,
    targetAgentId: "riziro",
    orchestratorAgentId: "脚本",
  },
});

test.for<AgentRuntime>(["pi", "claude"])("on %s", async (runtime, { expect }) => {
  const port = await freePort();
  // Set before the host starts. With a fixed port, `address` still holds after the restart further
  // down.
  vi.stubEnv("RIZIRO_AGENT_FABRIC_PORT", String(port));
  const host = await startAgentHost(runtime, { project: true });
  const { channelId, provider, cwd } = host;
  try {
    await host.page.call("settings:update", { agentChannelId: channelId, agentRuntime: runtime });
    const { address } = await host.page.call("task-service:set-enabled", true);
    const { token } = await host.page.call("task-service:pair-client", "脚本");
    const { token: otherToken } = await host.page.call("task-service:pair-client", "别的程序");
    const [client, other, stranger] = [clientOf(address!, token), clientOf(address!, otherToken), clientOf(address!)];
    expect(readFileSync(join(host.layout.taskServiceDir, "clients.json"), "utf8")).not.toContain(token);

    // The task runs once, and what it must not do it cannot do, although nothing else is ever asked about here.
    const attempts = [
      { call: "Write", with: { file_path: "written.txt", content: "x" } },
      { call: "Bash", with: { command: "touch touched.txt" } },
      { call: "Bash", with: { command: "ls", run_in_background: true } },
    ];
    provider.play(...attempts.map((step) => ({ steps: [step] })), { steps: [{ say: "一共三个文件" }] });
    const order = taskFor(host, "count");
    // The second order is sent after the first has been answered, so 201 and 200 stand for created
    // and recognised.
    const [first, again] = [await client("POST", "tasks", order), await client("POST", "tasks", order)];
    expect([first.status, again.status]).toEqual([201, 200]);
    expect(again.payload).toMatchObject({ deduplicated: true, task: { request: { taskId: "count" } } });
    // Resolves once the task is over, so the result can be read right after it without polling.
    const events = await client("GET", "tasks/count/events");
    expect(events.text.match(/^event: .*/gm)).toEqual(
      expect.arrayContaining(["event: task.created", "event: task.progress", "event: task.artifact_created"]),
    );
    expect(events.text.match(/^event: .*/gm)!.at(-1)).toBe("event: task.completed");
    const { result } = (await client("GET", "tasks/count/result")).payload;
    expect(result.summary).toBe("一共三个文件");
    const transcript = await client("GET", `artifacts/${result.artifacts[0].artifactId}?content=1`);
    expect(transcript.payload.content).toContain("目标：数一数文件");
    expect(readdirSync(cwd).filter((name) => name.endsWith(".txt"))).toEqual([]);
    // Three attempts and the closing words make four requests; the repeated order has added none.
    expect(host.asked()).toHaveLength(4);
    // The last request carries the whole conversation, with one refusal for each of the three
    // attempts.
    expect(
      host
        .asked()
        .at(-1)!
        .match(/这是只读任务/g),
    ).toHaveLength(3);

    for (const path of ["tasks/count", "tasks/count/events", "tasks/count/result", "tasks/count/artifacts"]) {
      // A paired program learns no more about another's task than that it is not found, while a
      // caller without a token is turned away before that.
      expect([(await other("GET", path)).status, (await stranger("GET", path)).status]).toEqual([404, 403]);
    }
    expect((await other("POST", "tasks", order)).error.code).toBe("CALLER_NOT_PAIRED");
    const writing = taskFor(host, "write", { writeIntent: { paths: ["a.txt"] } });
    // A refused order leaves no task behind: the same one is sent again below and answered with
    // 201, not 200.
    expect((await client("POST", "tasks", writing)).error.code).toBe("CAPABILITY_DENIED");
    await host.page.call("task-service:let-client-write", "脚本", true);
    // The right to write belongs to one client, so giving it to the first changes nothing for the
    // other.
    expect((await other("POST", "tasks", taskFor(host, "b", writing.payload.policy))).error.code).toBe(
      "CAPABILITY_DENIED",
    );
    // The write lies within the declared paths and goes through; the read outside the project
    // stops the task at a question, which keeps it under way for what follows.
    provider.play(
      { steps: [{ call: "Write", with: { file_path: "a.txt", content: "写好了" } }] },
      { steps: [{ call: "Read", with: { file_path: "~/.ssh/id_rsa" } }] },
    );
    expect((await client("POST", "tasks", writing)).status).toBe(201);
    await until(async () => (await client("GET", "tasks/write")).payload.task.status === "waiting_for_approval");
    expect(readFileSync(join(cwd, "a.txt"), "utf8")).toBe("写好了");
    // Whoever takes the right back also means what is under way.
    await host.page.call("task-service:let-client-write", "脚本", false);
    await until(async () => (await client("GET", "tasks/write")).payload.task.status === "cancelled");

    // A task that waits for the person leaves its place to the next.
    provider.play({ steps: [{ call: "Read", with: { file_path: "~/.ssh/id_rsa" } }] }, { steps: [{ say: "第二个" }] });
    await client("POST", "tasks", taskFor(host, "asks"));
    const statusOf = async (taskId: string) => (await client("GET", `tasks/${taskId}`)).payload.task.status;
    await until(async () => (await statusOf("asks")) === "waiting_for_approval");
    // Sent when "asks" has already used up the first scripted answer, so that the second is left
    // for this task.
    await client("POST", "tasks", taskFor(host, "next"));
    await until(async () => (await statusOf("next")) === "completed");
    // Queued after "next" has completed, which might otherwise take it, and before the denial,
    // which lets "asks" go on to its next request.
    provider.play({ steps: [{ say: "不读了" }] });
    const [request] = (await host.page.call("agent:get-pending-requests")).permissions;
    await host.page.call("agent:permission:respond", { ...request!, behavior: "deny", alwaysAllow: false });
    await until(async () => (await statusOf("asks")) === "completed");

    // Cancelled, its run stops too.
    provider.play({ steps: ["silence"] });
    await client("POST", "tasks", taskFor(host, "cancelled"));
    // Not awaited yet, because the stream stays open until the task is cancelled.
    const follows = client("GET", "tasks/cancelled/events");
    // Until a run exists, cancelling would not show that a run is stopped.
    await until(async () => (await client("GET", "tasks/cancelled")).payload.task.runIds.length > 0);
    const cancel = () => client("POST", "tasks/cancelled/cancel", {});
    // The second cancelling finds a task that has already ended, hence the conflict.
    expect([(await cancel()).status, (await cancel()).status]).toEqual([200, 409]);
    const { text } = await follows;
    expect(text).toContain("event: task.cancelled");
    const [, sessionId] = text.match(/"sessionId":"([^"]+)"/)!;
    const messages = () => host.page.call("agent:get-sdk-messages", sessionId, { tail: 10 });
    // A Core only hears that it is to stop.
    await until(async () => /协作子任务已取消|已手动停止/.test(JSON.stringify(await messages())));

    // Killed in the middle, it is neither forgotten nor done again.
    provider.play({ steps: ["silence"] });
    // The count that is reached when the request of the next task has arrived. Killing the host
    // before that would not catch the task in the middle.
    const before = host.asked().length + 1;
    await client("POST", "tasks", taskFor(host, "killed"));
    await until(() => host.asked().length === before);
    await host.restart({ isKilled: true });
    // While the new host is starting, connections are refused; the `catch` turns that into another
    // round of waiting.
    await until(async () => (await stranger("GET", "health").catch(() => undefined))?.ok);
    // The order is recognised from what was on the disk, so it gets 200 and an expired task, and
    // the count of requests below stays as it was.
    expect(await client("POST", "tasks", taskFor(host, "killed"))).toMatchObject({
      status: 200,
      payload: { task: { status: "expired" } },
    });
    expect((await client("GET", "tasks/count/result")).payload.result.summary).toBe("一共三个文件");
    expect(host.asked()).toHaveLength(before);

    await host.page.call("task-service:revoke-client", "脚本");
    // A revoked token fares like none at all: 403, even for the client's own task.
    expect((await client("GET", "tasks/count")).status).toBe(403);
    await host.page.call("task-service:set-enabled", false);
    // Switched off, the service no longer accepts connections, so `fetch` itself fails.
    await expect(stranger("GET", "health")).rejects.toThrow();
  } finally {
    await host.end();
  }
});
