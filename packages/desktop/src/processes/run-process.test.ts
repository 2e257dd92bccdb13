/*
 * Runs real programs through runProcess, startProcess and startDetached and checks what comes back
 * and which processes are still alive afterwards. Scripts report the ids of the processes they
 * start through standard output or through files in a fresh temporary folder, and isAlive then
 * asks the system about them. Platform decides what runs: the registry test needs Windows, the
 * group about ending needs sh and ps. Tests that leave a program running on purpose kill it
 * themselves as their last step.
 */
import { spawnSync } from "node:child_process";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { findProgram, registry, runProcess, startDetached, startProcess } from ".";
import { batchArguments } from "./launch";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "processes-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * With `-e` there is no script file, so the first extra argument is process.argv[1] inside the
 * script.
 */
const node = (script: string, ...args: string[]) => [process.execPath, ["-e", script, ...args]] as const;

/** A dead process that nobody has collected yet counts as gone. */
function isAlive(pid: number): boolean {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
  // For an unknown id ps prints nothing, and the pattern needs one character, so an empty answer
  // means dead as well: "S" gives true, "Z" and "" give false.
  return /^[^Z]/.test(stdout.trim());
}

test("arguments, input and output arrive as they are", async () => {
  const argument = `引号 " ' $(id) \n新行`;
  // Sets exitCode instead of calling exit, so that the piped input is written out completely
  // before the program ends.
  const script = `process.stdin.pipe(process.stdout); process.stderr.write(process.argv[1]); process.exitCode = 3`;
  const result = await runProcess(...node(script, argument), { input: "输入" });
  expect(result).toMatchObject({ exitCode: 3, signal: null, stdout: "输入", stderr: argument });
  expect(result).not.toHaveProperty("interruption");
});

test("a missing program and a missing folder are told apart", async () => {
  await expect(runProcess("no-such-program", [])).rejects.toMatchObject({ code: "ENOENT" });
  // spawn reports ENOENT here too; hasStarted looks for the folder and turns the code into
  // ENOTDIR.
  await expect(runProcess(process.execPath, [], { cwd: path.join(folder, "gone") })).rejects.toMatchObject({
    code: "ENOTDIR",
  });
});

test("a batch file gets its arguments whole, and none of them is a command", () => {
  // The last argument is the line that cmd reads. A quote is doubled, and so is a backslash before
  // a closing quote, which would otherwise escape it. Each percent sign is followed by `%cd:~,%`,
  // which expands to nothing, so that PATH is not taken for a variable.
  const line = batchArguments("C:\\Program Files\\npx.cmd", ["-y", 'a"&calc', "%PATH%", "C:\\文档\\"]).at(-1);
  expect(line).toBe(`""C:\\Program Files\\npx.cmd" "-y" "a""&calc" "%%cd:~,%PATH%%cd:~,%" "C:\\文档\\\\""`);
  expect(() => batchArguments("npx.cmd", ["a\nb"])).toThrow("换行");
});

test.runIf(process.platform === "win32")("Windows' registry, also without its program on the PATH", async () => {
  const key = "HKCU\\Software\\Riziro\\测试";
  const env = { ...process.env, PATH: folder };
  const reg = (...args: string[]) => runProcess("reg", args, { env });
  // Registered before the first write, so the key goes away even when an expectation fails.
  onTestFinished(() => reg("delete", key, "/f").then(() => {}));
  expect(registry.read(key, "路径")).toBeUndefined();
  await registry.write(key, "路径", "D:\\财务&法务 100%");
  expect((await reg("query", key, "/v", "路径")).stdout).toContain("D:\\财务&法务 100%");
  expect(registry.read(key, "路径")).toBe("D:\\财务&法务 100%");
  await reg("add", key, "/v", "a", "/t", "REG_EXPAND_SZ", "/d", "%SystemRoot%;b", "/f");
  expect(registry.read(key, "a")).toBe(`${process.env["SystemRoot"]};b`);
  await reg("add", key, "/v", "n", "/t", "REG_DWORD", "/d", "7", "/f");
  expect(registry.read(key, "n")).toBe(7);
  await registry.remove(key, "n");
  expect(registry.read(key, "n")).toBeUndefined();
});

