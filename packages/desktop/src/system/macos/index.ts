/*
 * Gathers the macOS parts into the one object that the rest of the program works with, and opens
 * addresses, files and folders with the system's `open` command.
 */
import { runProcess } from "../../processes";
import type { OperatingSystem } from "../operating-system";
import { macosClipboard } from "./clipboard";
import { macosDialogs } from "./dialogs";
import { defaultApplicationFor, moveToTrash } from "./files";
import { macosKeychain } from "./keychain";
import { launchAgent } from "./launch-agent";
import { pasteText } from "./paste";

export function createMacos(): OperatingSystem {
  return {
    dialogs: macosDialogs,
    clipboard: macosClipboard,
    keychain: macosKeychain,
    openAddress: (address) => open(address),
    openPath: (path) => open(path),
    // `-R` shows the file marked in its folder instead of opening it.
    showInFolder: (path) => open("-R", path),
    moveToTrash,
    defaultApplicationFor,
    programsHolding: async () => [],
    pasteText,
    loginItem: launchAgent,
    whyUnavailable: () => undefined,
  };
}

async function open(...args: string[]): Promise<void> {
  // `open` returns once it has handed over its argument, so the limit does not cut short the
  // program it starts.
  const { exitCode } = await runProcess("open", args, { timeoutMs: 10_000 });
  if (exitCode !== 0) throw new Error("系统没有能打开它的程序");
}
