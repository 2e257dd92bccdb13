/*
 * Runs real processes through the guard and asks the system who is still alive, so that more than
 * the guard's own bookkeeping is tested. The scripts print the ids of what they start, `pidsFrom`
 * reads them, and `isRunning` or `isThere` looks them up after a scope, a host or a watcher has
 * ended. Handwritten tables cover how members are recognised on macOS and Windows, and these tests
 * need neither system.
 */
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { build } from "esbuild";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createProcessGuard, endLeftRunning, type ProcessScope } from ".";
import { parsePsListing, readProcessTable } from "./process-table";
import { membersOf } from "./sweep";

const isWindows = process.platform === "win32";

/**
 * Processes: one in the background, one in a session of its own, one without the mark, one that does not listen, and
 * the shell.
 */
const UNRULY = `
  sleep 600 & a=$!
  b=$(setsid sleep 600 >/dev/null & echo $!)
  c=$(env -i sleep 600 >/dev/null & echo $!)
  trap '' TERM; sleep 600 & d=$!
  echo $a $b $c $d $$; wait`;

/** A process that tells its id when it has shed everything. */
const UNTRACEABLE = `echo $(env -i setsid /bin/sh -c 'echo $$; exec /bin/sleep 600 >/dev/null' &)`;

const pidsFrom = async (output: Readable) =>
  String((await once(output, "data"))[0])
    .trim()
    .split(" ");
const run = async (scope: ProcessScope, script: string) => pidsFrom((await scope.start("bash", ["-c", script])).stdout);

/**
 * `ps` fails for an unknown id, which makes `execFileSync` throw. A zombie is still listed but
 * counts as ended, since it only waits for its parent to collect it.
 */
function isRunning(pid: string): boolean {
  try {
    return !execFileSync("ps", ["-o", "stat=", "-p", pid], { encoding: "utf8" }).startsWith("Z");
  } catch {
    return false;
  }
}

test.skipIf(isWindows)("a scope ends all of its own processes, and nobody else's", async () => {
  const guard = createProcessGuard();
  onTestFinished(guard.end);
  const turn = guard.openScope();
  const command = turn.openScope();
  const ofCommand = await run(command, UNRULY);
  const leftBehind = await run(turn.openScope(), "setsid sleep 600 & echo $!");
  const ofOtherTurn = await run(guard.openScope(), "echo $$; sleep 600");
  const living = () => [...ofCommand, ...leftBehind, ...ofOtherTurn].filter(isRunning);
  // Five from the unruly script, one from the scope beside it and one from the other turn.
  expect(living()).toHaveLength(7);

  await command.end();
  expect(living()).toEqual([...leftBehind, ...ofOtherTurn]);
  await turn.end();
  expect(living()).toEqual(ofOtherTurn);
  // Opening a scope inside an ended one still works; it is `start` that refuses, because the inner
  // scope asks the outer one whether it has ended.
  await expect(turn.openScope().start("true", [])).rejects.toThrow("已经停止");
});

test.runIf(process.platform === "linux")(
  "also one without variables, group and parent is known as its own",
  async () => {
    const guard = createProcessGuard();
    onTestFinished(guard.end);
    const [turn, otherTurn] = [guard.openScope(), guard.openScope()];
    // `env -i` drops the variable with the mark, `setsid` leaves the group, and the parent does
    // not wait. What still tells the two turns apart is the resident memory limit, which is
    // inherited.
    const own = await run(turn.openScope(), UNTRACEABLE);
    const others = await run(otherTurn, UNTRACEABLE);
    await turn.end();
    expect([...own, ...others].filter(isRunning)).toEqual(others);
    // A missing program is started directly, not through `prlimit`, so the error is still the
    // ordinary one for a missing file.
    await expect(otherTurn.start("/no/such/shell", [])).rejects.toMatchObject({ code: "ENOENT" });
  },
);

