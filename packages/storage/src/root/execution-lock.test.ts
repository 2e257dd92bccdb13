/*
 * Puts the lock into the states that living, dead, copied and racing processes leave, then checks
 * who gets it and what remains on disk. Each test has a temporary root of its own, and `lock` and
 * `owner` are paths inside it. Stale locks are mostly laid by `leaveLock`, where a number and a
 * file time tell the story of a process. The tests that need /proc run on Linux only, and the race
 * uses six real processes.
 */
import { spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir, uptime } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { buildScript, runScript } from "../testing/child-script";
import { acquireCoreExecutionLock } from "./execution-lock";
import { copyFolder } from "../../../../tools/testing/copy-folder";

let root: string;
let lock: string;
let owner: string;

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), "riziro-lock-"));
  lock = join(root, ".core-execution-lock");
  owner = join(lock, "owner");
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const own = String(process.pid);
const beforeBoot = new Date(1_000_000_000_000);
/**
 * spawnSync returns after its child has ended, so this number was real and now belongs to nobody,
 * unless the system gives it out again.
 */
const deadPid = () => String(spawnSync(process.execPath, ["--version"]).pid);

function leaveLock(files: Record<string, string>, time?: Date): void {
  mkdirSync(lock);
  for (const [name, text] of Object.entries(files)) {
    writeFileSync(join(lock, name), text);
    if (time) utimesSync(join(lock, name), time, time);
  }
  // The folder's time is set last, because each file created in it renews that time.
  if (time) utimesSync(lock, time, time);
}

test("one owner at a time; giving back works once and only for the owner", () => {
  const release = acquireCoreExecutionLock(root);
  expect(readFileSync(owner, "utf8")).toBe(own);
  expect(() => acquireCoreExecutionLock(root)).toThrow("同一配置根已有 Core 执行进程");
  release();
  expect(readdirSync(root)).toEqual([]);
  // The owner file is gone by now. Without the `isReleased` flag this second call would fail on
  // reading it.
  release();

  const second = acquireCoreExecutionLock(root);
  writeFileSync(owner, "1");
  // The file now holds 1 and not this process's number, so the release returns before it removes
  // anything.
  second();
  expect(readFileSync(owner, "utf8")).toBe("1");
});

test.runIf(process.platform === "linux")("a clock that was set forward takes the lock from nobody", () => {
  const release = acquireCoreExecutionLock(root);
  // By its time the file now predates the boot and counts as abandoned. Only the descriptor that
  // the owner keeps open, found under /proc, still protects it.
  utimesSync(owner, beforeBoot, beforeBoot);
  expect(() => acquireCoreExecutionLock(root)).toThrow("同一配置根已有 Core 执行进程");
  release();
  expect(readdirSync(root)).toEqual([]);
});

test("a copy of a root that is in use can be used itself", async () => {
  const release = acquireCoreExecutionLock(root);
  const copy = `${root}-copy`;
  copyFolder(root, copy);
  const copiedOwner = join(copy, ".core-execution-lock", "owner");
  // Three seconds is past the 2000 ms of WRITING_MS. A younger owner file is believed without a
  // look at the identity beside the lock.
  const lately = new Date(Date.now() - 3000);
  // This very process would not stand in its own way.
  const other = String(process.ppid);
  writeFileSync(copiedOwner, other);
  // The identity keeps the device and inode of the original owner file, so it does not match the
  // copied one. That mismatch, not a dead number, is what frees the lock.
  writeFileSync(`${join(copy, ".core-execution-lock")}.json`, readIdentity().replace(own, other));
  utimesSync(copiedOwner, lately, lately);
  acquireCoreExecutionLock(copy)();
  expect(readdirSync(copy)).toEqual([]);
  rmSync(copy, { recursive: true });
  expect(() => acquireCoreExecutionLock(root)).toThrow("同一配置根已有 Core 执行进程");
  release();
});
const readIdentity = () => readFileSync(`${lock}.json`, "utf8");

