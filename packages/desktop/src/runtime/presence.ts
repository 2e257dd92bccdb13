import type { Release } from "./release";
import type { DesktopWindow } from "./windows";

export type MenuItem =
  | "separator"
  | {
      readonly label: string;
      /** An entry that does nothing and has no entries of its own is only read. */
      run?(): void;
      readonly items?: readonly MenuItem[];
    };

export interface TrayOptions {
  title: string;
  /** Asked again whenever the menu opens. */
  menu(): readonly MenuItem[];
  onActivate(): void;
}

export interface Tray {
  /** The menu has changed. Panels measure it before they open it, so a menu that grows while it opens is cut. */
  renew(): void;
  hide: Release;
}

export type PowerEvent = "resumed" | "locked" | "unlocked";

/** How the application is there while no window of it is in front. */
export interface Presence {
  /** Shows an icon among the system's status icons until it is hidden. Rejects where the system has none. */
  showTray(options: TrayOptions): Promise<Tray>;
  /**
   * Runs something whenever these keys are pressed, whatever program is in front. The keys read like "Ctrl+Shift+P".
   * Resolves with undefined when another program has them.
   */
  registerShortcut(keys: string, run: () => void): Promise<Release | undefined>;
  onPower(listener: (event: PowerEvent) => void): Release;
  /** The machine is in another time zone now, and this process reckons with that. */
  onTimeZone(listener: () => void): Release;
  /** The system does not fall asleep by itself until this is released. The screen may go dark. */
  keepAwake(): Release;
}

/** Plain text, both. */
export interface Notice {
  readonly title: string;
  readonly body: string;
}

export type NoticeEnd = "clicked" | "closed";

export interface Notices {
  /**
   * Shows a silent notice of the system on behalf of a window. Resolves when it has gone, which may be never. `withdrawn`
   * takes it off the screen.
   */
  show(window: DesktopWindow, notice: Notice, withdrawn?: AbortSignal): Promise<NoticeEnd>;
}

export interface Appearance {
  /** The system prefers dark colours. */
  readonly isDark: boolean;
  onChanged(listener: (isDark: boolean) => void): Release;
}
