/**
 * Tests also run under Wine, which is no whole Windows. What it lacks stands here, so that a test can say that it needs it.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const isWine = process.platform === "win32" && existsSync("C:\\windows\\system32\\winecfg.exe");

/** Links are made, and then taken for what they lead to. */
export const knowsLinks = !isWine;
/** A file counts as born when it was last written. */
export const knowsBirthTimes = !isWine;
/** Whoever watches a folder hears of what lies in it, and nothing of what lies deeper. */
export const watchesTrees = !isWine;
/** Ports are listed, without whoever listens there. */
export const tellsWhoListens = !isWine;
/** Claude's program ends at its start. */
export const runsClaude = !isWine;
/** The `tar` that unpacks updates is missing. */
export const hasTar = !isWine;

/** Every file that is opened costs ten times as much: the first turn of an agent loads some thousands. */
export const slowness = isWine ? 10 : 1;

const LED_SHELL = `const pty = require("@lydell/node-pty");
const { spawn } = pty;
pty.spawn = (_, __, options) => spawn("cmd.exe", ["/d", "/c", "cmd.exe /d <CONIN$ >CONOUT$ 2>&1"], options);`;

/**
 * Variables for the program of the terminals. PowerShell is an empty shell there, and the other one has to be led to its
 * console. `folder` lies in the project.
 */
export function consoleShell(folder: string): Record<string, string> {
  if (!isWine) return {};
  const program = join(folder, "led-shell.cjs");
  writeFileSync(program, LED_SHELL);
  return { NODE_OPTIONS: `${process.env.NODE_OPTIONS} --require=${program.replaceAll("\\", "/")}` };
}
