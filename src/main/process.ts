/** How the host process itself behaves, whatever features it has. */
import { access } from "node:fs";
import { noteOwnServers } from "./own-ports";
import { nameSourcesInStacks } from "./source-places";
import { nameTimeZone } from "./time-zone";

/** Before anything else runs. */
export function prepareProcess(): void {
  takeThreads();
  nameTimeZone();
  nameSourcesInStacks();
  noteOwnServers();
  // A terminal that was closed, or a full disk behind a redirection, must not end the program. To raise such an error
  // again would only write it to the same broken stream.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
  // Unheard, this signal opens the debugger to every user of the machine, and an agent's shell can send it.
  if (process.platform !== "win32") process.on("SIGUSR1", () => {});
  // Credentials of the user's shell must not decide which account an agent works with.
  for (const name of Object.keys(process.env)) if (name.startsWith("ANTHROPIC_")) delete process.env[name];

  process.on("unhandledRejection", (reason) => console.error("[主进程] 未处理的异步错误:", reason));
  process.on("uncaughtException", (error) => console.error("[主进程] 未捕获的错误:", error));
}

/**
 * The system looks up names in half of these threads. With the usual four, two names of a web page that nobody knows keep
 * every other connection waiting. On Windows only who starts the process could say so.
 */
function takeThreads(): void {
  if (process.env.UV_THREADPOOL_SIZE) return;
  process.env.UV_THREADPOOL_SIZE = "16";
  // The threads begin with the first work. The programs that we start choose for themselves.
  access(process.execPath, () => {});
  delete process.env.UV_THREADPOOL_SIZE;
}

/** Ctrl+C, a closed terminal and a shutdown of the system all ask for the ordered quit. */
export function quitOnSignals(quit: () => void): void {
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);
}
