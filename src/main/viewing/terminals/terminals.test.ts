/** Real shells in the real program, with windows in memory. */
import { mkdtempSync, realpathSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { build } from "esbuild";
import { createMemoryDesktop, type MemoryWindow } from "@riziro/desktop/memory";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { consoleShell } from "../../../../tools/testing/wine";
import { createTerminals } from ".";
import { registerTerminalHandlers } from "./handlers";

const isPosix = process.platform !== "win32";
const onPath = (folder: string) => folder + delimiter + process.env.PATH;
const size = { cols: 80, rows: 24 };
let folder: string;
let program: string;

// The folder is taken by its real path, since the tests compare it with the working directory that
// a shell prints.
beforeAll(async () => {
  // Within the project, where the program finds its library.
  folder = realpathSync(mkdtempSync(join(import.meta.dirname, "../../../../dist/terminals-")));
  program = join(folder, "terminal-runtime.mjs");
  const entry = join(import.meta.dirname, "../../../utility/terminal-runtime/index.ts");
  // The pty library stays out of the bundle, so the program looks it up at run time in the folders
  // above its own.
  await build({
    entryPoints: [entry],
    outfile: program,
    bundle: true,
    platform: "node",
    format: "esm",
    external: ["@lydell/node-pty"],
  });
});
afterAll(() => removeFolder(folder));

/**
 * Gives each test its own windows, terminals and runtime program, and stops the terminals at its
 * end even when it fails. A test changes the map shown to say which window has a session. Warnings
 * are silenced, because the client passes on there what the program writes to its error stream.
 */
async function startTerminals() {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const desktop = createMemoryDesktop();
  const shown = new Map<string, MemoryWindow>();
  const terminals = createTerminals({
    program,
    // On POSIX the shell gets just these few variables, so that its prompt is known. On Windows
    // the folder of the running Node comes first in PATH, so that the job below is started by it.
    environment: async () =>
      isPosix
        ? { PATH: process.env.PATH, HOME: folder, SHELL: "/bin/sh", PS1: "$ ", OWN: "one" }
        : { ...process.env, ...consoleShell(folder), PATH: onPath(dirname(process.execPath)), OWN: "one" },
    folderOf: (sessionId) => (sessionId === "s" ? folder : undefined),
    windowsWith: (sessionId) => [shown.get(sessionId)].filter((window) => window !== undefined),
  });
  registerTerminalHandlers(desktop.messages, terminals);
  onTestFinished(() => terminals.stop());
  const openWindow = () => desktop.windows.open({ address: "http://app.localhost/" }) as Promise<MemoryWindow>;
  return { window: await openWindow(), openWindow, terminals, shown };
}

const outputOf = ({ page }: MemoryWindow, id: string) =>
  page
    .received("terminal:output")
    .flatMap(([{ terminalId, data }]) => (terminalId === id ? [data] : []))
    .join("");
const exitsOf = ({ page }: MemoryWindow) =>
  page.received("terminal:exit").map(([{ terminalId, exitCode }]) => `${terminalId} ${exitCode}`);
const type = ({ page }: MemoryWindow, terminalId: string, data: string) =>
  page.call("terminal:input", { terminalId, data: `${data}\r` });
/**
 * Signal 0 is not delivered. The call only throws if there is no such process, or none that may be
 * signalled.
 */
const isRunning = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};