test.each<[name: string, files: () => Record<string, string>, time?: Date]>([
  ["a dead process", () => ({ owner: deadPid() })],
  [
    "a dead process, whose heir died too",
    () => ({ owner: deadPid(), recovering: deadPid(), "recovering-2": deadPid() }),
  ],
  ["a living process number from before the last boot", () => ({ owner: "1" }), beforeBoot],
  [
    "this very number in an earlier life",
    () => ({ owner: own }),
    new Date(Date.now() - process.uptime() * 1000 - 2000),
  ],
  ["an empty owner file from before the last boot", () => ({ owner: "" }), beforeBoot],
  [
    "a dead process whose number a later one has got",
    () => ({ owner: String(process.ppid) }),
    new Date(Date.now() - uptime() * 1000 + 1000),
  ],
  ["somebody who never wrote their number", () => ({ owner: "" })],
  ["somebody who never wrote the owner file", () => ({})],
  ["no owner file since before the last boot", () => ({}), beforeBoot],
])("the lock of %s is taken over", (_, files, time) => {
  leaveLock(files(), time);
  // Rows with neither a number nor a time make this call wait about two seconds, until what was
  // just written is no longer recent.
  const release = acquireCoreExecutionLock(root);
  expect(readFileSync(owner, "utf8")).toBe(own);
  expect(readdirSync(lock)).toEqual(["owner"]);
  release();
  expect(readdirSync(root)).toEqual([]);
});

test.each([
  ["a living process", { owner: String(process.ppid) }, "同一配置根已有 Core 执行进程"],
  ["a dead owner and a living heir", { owner: deadPid(), recovering: String(process.ppid) }, "Core 存储锁竞争，请重试"],
])("the lock with %s stays", (_, files, message) => {
  leaveLock(files);
  // With a living heir no marker can be made, so three attempts remove nothing and end in the
  // contention message.
  expect(() => acquireCoreExecutionLock(root)).toThrow(message);
  expect(readdirSync(lock)).toEqual(Object.keys(files).sort());
});

test.runIf(process.platform === "linux")("a process that ended and was never collected is dead", async () => {
  // The shell becomes a program that does not know of the child it inherits.
  const parent = spawn("/bin/sh", ["-c", "sleep 60 & echo $!; exec sleep 60"], { stdio: ["ignore", "pipe", "ignore"] });
  try {
    const pid = await new Promise<string>((resolve) =>
      parent.stdout.once("data", (data: Buffer) => resolve(data.toString().trim())),
    );
    // Until exec has replaced the shell, it could still collect its child, and no zombie would
    // remain.
    await vi.waitFor(() => expect(readFileSync(`/proc/${parent.pid}/comm`, "utf8")).toBe("sleep\n"));
    process.kill(Number(pid), "SIGKILL");
    await vi.waitFor(() => expect(readFileSync(`/proc/${pid}/stat`, "utf8")).toContain(") Z"));
    leaveLock({ owner: pid });
    acquireCoreExecutionLock(root)();
    expect(existsSync(lock)).toBe(false);
  } finally {
    parent.kill("SIGKILL");
  }
});

test("of processes that race for a stale lock exactly one gets it", async () => {
  const script = buildScript(
    root,
    `import { createRootOwnership } from "./root";
     const [root, start] = process.argv.slice(2);
     while (Date.now() < Number(start));
     try {
       createRootOwnership(root).take();
       process.stdout.write("owner");
       setInterval(() => {}, 1000); // Lives until every other one has tried.
     } catch (error) {
       process.stdout.write(error.message);
     }`,
  );
  for (let round = 0; round < 2; round++) {
    // Both numbers are dead, so the racers have to compete for `recovering-2`.
    leaveLock({ owner: deadPid(), recovering: deadPid() });
    const start = String(Date.now() + 300);
    const racers = Array.from({ length: 6 }, () => runScript(script, [root, start]));
    const results = await Promise.all(
      racers.map(async (racer) => {
        const [output] = await once(racer.stdout!, "data");
        return { pid: String(racer.pid), output: String(output) };
      }),
    );
    for (const racer of racers) racer.kill("SIGKILL");
    const winners = results.filter(({ output }) => output === "owner");
    expect(winners).toHaveLength(1);
    expect(readFileSync(owner, "utf8")).toBe(winners[0]?.pid);
    // Losers can fail at different moments, so several messages count, but a raw file system error
    // does not.
    for (const { output } of results) expect(output).toMatch(/^owner$|^Core 存储|^同一配置根/);
    // The killed winner never gave its lock back, and `leaveLock` cannot create a folder that
    // exists.
    rmSync(lock, { recursive: true });
  }
});
