/*
 * Writes two task events to a log in a temporary folder, moves the history back and forward, and
 * checks which tasks the graph shows.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createTaskGraphs } from ".";
import { removeFolder } from "../../../tools/testing/remove-folder";

test("a graph follows its conversation there and back, also for a fork and after a restart", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-graphs-"));
  onTestFinished(() => removeFolder(folder));
  // Each id becomes a file of its own in the folder, so the session and its fork have separate
  // logs.
  const start = () => createTaskGraphs({ companionPathsOf: (id) => ({ graph: join(folder, id), harness: "" }) });
  const graphs = start();
  // Reads through a new instance each time, so what it finds must come from disk.
  const tasksOf = async (id: string) => Object.keys((await start().load(id)).nodes).join();
  const create = (taskId: string, timestamp: number) =>
    graphs.append("s", { type: "task_created", taskId, timestamp, payload: {} });
  create("a", 1);
  create("b", 5);
  // Time 3 lies between the events at 1 and 5, so only task a is left.
  await graphs.followHistory("s", 3);
  expect([Object.keys((await graphs.load("s")).nodes), await tasksOf("s")]).toEqual([["a"], "a"]);
  // The limit of 9 would admit task b, but the history has been moved back, and the fork has to
  // start from what is shown.
  await graphs.fork("s", "fork", 9);
  expect(await tasksOf("fork")).toBe("a");
  await graphs.followHistory("s", undefined);
  // Asking a second time has to change nothing.
  await graphs.followHistory("s", undefined);
  expect(await tasksOf("s")).toBe("a,b");
});
