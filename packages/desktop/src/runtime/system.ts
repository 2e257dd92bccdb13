import type { DesktopWindow } from "./windows";

export interface FileFilter {
  name: string;
  extensions: string[];
}

export interface Dialogs {
  /** Absolute paths; empty when the user cancelled. */
  openFiles(options: {
    window?: DesktopWindow;
    title?: string;
    startIn?: string;
    filters?: FileFilter[];
    multiple?: boolean;
    directories?: boolean;
    /** Nobody needs the answer any more. Where the system lets us, the dialog closes. */
    signal?: AbortSignal;
  }): Promise<string[]>;
  saveFile(options: {
    window?: DesktopWindow;
    title?: string;
    suggestedPath?: string;
    filters?: FileFilter[];
  }): Promise<string | undefined>;
  /** Shows a message and resolves with the index of the chosen button. Works without any window of ours. */
  showMessage(options: {
    window?: DesktopWindow;
    kind: "info" | "warning" | "error";
    title: string;
    text: string;
    /** At most three; one button "确定" when absent. */
    buttons?: readonly string[];
    /** Index of the button that Enter chooses; the first one when absent. */
    defaultButton?: number;
    /** Index that stands for closing the box without a choice; the last one when absent. */
    cancelButton?: number;
    /** Index that stands for a box that could not be shown; `cancelButton` when absent. */
    unshownButton?: number;
  }): Promise<number>;
}

export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  /** PNG bytes. */
  writeImage(png: Uint8Array): Promise<void>;
}

/** The operating system's keychain. Synchronous, because secrets are read while records are formed. */
export interface SecureStorage {
  isAvailable(): boolean;
  /** A sentence for the person, with what helps; undefined when it is available. */
  whyUnavailable(): string | undefined;
  /** The keychain is not available yet: it is slow, or waits to be unlocked. Nothing is lost. */
  isWaiting(): boolean;
  encrypt(text: string): Uint8Array;
  decrypt(bytes: Uint8Array): string;
}

export interface DefaultApplication {
  name: string;
  appPath: string;
  iconDataUrl?: string;
}

export interface TextEditor {
  name: string;
  appPath: string;
}

export interface SystemServices {
  /** Opens http, https and mailto addresses in the system's browser or mail program; refuses all others. */
  openExternal(address: string): Promise<void>;
  /** Opens a file with its default program. The caller has checked the path. */
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  /** Rejects where there is no trash: it never deletes for good instead. */
  moveToTrash(path: string): Promise<void>;
  /** Well-known editors for text that this machine has. */
  installedEditors(): Promise<TextEditor[]>;
  /** A program is only text there, and does not run. */
  openInEditor(editor: TextEditor, path: string): Promise<void>;
  /** The program that `openPath` would start. */
  defaultApplicationFor(path: string): Promise<DefaultApplication | undefined>;
  /** The names of the programs that keep a file from being changed; none on systems where no program does that. */
  programsHolding(path: string): Promise<string[]>;
  /**
   * Calls back when the person wants to take out a disk with one of these folders: on some systems whoever watches them
   * has to let go first. Folders can be named again.
   */
  followDisksOf(folders: readonly string[], letGo: () => void): void;
  opensAtLogin(): Promise<boolean>;
  setOpensAtLogin(enabled: boolean): Promise<void>;
  /** Puts Riziro among the system's programs, which then also brings it the links that begin with `riziro://`. */
  installLauncher(): Promise<void>;
  /**
   * Puts text where the person is writing, in whatever program that is. The clipboard is theirs, and afterwards as it was.
   * Rejects when nobody has taken the text.
   */
  pasteText(text: string): Promise<void>;
  /** Whether the system lets programs like ours hear the microphone. Where only the browser is told, it says so itself. */
  microphoneAccess(): Promise<"granted" | "denied">;
  /** Shows a number at the application's icon in the dock or taskbar; 0 shows none. */
  showBadge(count: number): Promise<void>;
}
