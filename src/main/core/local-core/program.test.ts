/*
 * Exercises how a desktop hands its data to a Core on the same machine and takes it back. `start`
 * builds the program over a fresh temporary folder, with ownership held in memory and a `done`
 * list that keeps flushes and change notices in order. The tests of `appears` set `isOurs` to
 * false and write `core.json` before the call, which puts the data in the hands of a Core that no
 * longer answers.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { HttpClient } from "@riziro/desktop/network";
import { expect, test, vi } from "vitest";
import { createCoreProgram } from "./program";

const nobody = () => Promise.reject(new Error("没有人回答"));

function start(work: string[], send: () => Promise<unknown> = nobody) {
  const folder = mkdtempSync(join(tmpdir(), "local-core-"));
  const done: string[] = [];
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
    findProgram: () => undefined,
    listWork: async () => work,
    flush: async () => void done.push("flush"),
    // The entry keeps the ownership as it was when the notice went out, so "changed: true" proves
    // that the data had been taken back by then.
    changed: () => void done.push(`changed: ${ownership.isOurs}`),
    startingChanged: () => {},
  });
  return { core, ownership, done, localCorePath: join(folder, "core.json") };
}

test("a Core that is refused the data changes nothing", async () => {
  const { core, done } = start(["一个 Agent"]);
  await expect(core.giveData()).rejects.toThrow("一个 Agent还在进行");
  expect(done).toEqual([]);
});

test("data that a killed Core had is used only after all have heard that it has changed", async () => {
  const { core, ownership, done, localCorePath } = start([]);
  ownership.isOurs = false;
  writeFileSync(localCorePath, JSON.stringify({ version: 1, pid: 1, port: 1, token: "t", coreId: "here" }));
  let isHeard = true;
  const take = ownership.take;
  ownership.take = () => {
    take();
    // This microtask runs ahead of any continuation that the caller awaits after `take`. A notice
    // sent only after such an await would come too late, and `isHeard` would turn false.
    queueMicrotask(() => (isHeard = done.length > 0));
  };
  await core.appears();
  expect([isHeard, done]).toEqual([true, ["changed: true"]]);
});

test("who listens where a killed Core did is told nothing", async () => {
  const asked = vi.fn(nobody);
  const { core, ownership, localCorePath } = start([], asked);
  // `spawnSync` returns once the process has ended, so the descriptor names a pid that was real
  // but has exited.
  const { pid } = spawnSync(process.execPath, ["--version"]);
  writeFileSync(localCorePath, JSON.stringify({ version: 1, pid, port: 1, token: "t", coreId: "here" }));
  ownership.isOurs = false;
  await core.appears();
  expect(asked).not.toHaveBeenCalled();
});