test.runIf(isPosix)(
  "a shell belongs to its window, begins where its session works, and ends with all in it",
  async () => {
    const { window, openWindow, terminals } = await startTerminals();
    const { page } = window;
    const state = await page.call("terminal:create", { terminalId: "t", sessionId: "s", ...size });
    expect(state).toEqual({ terminalId: "t", sessionId: "s", title: "sh", cwd: folder, pid: expect.any(Number) });
    // An id that is in use gives back its running terminal, pid included, and the other cwd counts
    // for nothing.
    expect(await page.call("terminal:create", { terminalId: "t", cwd: "/", ...size })).toEqual(state);
    // A login shell runs programs of its own before its first prompt.
    await expect.poll(() => terminals.busy()).toEqual([]);

    // stty names the rows first, hence 24 80. nohup lets the second sleep ignore a hangup, and $!
    // is its process id. The terminal also echoes the typed line, but there no digits follow the
    // word job, so the pattern waits for the real result.
    await type(window, "t", `stty size; echo "$PWD $OWN $TERM"; sleep 1000 & nohup sleep 1000 & echo "job $!"`);
    await expect.poll(() => outputOf(window, "t")).toMatch(/24 80\r\n.*one xterm-256color[^]*job \d+\r/);
    expect(outputOf(window, "t")).toContain(`${folder} one`);
    expect(await page.call("terminal:busy")).toEqual(["t"]);

    const other = await openWindow();
    // Whoever deletes a session hears also in another window what would be broken off.
    expect(await Promise.all([undefined, ["s"], ["x"]].map((ids) => other.page.call("terminal:busy", ids)))).toEqual([
      [],
      ["t"],
      [],
    ]);
    // For a window that does not have the terminal, input is refused, while kill passes without
    // effect, as the list in the first window shows.
    await expect(type(other, "t", "exit")).rejects.toThrow("终端不存在");
    await other.page.call("terminal:kill", "t");
    expect(await other.page.call("terminal:list")).toEqual([]);
    expect(await page.call("terminal:list")).toEqual([state]);
    expect(outputOf(other, "t")).toBe("");
    expect(await other.page.call("terminal:snapshot", "t")).toBeNull();
    // So little output is kept whole, with no modes put before it. The batches are numbered from
    // 1, so the last number is also their count.
    const shown = await page.call("terminal:snapshot", "t");
    expect(shown).toEqual({ output: outputOf(window, "t"), sequence: page.received("terminal:output").length });

    const job = Number(/job (\d+)\r/.exec(outputOf(window, "t"))![1]);
    expect(isRunning(job)).toBe(true);
    await page.call("terminal:kill", "t");
    await expect.poll(() => exitsOf(window)).toHaveLength(1);
    // A hangup alone would leave the job running because of nohup, so its end shows that kill
    // reaches further.
    await expect.poll(() => isRunning(job)).toBe(false);
    expect(await page.call("terminal:snapshot", "t")).toBeNull();
  },
);

// The variable kept lives in the shell process alone. That the other window reads 42 from it shows
// that the same shell goes on, even after its first window is destroyed.
test.runIf(isPosix)("a shell goes on in the window to which its session has gone", async () => {
  const { window, openWindow, shown } = await startTerminals();
  shown.set("s", window);
  await window.page.call("terminal:create", { terminalId: "t", sessionId: "s", ...size });
  await type(window, "t", "kept=42");
  const other = await openWindow();
  expect(await other.page.call("terminal:list")).toEqual([]);

  shown.set("s", other);
  expect(await other.page.call("terminal:list")).toMatchObject([{ terminalId: "t" }]);
  await window.destroy();
  await type(other, "t", "echo still $kept");
  await expect.poll(() => outputOf(other, "t")).toContain("still 42");
  await other.page.call("terminal:kill", "t");
  expect(await other.page.call("terminal:list")).toEqual([]);
  await expect.poll(() => exitsOf(other)).toHaveLength(1);
});

test.runIf(isPosix)("a killed program ends its terminals, and the next one starts it anew", async () => {
  const { window } = await startTerminals();
  const { page } = window;
  const created = await Promise.all(
    ["a", "b"].map((terminalId) => page.call("terminal:create", { terminalId, ...size })),
  );
  // The shell ignores hangup and termination, so neither can end it. Its parent is the runtime
  // program, whose process id the kill needs.
  await type(window, "a", "trap '' HUP TERM; echo parent=$PPID");
  await expect.poll(() => outputOf(window, "a")).toMatch(/parent=\d+\r/);
  process.kill(Number(/parent=(\d+)\r/.exec(outputOf(window, "a"))![1]), "SIGKILL");
  // With the program gone nobody can report an exit code, so both terminals end with -1. They are
  // sorted because their order does not matter.
  await expect.poll(() => exitsOf(window).sort()).toEqual(["a -1", "b -1"]);
  await expect.poll(() => created.some(({ pid }) => isRunning(pid))).toBe(false);

  await page.call("terminal:create", { terminalId: "a", ...size });
  await type(window, "a", "exit 3");
  await expect.poll(() => exitsOf(window)).toContain("a 3");
  await expect(page.call("terminal:create", { terminalId: "../a", ...size })).rejects.toThrow("终端 ID 无效");
});

