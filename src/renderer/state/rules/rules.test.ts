import type { Channel, PlanningTodo } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { expect, test } from "vitest";
import { diffWorkspaceCapabilities } from "./capability-changes";
import { buildTodoAgentPrompt } from "./todo-prompt";
import { upsertAgentSessionMeta } from "../agents/upsert-session";
import { usableChatModels } from "./usable-models";

test("changes of a workspace are told server by server, then Skill by Skill, what is gone last", () => {
  const before = {
    mcpServers: [
      { name: "mail", enabled: true },
      { name: "old", enabled: true },
    ],
    skills: [{ slug: "s", name: "before", enabled: true }],
  };
  const after = {
    mcpServers: [
      { name: "new", enabled: false },
      { name: "mail", enabled: false },
    ],
    skills: [{ slug: "s", name: "after", enabled: true }],
  };
  // "new" has no earlier entry, "mail" went from on to off, and "old" is gone. The skill keeps its
  // slug, so its new name is not told.
  const told = diffWorkspaceCapabilities(before, after).map(({ type, name }) => `${type} ${name}`);
  expect(told).toEqual(["mcp_added new", "mcp_disabled mail", "mcp_removed old"]);
  expect(diffWorkspaceCapabilities(before, undefined)).toContainEqual({ type: "skill_removed", name: "before" });
});

test("a session takes its place in the list, but never that of a newer one", () => {
  const session = (id: string, updatedAt: number, more: Partial<AgentSessionRecord> = {}): AgentSessionRecord => ({
    id,
    title: id,
    createdAt: 0,
    updatedAt,
    ...more,
  });
  const list = [session("a", 3, { revision: 5, agentEffort: "high", modelId: "m" }), session("b", 2)];
  // Revision 3 is behind the held 5, so the later updatedAt of 9 does not help it.
  expect(upsertAgentSessionMeta(list, session("a", 9, { revision: 3 }))).toEqual(list);
  // With an equal revision it is taken, and time 1 puts it behind "b" with 2. The null clears
  // modelId, while the effort it leaves out is kept.
  const [first, second] = upsertAgentSessionMeta(list, session("a", 1, { revision: 5, modelId: null }));
  expect(first!.id).toBe("b");
  expect(second).toEqual(session("a", 1, { revision: 5, agentEffort: "high", agentRuntimeLocked: true }));
});

test("an agent is sent to a todo with what is known of it", () => {
  expect(buildTodoAgentPrompt("t1", "claude").split("\n")).toHaveLength(5);
  const todo = { title: "报告", priority: "medium", tags: [{ name: "急" }, { name: "周报" }] } as PlanningTodo;
  const lines = buildTodoAgentPrompt("t1", "pi", todo).split("\n");
  expect(lines[2]).toContain('`mcp__planning__get_todo({ id: "t1" })`');
  // The snapshot starts after its heading at index 4. Notes, date and group are absent here and
  // get no line, so title, priority and tags follow one another.
  expect(lines.slice(5, 8)).toEqual(["- 标题：报告", "- 优先级：中", "- 标签：#急、#周报"]);
});

test.each([
  [{ enabled: true, provider: "openai" }, ["on"]],
  [{ enabled: false, provider: "openai" }, []],
  [{ enabled: true, provider: "openai-codex" }, []],
])("conversations can use of the channel %o the models %j", (channel, expected) => {
  const models = ["on", "off"].map((id) => ({ id, name: id, enabled: id === "on" }));
  expect(usableChatModels({ ...channel, models } as Channel).map(({ id }) => id)).toEqual(expected);
});
