import type { ArgumentsOf, PushName } from "@riziro/shared/messages";
import type { Release } from "./release";

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface WindowOptions {
  /** Address of one of our own pages, as `schemes.addressOf` forms it. */
  address: string;
  /** May be worked out from the displays' work areas, which nobody knows before the first window exists. */
  bounds?: Rectangle | { width: number; height: number } | ((workAreas: readonly Rectangle[]) => Rectangle);
  /** The application ends although this window is still there. */
  isPopup?: boolean;
  /** The window comes up behind the person's work, and smaller than a sight where the system can do that. */
  isQuiet?: boolean;
}

export interface PopupOptions {
  address: string;
  /** Where it goes, on the display that the pointer is on. */
  place(workArea: Rectangle): Rectangle;
  /** The person goes on working where they are. Where no system can do that, it takes the focus like any window. */
  leavesFocus?: boolean;
  manner?: PopupManner;
}

/** How it stands among other windows. Where a system cannot do that it is a window like any. */
export interface PopupManner {
  hasFrame?: boolean;
  /** Other windows may cover it. */
  isOrdinary?: boolean;
  /** The window stands in the lists of windows. */
  isListed?: boolean;
  isOnEveryDesktop?: boolean;
  /** How small and how large the person can make it. */
  sizes?: { smallest: Size; largest: Size };
}

type Size = Pick<Rectangle, "width" | "height">;

/** A small window without a frame, above all others, that is called up again and again. It keeps no application alive. */
export interface Popup {
  readonly isShown: boolean;
  /** Opens it ahead, hidden. Undefined where a system cannot hide windows: then it waits for `show`. */
  prepare(): Promise<DesktopWindow | undefined>;
  /** Resolves with its window when it is there, in front. */
  show(): Promise<DesktopWindow>;
  /** Where a system cannot hide windows it closes, and the next call opens it anew. */
  hide(): Promise<void>;
  /** With `leavesFocus`: not every system can keep the keys from it, so whoever types for the person hides it before. */
  readonly mayHaveKeys: boolean;
  /** Clicks go to what lies below it, until they are to come back. Resolves with whether this system can do that. */
  letClicksThrough(isLetting: boolean): Promise<boolean>;
  close(): Promise<void>;
}

export interface Windows {
  createPopup(options: PopupOptions): Popup;
  /**
   * Resolves when the window exists; its page may still be loading. Rejects with a `WindowClosedError` when the user
   * has closed it by then.
   */
  open(options: WindowOptions): Promise<DesktopWindow>;
  all(): readonly DesktopWindow[];
  /** Work areas of the displays, the primary one first. Empty while no window is open. */
  workAreas(): Promise<readonly Rectangle[]>;
}

export interface WindowState {
  /** Place and size while neither maximised, minimised nor in full screen. */
  normalBounds: Rectangle;
  isMaximized: boolean;
  isMinimized: boolean;
  isFullScreen: boolean;
}

export interface WindowEvents {
  /** The user or `close()` asks the window to close. The page lives until every listener has finished. */
  "close-requested": (request: { prevent(): void }) => void | Promise<void>;
  closed: () => void;
  /** Bounds or state changed. */
  changed: (state: WindowState) => void;
  focused: () => void;
  "title-changed": (title: string) => void;
  /** The page's document has loaded, at first and after every reload. */
  loaded: () => void;
  /** The page tried to leave its address or to open another window. Neither ever happens. */
  "navigation-refused": (address: string) => void;
  /** The user has clicked a link that leads out of a foreign page in a frame. The page stays; it may have made up the link. */
  "framed-link": (address: string) => void;
  /** A line that the page wrote to its console. */
  console: (line: ConsoleLine) => void;
  /** The page's process is gone. */
  crashed: (reason: string) => void;
  /** The page says that it cannot show itself: a part of it is missing or fails. */
  broken: () => void;
}

export interface ConsoleLine {
  level: "verbose" | "info" | "warning" | "error";
  text: string;
  source: string;
  line: number;
}

export interface DesktopWindow {
  /** Stays the same for the life of the window, also over reloads. */
  readonly id: string;
  readonly isClosed: boolean;
  readonly title: string;
  /** The last known state; `changed` tells of every new one. */
  readonly state: WindowState;
  readonly isFocused: boolean;
  /**
   * When somebody has come to it, or used keys or pointer there: within a few seconds. A window keeps the focus of who
   * has left.
   */
  readonly lastInputAt: number;
  on<Event extends keyof WindowEvents>(event: Event, listener: WindowEvents[Event]): Release;

  // These reject with a `WindowClosedError` once the window is closed, or closes before they are done.
  /** A side that is left out stays as it is. */
  setBounds(bounds: Partial<Rectangle>): Promise<void>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  setFullScreen(fullScreen: boolean): Promise<void>;
  /** Back from minimised, maximised or full screen to the normal bounds. */
  restore(): Promise<void>;
  /** Brings the window to the front, restored when it was minimised. */
  focus(): Promise<void>;
  reload(): Promise<void>;
  /** Asks the window to close: `close-requested` decides. */
  close(): void;
  /** Closes without asking. */
  destroy(): Promise<void>;

  /** Sends to this window's page; a page that is still loading gets it afterwards, a closed window never. */
  send<Name extends PushName>(name: Name, ...payload: ArgumentsOf<Name>): void;
}
