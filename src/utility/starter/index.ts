/**
 * What the system starts of an installed release, whichever version runs. It stays as it is when versions come and go, so
 * it knows no more of them than where their program lies.
 */
import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import {
  onTrial,
  openInstallation,
  wayBack,
  WINDOWLESS_PROGRAM,
  type TrialNews,
  type VersionChoice,
} from "@riziro/storage/installation";

/** By then the slowest machine has shown a window. */
const TRIAL_MS = 90_000;
const BACK_ARGUMENT = "--previous";

/** Windows started it for a link, a file or a login. What it starts itself would open a console, unless that is hidden. */
const isWindowless = basename(process.execPath) === WINDOWLESS_PROGRAM;
const stream = isWindowless ? "ignore" : "inherit";

const installation = openInstallation(import.meta.dirname);
const args = process.argv.slice(2);

if (args[0] === BACK_ARGUMENT) {
  args.shift();
  goBack();
}
const before = installation.choice();
if (before.next) await tryOut(before.next);
become(installation.choice().current);

/** A disk that takes nothing is no reason not to start. */
function note(choice: VersionChoice): void {
  try {
    installation.choose(choice);
  } catch (error) {
    console.error(error);
  }
}

/** The person wants the version before. */
function goBack(): void {
  const { current } = installation.choice();
  const back = wayBack(installation.choice());
  const reason = !back
    ? "没有可以返回的版本。"
    : formatOf(back.current) < formatOf(current)
      ? `v${back.current} 读不了 v${current} 保存的数据，不能返回。`
      : undefined;
  if (!back || reason) {
    console.error(reason);
    process.exit(1);
  }
  installation.choose(back);
  console.info(`已返回 v${back.current}。如果 Riziro 还开着，请退出后重新启动。`);
}

function formatOf(version: string): number {
  const release = readFileSync(join(installation.folderOf(version), "release.json"), "utf8");
  return (JSON.parse(release) as { dataFormat: number }).dataFormat;
}

/** Returns when the new version has failed, and the one before takes its place. */
async function tryOut(version: string): Promise<void> {
  const [program, ...rest] = commandOf(version);
  const child = spawn(program!, rest, { stdio: [stream, stream, stream, "ipc"], windowsHide: isWindowless });
  for (const signal of ["SIGTERM", "SIGHUP"] as const) process.on(signal, () => child.kill(signal));
  // A terminal tells it too.
  process.on("SIGINT", () => {});
  const patience = setTimeout(() => child.kill("SIGKILL"), TRIAL_MS);
  let news: TrialNews | undefined;
  child.on("message", (told: TrialNews) => {
    news = told;
    clearTimeout(patience);
  });
  const code = await new Promise<number>((resolve) => {
    child.once("error", () => resolve(1));
    // All that it has told has come by then.
    child.once("close", (exitCode) => resolve(exitCode ?? 1));
  });
  clearTimeout(patience);
  if (news) process.exit(code);
  const { next, failed } = installation.choice();
  // Closed before it was seen: the person was quick, or there was nothing to see.
  const isTriedAgain = code === 0 && !before.isLastTry;
  // Otherwise the person has gone back meanwhile.
  if (next === version || failed === version) {
    note(isTriedAgain ? { ...before, isLastTry: true } : onTrial(before, version));
  }
  if (code === 0) process.exit();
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
  const child = spawn(program!, rest, { stdio: stream, windowsHide: isWindowless });
  child.once("exit", (code) => process.exit(code ?? 1));
}