const hostTitle = "no process outlives a host that is killed; with its watcher killed too, the next start ends them";
test.skipIf(isWindows)(hostTitle, async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-guard-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [program, hostProgram, recordsFolder] = ["watcher.mjs", "host.mjs", "records"].map((name) =>
    join(folder, name),
  );
  // The host passes the script's output on, so the ids reach this test through the host's own
  // stdout.
  const contents = `
    import { createProcessGuard } from ".";
    const scope = createProcessGuard(JSON.parse(process.argv[2])).openScope();
    (await scope.start("bash", ["-c", process.argv[3]])).stdout.pipe(process.stdout);`;
  const forNode = { bundle: true, platform: "node", format: "esm" } as const;
  await build({ ...forNode, entryPoints: [join(import.meta.dirname, "watcher.ts")], outfile: program! });
  await build({ ...forNode, stdin: { contents, resolveDir: import.meta.dirname }, outfile: hostProgram! });

  async function startHost() {
    const host = spawn(process.execPath, [hostProgram!, JSON.stringify({ program, recordsFolder }), UNRULY]);
    const pids = await pidsFrom(host.stdout);
    expect(pids.filter(isRunning)).toHaveLength(5);
    // Until the watcher has written its record, the folder is absent or empty and this throws,
    // which makes `waitFor` try again.
    const record = await vi.waitFor(() => join(recordsFolder!, readdirSync(recordsFolder!)[0]!));
    return { host, pids, record };
  }
  const first = await startHost();
  first.host.kill("SIGKILL");
  await vi.waitFor(() => expect(first.pids.filter(isRunning)).toEqual([]));
  // The second host's record is taken as the first entry of the folder, so the first one's must be
  // gone before that host starts.
  await vi.waitFor(() => expect(readdirSync(recordsFolder!)).toEqual([]));

  const { host, pids, record } = await startHost();
  // Whoever starts with a copy of data that is in use leaves the other's processes alone.
  await endLeftRunning(recordsFolder!);
  // The record names a watcher that is still alive, so its processes are left to it.
  expect(pids.filter(isRunning)).toHaveLength(5);

  const noted = JSON.parse(readFileSync(record, "utf8")) as { watcher: { pid: number }; roots: object[] };
  host.kill("SIGSTOP"); // It would start another watcher.
  process.kill(noted.watcher.pid, "SIGKILL");
  host.kill("SIGKILL");
  // As long as the noted watcher counts as living, `endLeftRunning` would leave the record and its
  // processes alone.
  await vi.waitFor(() => expect(isRunning(String(noted.watcher.pid))).toBe(false));
  const other = spawn("sleep", ["600"]);
  onTestFinished(() => void other.kill());
  // The id is that of a living process, but the noted start lies 60 s before its real one, far
  // beyond the 2 s tolerance. It stands for an id that has passed to somebody else, so `other`
  // must survive.
  const itsFormerOwner = { pid: other.pid, startedAt: Date.now() - 60_000 };
  writeFileSync(record, JSON.stringify({ ...noted, roots: [...noted.roots, itsFormerOwner] }));
  await endLeftRunning(recordsFolder!);
  expect([...pids, String(other.pid)].filter(isRunning)).toEqual([String(other.pid)]);
  expect(readdirSync(recordsFolder!)).toEqual([]);
});

// 502 shows no mark but has 501 as parent and group, 503 is a zombie, and 600 carries `host/12/`,
// which the closing slash keeps apart from `host/1/`.
test("on macOS the mark stands behind the command", () => {
  const listing = `    1     0     1 Ss   /sbin/launchd
  501     1   501 Ss   node server.js HOME=/Users/li RIZIRO_PROCESS_MARK=host/1/ TERM=dumb
  502   501   501 S+   esbuild --service
  503   501   501 Z    <defunct>
  600     1   600 Ss   sleep 600 RIZIRO_PROCESS_MARK=host/12/
`;
  expect(membersOf({ mark: "host/1/", roots: [] }, parsePsListing(listing))).toEqual([501, 502]);
});

