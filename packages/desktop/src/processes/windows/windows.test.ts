/*
 * Checks the process functions against real Windows processes and sockets, and is skipped on other
 * systems. The job tests start a short-lived program that leaves a sleeping child behind, read the
 * child's pid from its output, and then look that pid up in the process list to see whether the
 * job ended it or spared it.
 */
import { once } from "node:events";
import { createServer, type AddressInfo } from "node:net";
import path from "node:path";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { slowness, tellsWhoListens } from "../../../../../tools/testing/wine";
import { commandLineOf, createJob, listListeners, listWindowsProcesses, runProcess, startProcess } from "..";

/**
 * `unref` and the ignored stdio let the parent exit while its child sleeps on for a minute.
 */
const leavesOne = `const { spawn } = require("node:child_process");
  const child = spawn(process.execPath, ["-e", "setTimeout(() => {}, 60000)"], { detached: true, stdio: "ignore" });
  console.log(child.pid); child.unref();`;
const isRunning = (pid: number) => listWindowsProcesses().some((one) => one.pid === pid);

describe.runIf(process.platform === "win32")("asked of Windows itself", () => {
  test("this process, since when it runs, how it was started, and where it listens", async () => {
    const own = listWindowsProcesses().find(({ pid }) => pid === process.pid)!;
    expect(own.parent).toBe(process.ppid);
    // Both are milliseconds since the epoch, but measured separately, hence the tolerance.
    expect(Math.abs(own.startedAt - performance.timeOrigin)).toBeLessThan(2_000 * slowness);
    expect(commandLineOf(process.pid)).toContain("node.exe");
    for (const address of ["127.0.0.1", "::1"]) {
      const server = createServer().listen(0, address);
      onTestFinished(() => void server.close());
      await once(server, "listening");
      const port = (server.address() as AddressInfo).port;
      expect(listListeners()).toContainEqual({ pid: tellsWhoListens ? process.pid : 0, port });
    }
  });

  test.each([false, true])(
    "a job ends whom a program has left behind, unless it is without children: %s",
    async (withoutChildren) => {
      const job = createJob({ withoutChildren });
      const program = await startProcess(process.execPath, ["-e", leavesOne], { job });
      const left = Number((await once(program.stdout, "data"))[0]);
      await program.exited;
      // `process.kill` throws for a pid that is gone, so it is asked only while the child runs.
      onTestFinished(() => void (isRunning(left) && process.kill(left)));
      await vi.waitFor(() => expect(job.members()).toEqual(withoutChildren ? [] : [left]));
      // Alive in both cases before `close`, so its end afterwards comes from closing the job.
      expect(isRunning(left)).toBe(true);
      job.close();
      await vi.waitFor(() => expect(isRunning(left)).toBe(withoutChildren));
    },
  );

  test("whom a job lets live also outlasts the host", async () => {
    // The host is a process of its own because it has to exit without calling `job.close()`.
    // `JSON.stringify` keeps backslashes and quotes intact inside the script.
    const host = `import("vite").then(async ({ runnerImport }) => {
      const processes = ${JSON.stringify(path.join(import.meta.dirname, "../index.ts"))};
      const { createJob, startProcess } = (await runnerImport(processes, { configFile: false })).module;
      const job = createJob();
      const program = await startProcess(process.execPath, ["-e", ${JSON.stringify(leavesOne)}], { job });
      program.stdout.once("data", (pid) => {
        job.letLive();
        console.log(String(pid));
        process.exit();
      });
    });`;
    const { stdout, stderr } = await runProcess(process.execPath, ["-e", host]);
    const left = Number(stdout);
    // A host that fails before printing gives "", which becomes 0, and the assertion then shows
    // its stderr.
    expect(left, stderr).toBeGreaterThan(0);
    expect(isRunning(left)).toBe(true);
    process.kill(left);
  });
});
