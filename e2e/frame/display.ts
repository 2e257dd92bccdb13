import { spawn, type ChildProcess } from "node:child_process";
import { createInterface } from "node:readline";

/**
 * Windows are real wherever that is possible: on the screen that there is, else on a virtual one with a small window
 * manager. Without either the application runs headless. Returns what ends the virtual screen.
 */
export async function provideDisplay(): Promise<() => void> {
  if (process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return () => {};
  const screen = spawn("Xvfb", ["-displayfd", "1", "-screen", "0", "1920x1200x24", "-nolisten", "tcp"], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  const display = await firstLine(screen);
  if (!display) return () => {};
  const manager = spawn("openbox", ["--sm-disable", "--startup", "echo ready"], {
    env: { ...process.env, DISPLAY: `:${display}` },
    stdio: ["ignore", "pipe", "ignore"],
  });
  const end = () => {
    manager.kill();
    screen.kill();
  };
  if (await firstLine(manager)) process.env.DISPLAY = `:${display}`;
  else end();
  return end;
}

/** Undefined when the program is missing or ends without a word. */
function firstLine(program: ChildProcess): Promise<string | undefined> {
  return new Promise((resolve) => {
    program.once("error", () => resolve(undefined));
    program.once("exit", () => resolve(undefined));
    createInterface(program.stdout!).once("line", resolve);
  });
}
