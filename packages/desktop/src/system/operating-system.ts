import type { Ability, Clipboard, Dialogs, Presence, SystemServices, Tray, TrayOptions } from "../runtime";
import type { Keychain } from "./keychain";

/** What each operating system answers with programs of its own. */
export interface OperatingSystem extends Pick<
  SystemServices,
  "moveToTrash" | "defaultApplicationFor" | "programsHolding"
> {
  dialogs: Dialogs;
  clipboard: Clipboard;
  keychain: Keychain;
  /** The address has been checked and is in its normal form. */
  openAddress(address: string): Promise<void>;
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  loginItem: LoginItem;
  showBadge?(count: number): Promise<void>;
  pasteText: SystemServices["pasteText"];
  /** Absent where only the browser is told whether it may listen. */
  microphoneAccess?: SystemServices["microphoneAccess"];
  showTray?(options: TrayOptions): Promise<Tray>;
  registerShortcut?: Presence["registerShortcut"];
  /** Undefined where a program of ours cannot be one of the system's. */
  installLauncher?(startCommand: readonly string[]): Promise<void>;
  followDisksOf?(folders: readonly string[], letGo: () => void): Promise<void>;
  /** Where the taskbar takes our windows for the browser's. */
  claimWindows?(startCommand: readonly string[]): Promise<void>;
  whyUnavailable(ability: Ability): string | undefined;
}

export interface LoginItem {
  isSet(): Promise<boolean>;
  /** The program with its arguments that starts at login. */
  set(startCommand: readonly string[]): Promise<void>;
  clear(): Promise<void>;
}
