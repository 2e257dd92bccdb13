import { spawn, type ChildProcess } from "node:child_process";
import type { Socket } from "node:net";
import { createInterface } from "node:readline";
import { ownProcess } from "./own-process";

const programs: ChildProcess[] = [];

/**
 * Windows are real wherever that is possible: on the screen that there is, else on a virtual one with a small window
 * manager, until `endDisplay` or the end of this process. Without either the application runs headless.
 */
export async function provideDisplay(): Promise<void> {
  if (process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return;
  const display = await startDisplay();
  if (!display) return;
  process.env.DISPLAY = display;
  // No graphics hardware is behind it. The browser would start drivers that imitate some, and then not use them.
  process.env.LIBGL_DRIVERS_PATH = "/nowhere";
}

/** A screen of its own, for tests of what only one program on a screen can have: the focus, and the system's keys. */
export async function startDisplay(): Promise<string | undefined> {
  const screen = start("Xvfb", ["-displayfd", "1", "-screen", "0", "1920x1200x24", "-nolisten", "tcp"]);
  const number = await screen.firstLine;
  if (number === undefined) return undefined;
  const display = `:${number}`;
  const manager = start("openbox", ["--sm-disable", "--startup", "echo ready"], { DISPLAY: display });
  return (await manager.firstLine) ? display : undefined;
}

export function endDisplay(): void {
  if (programs.length > 0) delete process.env.DISPLAY;
  for (const program of programs.splice(0)) program.kill();
}

function start(command: string, args: string[], environment = {}): { firstLine: Promise<string | undefined> } {
  const program = ownProcess(
    spawn(command, args, { env: { ...process.env, ...environment }, stdio: ["ignore", "pipe", "ignore"] }),
  );
  programs.push(program);
  // It serves this process and does not keep it alive.
  const stopWaiting = () => {
    program.unref();
    (program.stdout as Socket).unref();
  };
  /** Undefined when the program is missing or ends without a word. */
  const firstLine = new Promise<string | undefined>((resolve) => {
    program.once("error", () => resolve(undefined));
    program.once("exit", () => resolve(undefined));
    createInterface(program.stdout).once("line", resolve);
  }).finally(stopWaiting);
  return { firstLine };
}
