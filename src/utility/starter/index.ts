/**
 * What the system starts of an installed release, whichever version runs. It stays as it is when versions come and go, so
 * it knows no more of them than where their program lies.
 */
import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { onTrial, openInstallation } from "@riziro/session-store/installation";

/** By then the slowest machine has shown a window. */
const TRIAL_MS = 90_000;
const BACK_ARGUMENT = "--previous";

const installation = openInstallation(import.meta.dirname);
const args = process.argv.slice(2);

if (args[0] === BACK_ARGUMENT) {
  args.shift();
  goBack();
}
const { next } = installation.choice();
if (next) await tryOut(next);
become(installation.choice().current);

/** The person wants the version before. */
function goBack(): void {
  const { current, previous } = installation.choice();
  const reason = !previous
    ? "没有可以返回的版本。"
    : formatOf(previous) < formatOf(current)
      ? `v${previous} 读不了 v${current} 保存的数据，不能返回。`
      : undefined;
  if (!previous || reason) {
    console.error(reason);
    process.exit(1);
  }
  installation.choose({ current: previous, previous: current, left: current });
  console.info(`已返回 v${previous}。`);
}

function formatOf(version: string): number {
  const release = readFileSync(join(installation.folderOf(version), "release.json"), "utf8");
  return (JSON.parse(release) as { dataFormat: number }).dataFormat;
}

/** Returns when the new version has failed, and the one before takes its place. */
async function tryOut(version: string): Promise<void> {
  const before = installation.choice();
  installation.choose(onTrial(before, version));
  const [program, ...rest] = commandOf(version);
  const child = spawn(program!, rest, { stdio: "inherit" });
  for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, () => child.kill(signal));
  // A terminal tells it too.
  process.on("SIGINT", () => {});
  const isProven = () => installation.choice().current === version;
  const patience = setTimeout(() => isProven() || child.kill("SIGKILL"), TRIAL_MS);
  const code = await new Promise<number>((resolve) => {
    child.once("error", () => resolve(1));
    child.once("exit", (exitCode) => resolve(exitCode ?? 1));
  });
  clearTimeout(patience);
  // It ended in order before anybody could see it: another one runs, or the person has quit at once.
  if (code === 0 && !isProven()) installation.choose(before);
  if (code === 0 || isProven()) process.exit(code);
  console.error(`v${version} 没有能够启动，改为启动 v${before.current}。`);
}

function commandOf(version: string): string[] {
  const folder = installation.folderOf(version);
  const node = join(folder, "bin", process.platform === "win32" ? "node.exe" : "node");
  return [node, join(folder, "dist/main/index.js"), ...args];
}

/** Nothing of the starter is left, where the system can do that. */
function become(version: string): void {
  const [program, ...rest] = commandOf(version);
  if (process.platform !== "win32") process.execve!(program!, [program!, ...rest], process.env);
  const child = spawn(program!, rest, { stdio: "inherit" });
  child.once("exit", (code) => process.exit(code ?? 1));
}