describe.skipIf(process.platform === "win32")("ending", () => {
  // Both ignore the polite signal, and only the parent is known to us.
  const family = `trap '' TERM; sleep 60 & echo $! > child; echo begun; : > ready; wait`;

  test.each(["timeout", "abort"] as const)("a %s ends the whole tree", async (interruption) => {
    const controller = new AbortController();
    // Only these two are faked, and they still move on with real time: the short waits in
    // runProcess need setTimeout to fire and setImmediate to be real.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"], shouldAdvanceTime: true });
    onTestFinished(() => void vi.useRealTimers());
    const limit = interruption === "timeout" ? { timeoutMs: 600_000 } : { signal: controller.signal };
    const running = runProcess("sh", ["-c", family], { cwd: folder, ...limit });
    // The script writes this file last, so by then the trap is set, the child's id is stored and
    // "begun" is written.
    await vi.waitFor(() => readFile(path.join(folder, "ready")));
    if (interruption === "abort") controller.abort();
    else vi.advanceTimersByTime(600_000);
    expect(await running).toMatchObject({ interruption, exitCode: null, stdout: "begun\n" });
    const child = Number(await readFile(path.join(folder, "child"), "utf8"));
    await vi.waitFor(() => expect(isAlive(child)).toBe(false));
  });

  test("too much output ends the program", async () => {
    const result = await runProcess("sh", ["-c", "while :; do echo 0123456789; done"], { maxOutputBytes: 100_000 });
    expect(result).toMatchObject({ interruption: "output-limit" });
    // One line has 11 bytes, so 9,090 lines make 99,990 and the next is cut after its ten digits:
    // the chunk that crosses the limit is kept up to the limit exactly.
    expect(result.stdoutBytes).toHaveLength(100_000);
  });

  test("a program left behind that holds the output does not hold the result", async () => {
    // The sleep inherits standard output, so the stream does not close when the shell exits; the
    // result comes once nothing more has arrived for a moment.
    const { stdout, exitCode } = await runProcess("sh", ["-c", "sleep 60 & echo $!"]);
    const left = Number(stdout);
    expect({ exitCode, isAlive: isAlive(left) }).toEqual({ exitCode: 0, isAlive: true });
    process.kill(left);
  });

  test("an owned program ends with the host, a detached one does not", async () => {
    const host = path.join(folder, "host.mts");
    await writeFile(
      host,
      `import { startProcess, startDetached } from ${JSON.stringify(path.join(import.meta.dirname, "index.ts"))};
       const owned = await startProcess("sleep", ["60"]);
       await startDetached("sh", ["-c", "echo $$ > detached; exec sleep 60"], { watchMs: 300 });
       console.log(owned.pid);
       process.exit(0);`,
    );
    // The host must be a process of its own, since its exit is what is tested. Bundling gives
    // Node.js one plain module to run.
    const bundle = path.join(folder, "host.mjs");
    const esbuild = await import("esbuild");
    await esbuild.build({ entryPoints: [host], bundle: true, platform: "node", format: "esm", outfile: bundle });
    const { stdout } = await runProcess(process.execPath, [bundle], { cwd: folder });
    // `exec` keeps the shell's id, so the number in this file is that of the detached sleep.
    const detached = Number(await readFile(path.join(folder, "detached"), "utf8"));
    await vi.waitFor(() => expect(isAlive(Number(stdout))).toBe(false));
    expect(isAlive(detached)).toBe(true);
    process.kill(detached);
  });

  test("stopping ends what a finished program left, and a later stop does nothing", async () => {
    const program = await startProcess("sh", ["-c", "sleep 60 & echo $!"]);
    // The chunk is a Buffer such as "123\n"; Number reads its text and ignores the line end.
    const [line] = await program.stdout.take(1).toArray();
    await program.exited;
    await program.stop();
    await vi.waitFor(() => expect(isAlive(Number(line))).toBe(false));
    // Gets the promise of the first stop again, so no signal goes to an id that may be reused.
    await program.stop();
  });

  test("a detached program that fails at once is noticed", async () => {
    expect(await startDetached("sh", ["-c", "exit 4"], { watchMs: 2_000 })).toBe(4);
  });

  test("a program is found only in absolute folders of the PATH", async () => {
    await writeFile(path.join(folder, "tool"), "", { mode: 0o755 });
    await writeFile(path.join(folder, "text"), "", { mode: 0o644 });
    // Leads to the same folder, so the tool would be found if relative entries were searched.
    const relative = path.relative(process.cwd(), folder);
    expect(findProgram("tool", { PATH: `${relative}::/nowhere` })).toBeUndefined();
    expect(findProgram("tool", { PATH: `${relative}::${folder}` })).toBe(path.join(folder, "tool"));
    expect(findProgram("text", { PATH: folder })).toBeUndefined();
  });
});
