/*
 * Gathers the Windows implementations into one OperatingSystem object. Building it starts no work
 * by itself: the members are references to imported functions and objects, which act when a caller
 * uses them. Addresses and paths share openTarget.
 */
import type { OperatingSystem } from "../operating-system";
import { windowsClipboard } from "./clipboard";
import { dataProtection } from "./data-protection";
import { followDisksOf } from "./desk/disks";
import { registerShortcut } from "./desk/shortcuts";
import { showTray } from "./desk/tray";
import { windowsDialogs } from "./dialogs";
import { defaultApplicationFor, moveToTrash, programsHolding } from "./files";
import { claimWindows, installLauncher } from "./launcher";
import { microphoneAccess } from "./microphone";
import { openTarget, showInFolder } from "./open";
import { pasteText } from "./paste";
import { runKey } from "./run-key";

export function createWindows(): OperatingSystem {
  return {
    dialogs: windowsDialogs,
    clipboard: windowsClipboard,
    keychain: dataProtection,
    openAddress: openTarget,
    openPath: openTarget,
    showInFolder,
    moveToTrash,
    defaultApplicationFor,
    programsHolding,
    followDisksOf,
    pasteText,
    showTray,
    registerShortcut,
    microphoneAccess,
    loginItem: runKey,
    installLauncher,
    claimWindows,
    // Undefined stands for no reason to report, so this implementation never declares itself
    // unavailable.
    whyUnavailable: () => undefined,
  };
}
