/** Todos and reminders that a person and their agent keep together, on the whole host with both real runtimes. */
import type { AgentRuntime } from "@riziro/shared/sessions";
import { writeTime } from "@riziro/shared/written-times";
import { test } from "vitest";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

test.for<AgentRuntime>(["pi", "claude"])("on %s", async (runtime, { expect }) => {
  const host = await startAgentHost(runtime);
  const todos = () => host.page.call("planning:list-todos");
  // An event is a list of arguments and its argument is a list of reminders, so two levels are
  // flattened away.
  const due = () => host.page.received("planning:reminder-due").flat(2);
  try {
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    // An hour ahead, so that no reminder comes due before the test moves it. The written form is
    // kept because the request is split by it below: four pieces mean that it occurs three times.
    const dueAt = writeTime(Date.now() + 3_600_000);
    host.provider.play(
      { steps: [{ call: "mcp__planning__create_todo", with: { title: "交周报", dueAt } }] },
      { steps: [{ say: "记下了" }] },
    );
    await host.turn("提醒我交周报");
    // What it wrote, when it is due, and when the person is reminded.
    expect(host.asked().at(-1)!.split(dueAt)).toHaveLength(4);
    const [todo] = await todos();
    expect(todo).toMatchObject({ title: "交周报", workspaceId: host.workspace.id });
    expect(todo!.sessionLinks).toMatchObject([{ sessionId: host.sessionId }]);
    expect(host.page.received("planning:changed").at(-1)).toEqual([
      { resources: ["todos", "reminders"], item: { todo } },
    ]);

    await host.page.call("planning:create-todo", { title: "买牛奶" });
    const group = await host.page.call("planning:create-group", { scope: "todo", name: "财务" });
    const tag = await host.page.call("planning:create-tag", { name: "报销" });
    const foreign = await host.page.call("planning:create-todo", { title: "别处的事", workspaceId: "another" });
    // The update carries the right `updatedAt`, so its refusal can only be about the workspace and
    // not about a stale copy.
    host.provider.play(
      { steps: [{ call: "mcp__planning__list_todos", with: {} }] },
      {
        steps: [
          {
            call: "mcp__planning__update_todo",
            with: { id: foreign.id, expectedUpdatedAt: foreign.updatedAt, title: "x" },
          },
        ],
      },
      { steps: [{ say: "好" }] },
    );
    await host.turn("看看待办");
    expect(host.asked().at(-1)).toContain("Todo 不属于当前工作区");
    expect(host.asked().at(-1)).toContain("买牛奶");
    expect(host.asked().at(-1)).not.toContain("别处的事");
    for (const { id } of [group, tag]) expect(host.asked().at(-1)).toContain(id);

    // Moving the due time moves the reminder along, which now fires after about a second.
    await host.page.call("planning:update-todo", { id: todo!.id, dueAt: Date.now() + 1_000 });
    await until(() => due().length > 0);
    expect(due()).toMatchObject([{ targetTitle: "交周报" }]);
    // The list of received events starts empty after this, so the last check shows that a reminder
    // already announced stays active without being announced again.
    await host.restart();
    expect(await host.page.call("planning:list-active-reminders")).toMatchObject([{ targetTitle: "交周报" }]);
    await host.page.call("planning:update-todo", { id: todo!.id, status: "completed" });
    expect(await host.page.call("planning:list-active-reminders")).toEqual([]);
    expect(due()).toEqual([]);
  } finally {
    await host.end();
  }
});
