import { spawn } from "node:child_process";
import { createInterface } from "node:readline";

/**
 * Windows are real wherever that is possible: on the screen that there is, else on a virtual one. Without either the
 * application runs headless. Returns what ends the virtual display.
 */
export async function provideDisplay(): Promise<() => void> {
  if (process.platform !== "linux" || process.env.DISPLAY || process.env.WAYLAND_DISPLAY) return () => {};
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1920x1200x24", "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  const display = await new Promise<string | undefined>((resolve) => {
    server.once("error", () => resolve(undefined));
    server.once("exit", () => resolve(undefined));
    createInterface(server.stdio[3] as NodeJS.ReadableStream).once("line", resolve);
  });
  if (display === undefined) return () => {};
  process.env.DISPLAY = `:${display}`;
  return () => void server.kill();
}
