/**
 * What the application asks of a desktop. Features know only these types: `chromium/` answers them with the
 * browser that the machine has, `memory/` with plain objects for unit tests.
 */
import type { HiddenPages } from "./hidden-pages";
import type { PageMessages } from "./page-messages";
import type { PageSchemes } from "./page-schemes";
import type { Appearance, Notices, Presence } from "./presence";
import type { Release } from "./release";
import type { Clipboard, Dialogs, SecureStorage, SystemServices } from "./system";
import type { WebPages } from "./web-pages";
import type { Windows } from "./windows";

export type * from "./hidden-pages";
export type * from "./page-messages";
export type * from "./page-schemes";
export type * from "./presence";
export type { Release } from "./release";
export type * from "./system";
export type * from "./web-pages";
export type * from "./windows";

export interface DesktopRuntime {
  readonly application: Application;
  readonly windows: Windows;
  readonly hiddenPages: HiddenPages;
  readonly webPages: WebPages;
  readonly messages: PageMessages;
  readonly schemes: PageSchemes;
  readonly dialogs: Dialogs;
  readonly clipboard: Clipboard;
  readonly secureStorage: SecureStorage;
  readonly system: SystemServices;
  readonly notices: Notices;
  readonly presence: Presence;
  readonly appearance: Appearance;
  /** The browser's own table of what it draws with the hardware: feature name to "enabled", "disabled_software" … */
  graphicsFeatures(): Promise<Readonly<Record<string, string>>>;
  /** Undefined when this desktop has the ability, otherwise a sentence that says why it is missing. */
  whyUnavailable(ability: Ability): string | undefined;
}

/** Abilities that some systems lack. Using a missing one throws an `UnavailableError` with the same sentence. */
export type Ability =
  | "visible-windows"
  | "hidden-windows"
  | "minimum-window-size"
  | "window-icon"
  | "file-dialogs"
  | "clipboard"
  | "clipboard-images"
  | "secure-storage"
  | "open-at-login"
  | "link-scheme"
  | "tray"
  | "badge"
  | "application-menu"
  | "global-shortcuts"
  | "paste-text"
  | "power-events";

export class UnavailableError extends Error {
  constructor(
    readonly ability: Ability,
    message: string,
  ) {
    super(message);
    this.name = "UnavailableError";
  }
}

/** The window closed before or while it was asked to do something. Nothing is wrong with that. */
export class WindowClosedError extends Error {
  constructor() {
    super("窗口已关闭");
    this.name = "WindowClosedError";
  }
}

export interface Application {
  /** Asks for the end of the application: `onQuitRequested` first, then every window closes, then `onEnded`. */
  quit(): void;
  /** A listener may cancel this quit and ask for it again later. */
  onQuitRequested(listener: (quit: { cancel(): void }) => void): Release;
  /** A page holds something that it could not save, and has said so to the person. The application stays. */
  onQuitRefused(listener: () => void): Release;
  /** The browser is gone and nothing of the runtime is left; the host ends its process now. */
  onEnded(listener: () => void): Release;
  onAllWindowsClosed(listener: () => void): Release;
  /** What the person asks of the program itself, where the system has a way of its own for that: macOS' Dock and Cmd+Q. */
  onCommand(listener: (command: ApplicationCommand) => void): Release;
}

export type ApplicationCommand = "show" | "quit";
