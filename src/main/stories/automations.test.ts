/** Agents at work without anybody, on the whole host with both real runtimes. */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test } from "vitest";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

test.for<AgentRuntime>(["pi", "claude"])("on %s", { timeout: 120_000 }, async (runtime, { expect }) => {
  const host = await startAgentHost(runtime, "runtime");
  const { layout, provider } = host;
  const list = () => host.page.call("automation:list");
  try {
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    const task = {
      name: "清点",
      prompt: "数一数文件，写进 count.txt",
      scheduleType: "once",
      scheduledAt: Date.now() + 3_600_000,
    };
    provider.play(
      { steps: [{ call: "mcp__automation__create_automation", with: task }] },
      { steps: [{ say: "到点就做" }] },
    );
    await host.turn("过一会儿数一数文件");
    provider.play(
      { steps: [{ call: "Write", with: { file_path: "count.txt", content: "42" } }] },
      { steps: [{ say: "数完了" }] },
    );
    await host.page.call("automation:update", { id: (await list())[0]!.id, scheduledAt: Date.now() + 200 });
    const [done] = await until(async () => {
      const automations = await list();
      return automations[0]?.runHistory.length ? automations : undefined;
    }).then((found) => found!);
    expect(done).toMatchObject({ name: "清点", active: false, runCount: 1, runHistory: [{ status: "success" }] });
    const { sessionId } = done!.runHistory[0]!;
    expect(sessionId).not.toBe(host.sessionId);
    expect(await host.page.call("agent:get-session-meta", sessionId)).toMatchObject({ sourceAutomationId: done!.id });
    const cwd = join(layout.agentWorkspacesDir, host.workspace.slug, "sessions", sessionId);
    expect(readFileSync(join(cwd, "count.txt"), "utf8")).toBe("42");
    expect(host.asked().at(-1)).toContain("这次执行本身就是那个定时任务");

    // A host that is killed in the middle of a run neither repeats it nor forgets it.
    const index = JSON.parse(readFileSync(layout.automationsPath, "utf8"));
    const scheduledAt = Date.now() + 3_600_000;
    const triggerId = "cut-off";
    index.automations[0] = {
      ...index.automations[0],
      active: true,
      scheduleType: "interval",
      intervalMinutes: 60,
      nextRunAt: scheduledAt - 7_200_000,
    };
    index.triggers = [
      {
        triggerId,
        occurrenceId: triggerId,
        automationId: done!.id,
        scheduledAt,
        status: "running",
        targetSessionId: sessionId,
        createdAt: 1,
        updatedAt: 1,
      },
    ];
    const before = host.asked().length;
    await host.restart();
    // The file is read when it is first needed, so a restart with this one in place is a second restart.
    writeFileSync(layout.automationsPath, JSON.stringify(index));
    await host.restart({ isKilled: true });
    const [cutOff] = await list();
    expect(cutOff!.runHistory[0]).toMatchObject({ status: "error", sessionId, triggerId });
    expect(cutOff!.nextRunAt).toBeGreaterThan(Date.now());
    expect(host.asked()).toHaveLength(before);
  } finally {
    await host.end();
  }
});
