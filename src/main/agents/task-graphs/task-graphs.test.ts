/*
 * Tests the stored graph and the plan reminders apart from each other. The first test writes real
 * logs to a temporary folder and reads them both through the store that wrote them and through new
 * ones. The second gives the reminders a fixed graph and plays the starts of turns to see when its
 * text is handed out.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { foldTaskGraphEvents } from "@riziro/project-core";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { expect, onTestFinished, test } from "vitest";
import { createTaskGraphs } from ".";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import type { AccompaniedTurn } from "../runs";
import { createPlanReminders } from "./reminders";

test("a graph follows its conversation there and back, also for a fork and after a restart", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-graphs-"));
  onTestFinished(() => removeFolder(folder));
  const start = () => createTaskGraphs({ pathsBesideLogOf: (id) => ({ graph: join(folder, id), harness: "" }) });
  const graphs = start();
  // Each call starts a new store with nothing at hand, so the answer comes from the file alone, as
  // after a restart.
  const tasksOf = async (id: string) => Object.keys((await start().load(id)).nodes).join();
  const create = (taskId: string, timestamp: number) =>
    graphs.append("s", { type: "task_created", taskId, timestamp, payload: {} });
  create("a", 1);
  create("b", 5);
  // The cut at 3 keeps "a" from time 1 and hides "b" from time 5.
  await graphs.followHistory("s", 3);
  expect([Object.keys((await graphs.load("s")).nodes), await tasksOf("s")]).toEqual([["a"], "a"]);
  // By time alone both would pass, as 5 is below 9. Only "a" arrives, since a fork copies the
  // events that still stand after the cut.
  await graphs.fork("s", "fork", 9);
  expect(await tasksOf("fork")).toBe("a");
  await graphs.followHistory("s", undefined);
  // The second call finds no cut to undo and appends nothing, so the graph stays "a,b".
  await graphs.followHistory("s", undefined);
  expect(await tasksOf("s")).toBe("a,b");
});

test("an agent is told of its plan once it has forgotten it, or the person has changed it", async () => {
  const created = { type: "task_created", taskId: "t1", timestamp: 1, payload: { subject: "写首页" } };
  const { companion, changed } = createPlanReminders({ load: async () => foldTaskGraphEvents([created]) });
  const newsOf = async (runtime: AgentRuntime, sdkSessionId?: string) => {
    const hooks = await companion.begin({ runtime, session: { id: "s", sdkSessionId } } as AccompaniedTurn);
    return { hooks, news: companion.takeNews!("s")[0]?.text };
  };
  // Without an sdkSessionId the agent has no earlier conversation to know the plan from, so it is
  // told.
  expect((await newsOf("claude")).news).toMatch(/规划了 1 个任务[^]*- 写首页: t1\n<\/task_graph>$/);
  const { hooks, news } = await newsOf("claude", "kept");
  expect(news).toBeUndefined();
  // Compaction only marks the session as due. The text is made when the next turn begins.
  hooks!.hear!({ type: "system", subtype: "compact_boundary" });
  expect((await newsOf("claude", "kept")).news).toContain("写首页");
  // This runtime is told nothing even without an sdkSessionId, so only the change by hand below
  // gives it news.
  expect((await newsOf("pi")).news).toBeUndefined();
  changed("s");
  expect((await newsOf("pi")).news).toContain("写首页");
});
