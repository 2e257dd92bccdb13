/*
 * Checks which shell is chosen for a given platform and environment, and how sizes are brought
 * into range. The choice gets its surroundings as arguments, so the rows for Windows, macOS and
 * Linux run on any machine.
 */
import { expect, test } from "vitest";
import { resolveDefaultShell } from "./shell";
import { normalizeDimension } from "./terminals";

const powershell = "D:\\Win\\System32\\WindowsPowerShell\\v1.0\\powershell.exe";

// In a row stand the platform, the environment, the files that can be run, and program, arguments
// and title joined by spaces.
test.each([
  ["win32", { SystemRoot: "D:\\Win", ComSpec: "D:\\cmd.exe" }, [powershell], `${powershell} -NoLogo PowerShell`],
  ["win32", { ComSpec: "D:\\cmd.exe" }, [], "D:\\cmd.exe Command Prompt"],
  ["win32", {}, [], "cmd.exe Command Prompt"],
  ["darwin", { SHELL: "/opt/fish" }, ["/opt/fish"], "/opt/fish -l fish"],
  ["darwin", { SHELL: "/opt/gone" }, [], "/bin/zsh -l zsh"],
  ["linux", {}, [], "/bin/bash -l bash"],
] as const)("on %s with %o the shell is the person's", (platform, env, executable, expected) => {
  const isExecutable = (file: string) => (executable as readonly string[]).includes(file);
  const { program, args, title } = resolveDefaultShell({ platform, env, isExecutable });
  expect([program, ...args, title].join(" ")).toBe(expected);
});

// 2.9 is rounded down to 2 and 10,000 is cut to 500; what is no finite number becomes 1.
test("a size is always one that a terminal can have", () => {
  expect([0, -3, 2.9, 10_000, undefined, Infinity].map(normalizeDimension)).toEqual([1, 1, 2, 500, 1, 1]);
});