test.runIf(isPosix)("a shell goes no faster than the page that draws it", async () => {
  const { window, terminals } = await startTerminals();
  const { page } = window;
  await page.call("terminal:create", { terminalId: "t", ...size });
  page.notify("terminal:drawn", { terminalId: "t", sequence: 0 });
  // With its line ends seq writes about 3.1 million characters, so a shell that nobody holds back
  // would go well past the bounds below. The sum makes "the 2nd" appear only in the result, not in
  // the echoed command.
  await type(window, "t", "seq 1 400000; echo the $((1 + 1))nd");
  await expect.poll(() => outputOf(window, "t").length).toBeGreaterThan(900_000);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(outputOf(window, "t").length).toBeLessThan(1_500_000);

  // Nobody draws it any more, so nobody has to be waited for.
  terminals.drawn(window, "t", null);
  await expect.poll(() => outputOf(window, "t")).toContain("the 2nd");
  // A number counts if it fills its line or follows a prompt, as the first one can. Count and
  // order together show that nothing was lost, doubled or swapped while the output was held back.
  const numbers = outputOf(window, "t").match(/(?<=^|[$#] )\d+(?=\r$)/gm)!;
  expect(numbers).toHaveLength(400_000);
  expect(numbers.every((number, index) => Number(number) === index + 1)).toBe(true);
  expect((await page.call("terminal:snapshot", "t"))!.output.length).toBeLessThan(1_100_000);
});

test.runIf(isPosix)("a shell that ends while its output is held back has said everything", async () => {
  const { window } = await startTerminals();
  const { page } = window;
  await page.call("terminal:create", { terminalId: "t", ...size });
  page.notify("terminal:drawn", { terminalId: "t", sequence: 0 });
  // The shell ends between the last batch that is taken and the next one.
  await type(window, "t", `exec sh -c 'head -c 1002000 /dev/zero | tr "\\0" x; printf "%s" the-end'`);
  await expect.poll(() => exitsOf(window)).toEqual(["t 0"]);
  // The typed command contains the same word, so only the very last characters show that the tail
  // arrived, and that it came no later than the exit.
  expect(outputOf(window, "t").slice(-7)).toBe("the-end");
});

test.skipIf(isPosix)("on Windows, too, a shell begins where its session works, and ends with all in it", async () => {
  const { window } = await startTerminals();
  const { page } = window;
  // The width keeps the job's line, which begins with the folder's path, from being wrapped where
  // the patterns look.
  const wide = { cols: 200, rows: 24 };
  // The inner process is detached and so does not depend on its parent's console. Its id is
  // printed so that the test can see it end with the terminal.
  const job = `import { spawn } from "node:child_process";
    const own = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { detached: true, stdio: "ignore" });
    console.log([process.cwd(), process.env.OWN, own.pid, "end"].join("|"));
    setInterval(() => {}, 1000);`;
  writeFileSync(join(folder, "job.mjs"), job);
  const state = await page.call("terminal:create", { terminalId: "t", sessionId: "s", ...wide });
  expect(state).toMatchObject({ cwd: folder, pid: expect.any(Number) });
  await type(window, "t", "echo 汉字");
  // The characters must appear twice, once as typed and once as printed, so they have survived the
  // way in and the way out.
  await expect.poll(() => outputOf(window, "t")).toMatch(/echo 汉字[^]*汉字/);
  await type(window, "t", "node job.mjs");
  await expect.poll(() => outputOf(window, "t")).toMatch(/\|\d+\|end/);
  expect(outputOf(window, "t")).toContain(`${folder}|one|`);
  const pid = Number(/\|(\d+)\|end/.exec(outputOf(window, "t"))![1]);
  expect(isRunning(pid)).toBe(true);
  await page.call("terminal:kill", "t");
  await expect.poll(() => exitsOf(window)).toHaveLength(1);
  await expect.poll(() => [pid, state.pid].some(isRunning)).toBe(false);

  await page.call("terminal:create", { terminalId: "u", ...wide });
  await type(window, "u", "exit 3");
  await expect.poll(() => exitsOf(window)).toContain("u 3");
});