// 701 is in the group that 700 left, and 702 is a child of 701. An 800 is listed although the
// noted one has ended, so that id and its group belong to another. Root 900 left no group, so 901
// is not counted.
test("macOS hides the mark of its own shells, but not the group that an ended one has left", () => {
  const listing = `  701     1   700 S    /bin/sh ./serve.sh
  702   701   702 S    sleep 600
  800     1   800 Ss   /bin/zsh
  801     1   800 S    sleep 600
  901     1   900 S    sleep 600
`;
  const ended = (pid: number, hasLeftGroup: boolean) => ({ pid, startedAt: 1, endedAt: 2, hasLeftGroup });
  const roots = [ended(700, true), ended(800, true), ended(900, false)];
  expect(membersOf({ mark: "host/", roots }, parsePsListing(listing))).toEqual([701, 702]);
});

/** As git's shell for Windows does, which only starts the real one. */
const LEAVES_ONE = `const { spawn } = require("node:child_process");
  const child = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { detached: true, stdio: "ignore" });
  console.log(child.pid); child.unref();`;

test.runIf(isWindows)(
  "on Windows a scope has what its programs have left behind, and it ends with the host",
  async () => {
    const isThere = async (pid: string) => (await readProcessTable()).some((one) => one.pid === Number(pid));
    const guard = createProcessGuard();
    onTestFinished(guard.end);
    const [turn, otherTurn] = [guard.openScope(), guard.openScope()];
    const leave = async (scope: ProcessScope) => {
      const program = await scope.start(process.execPath, ["-e", LEAVES_ONE]);
      const [pid] = await pidsFrom(program.stdout);
      // Only after the program has exited is its child truly left behind, without a living parent
      // that leads to it.
      await program.exited;
      return pid!;
    };
    const [own, others] = [await leave(turn.openScope()), await leave(otherTurn)];
    expect(turn.membersIn(await readProcessTable())).toEqual([Number(own)]);
    await turn.end();
    expect([await isThere(own), await isThere(others)]).toEqual([false, true]);

    // The built program needs the project's packages.
    mkdirSync("dist", { recursive: true });
    const folder = mkdtempSync(join("dist", "guard-"));
    onTestFinished(() => removeFolder(folder));
    const outfile = join(folder, "host.mjs");
    // This host has no watcher, so none can end the left process after the kill. The interval
    // keeps the host running until then.
    const contents = `
    import { createProcessGuard } from ".";
    const scope = createProcessGuard().openScope();
    (await scope.start(process.execPath, ["-e", process.argv[2]])).stdout.pipe(process.stdout);
    setInterval(() => {}, 1000);`;
    const stdin = { contents, resolveDir: import.meta.dirname };
    await build({ bundle: true, platform: "node", format: "esm", stdin, outfile });
    const host = spawn(process.execPath, [outfile, LEAVES_ONE]);
    const [left] = await pidsFrom(host.stdout);
    expect(await isThere(left!)).toBe(true);
    host.kill();
    await vi.waitFor(async () => expect(await isThere(left!)).toBe(false));
  },
);

// Root 10 lived from 20 to 30. Its child 20 began at 21 and that one's child 30 at 22, so both
// belong. 40 began at 11, before the root, and 60 at 41, after its end. 50 names 20 as its parent
// but is older than it, 12 against 21. The listed 10 began at 40 and is a later process.
test("on Windows the children of a program that has ended are told from those of another with its id", () => {
  const at = (pid: number, parent: number, startedAt: number) => ({ pid, parent, startedAt });
  const table = [at(20, 10, 21), at(30, 20, 22), at(40, 10, 11), at(50, 20, 12), at(10, 4, 40), at(60, 10, 41)];
  const root = { pid: 10, startedAt: 20, endedAt: 30 };
  expect(membersOf({ mark: "host/", roots: [root] }, table)).toEqual([20, 30]);
});
