import { execFileSync, execSync } from "node:child_process";
import { basename, dirname } from "node:path";

/** Runs a line of a POSIX shell, on every system: git brings one to Windows. */
export const inShell = (line: string, { cwd }: { cwd: string }) =>
  execSync(line, {
    cwd,
    env: { PATH: process.env["PATH"], SystemRoot: process.env["SystemRoot"] },
    shell: "bash",
    // With a socket for its input, bash takes itself for a remote one and reads the settings of whoever runs the tests.
    stdio: ["ignore", "pipe", "inherit"],
    encoding: "utf8",
  });

/** Fails where the script may not be run. Windows knows no such right. */
export const runScriptAt = (path: string): string =>
  process.platform === "win32"
    ? inShell(`sh ./${basename(path)}`, { cwd: dirname(path) })
    : execFileSync(path, { encoding: "utf8" });
