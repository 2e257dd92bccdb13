/*
 * Drives createCoreProgram with a real temporary folder and descriptor file, while ownership, HTTP
 * and the features are fakes. The fakes log their calls in done, some with the owner at that
 * moment, so the tests can check the order of steps as well as the outcome.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { HttpClient } from "@riziro/desktop/network";
import { expect, test, vi } from "vitest";
import { createCoreProgram } from "./program";

/**
 * find catches this rejection and counts the Core as not there.
 */
const nobody = () => Promise.reject(new Error("没有人回答"));

const descriptorOf = (pid: number) => JSON.stringify({ version: 1, pid, port: 1, token: "t", coreId: "here" });

function start(work: string[], send: () => Promise<unknown> = nobody, program?: string) {
  const folder = mkdtempSync(join(tmpdir(), "local-core-"));
  const done: string[] = [];
  // A plain flag in place of the root's lock: take succeeds at once, even while a Core would hold
  // it.
  const ownership = {
    isOurs: true,
    take: () => void (ownership.isOurs = true),
    giveUp: () => void (ownership.isOurs = false),
    otherOwner: () => undefined,
  };
  const core = createCoreProgram({
    layout: { configDir: folder, localCorePath: join(folder, "core.json"), logsDir: folder },
    ownership,
    http: () => ({ send }) as unknown as HttpClient,
    findProgram: () => program,
    listWork: async () => work,
    flush: async () => void done.push("flush"),
    prepare: async () => void done.push(`prepare: ${ownership.isOurs}`),
    changed: () => void done.push(`changed: ${ownership.isOurs}`),
    startingChanged: () => void done.push(`starting: ${core.isStarting()}`),
  });
  return { core, ownership, done, localCorePath: join(folder, "core.json") };
}

test("a Core that is refused the data changes nothing", async () => {
  const { core, done } = start(["一个 Agent"]);
  // assertFree rejects before flush, prepare and giveUp.
  await expect(core.giveData()).rejects.toThrow("一个 Agent还在进行");
  expect(done).toEqual([]);
});

test("data that a killed Core had is used only after all have heard that it has changed", async () => {
  const { core, ownership, done, localCorePath } = start([]);
  ownership.isOurs = false;
  writeFileSync(localCorePath, descriptorOf(1));
  let isHeard = true;
  const take = ownership.take;
  ownership.take = () => {
    take();
    // Runs only once the synchronous code after take has finished. takeBack calls changed in that
    // same stretch, so done is filled by then; an await between the two would make isHeard false.
    queueMicrotask(() => (isHeard = done.length > 0));
  };
  await core.appears();
  expect([isHeard, done]).toEqual([true, ["changed: true"]]);
});

test("who listens where a killed Core did is told nothing", async () => {
  const asked = vi.fn(nobody);
  const { core, ownership, localCorePath } = start([], asked);
  // spawnSync returns after the process has exited, so the pid is a dead one and find stops before
  // it sends a request with the token.
  const { pid } = spawnSync(process.execPath, ["--version"]);
  writeFileSync(localCorePath, descriptorOf(pid));
  ownership.isOurs = false;
  await core.appears();
  expect(asked).not.toHaveBeenCalled();
});

test("windows hear when a Core that has been given the data answers", async () => {
  const identity = { text: JSON.stringify({ coreId: "here" }), isComplete: true };
  const { core, done, localCorePath } = start([], async () => ({ status: 200, readText: async () => identity }));
  await core.giveData();
  // The pid of the test itself is alive and the coreId matches the identity, so find sets
  // expectedUntil to 0 and appears reports the change.
  writeFileSync(localCorePath, descriptorOf(process.pid));
  expect(core.isStarting()).toBe(true);
  expect(await core.appears()).toMatchObject({ coreId: "here" });
  expect(done.at(-1)).toBe("starting: false");
});

test("a Core that begins with this desktop can go on with what was written while it was gone", async () => {
  // The folder is missing, but spawn reports that later, through its error event. launch therefore
  // returns, and makeRoom gives up the data.
  const { core, ownership, done } = start([], nobody, join(tmpdir(), "no-program"));
  await core.resume(true);
  expect([done, ownership.isOurs]).toEqual([["prepare: true"], false]);
});
