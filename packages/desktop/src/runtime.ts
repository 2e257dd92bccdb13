/**
 * What the application asks of a desktop. Features know only these types: `chromium/` answers them with the
 * browser that the machine has, `memory/` with plain objects for unit tests.
 */
import type {
  AnswerOf,
  ArgumentsOf,
  MessageCatalog,
  MessageName,
  NoticeName,
  PushName,
  RequestName,
  SynchronousName,
} from "@riziro/shared/messages";
import type { WebPages } from "./web-pages";

/** Ends what the call that returned it began. Calling it again does nothing. */
export type Release = () => void;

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

export interface HiddenPages {
  /** Opens a page that nobody sees, to take pictures of it. Rejects with a `WindowClosedError` when it is gone by then. */
  open(options: HiddenPageOptions): Promise<HiddenPage>;
}

export interface HiddenPageOptions {
  /** One of our own pages, as `schemes.addressOf` forms it; or a whole HTML document, in which no script ever runs. */
  content: { address: string } | { document: string };
  view: PageView;
  /** Closes the page, also while it is still loading. */
  signal?: AbortSignal;
}

/** How much of a page is laid out at once. */
export interface PageView {
  width: number;
  height: number;
  /** Dots of the picture for each pixel of the page; 1 when absent. */
  scale?: number;
}

/**
 * A page that nobody sees. It reaches our own addresses and nothing else, and knows nothing of the person: it runs in a
 * browser apart, which is there only as long as such pages are open.
 */
export interface HiddenPage {
  readonly id: string;
  readonly isClosed: boolean;
  /** The page was closed, or its browser is gone. */
  onClosed(listener: () => void): Release;
  send<Name extends PushName>(name: Name, ...payload: ArgumentsOf<Name>): void;

  // These reject with a `WindowClosedError` once the page is closed.
  setView(view: PageView): Promise<void>;
  /** How high all of it is, as soon as its fonts and pictures are there or the time is up. */
  contentHeight(patienceMs: number): Promise<number>;
  /** A picture of what is in view, or of an area of the whole page. */
  capture(picture: { format: "png" | "jpeg"; quality?: number; area?: Rectangle }): Promise<Uint8Array>;
  close(): void;
}

/** Who sent a message: always the main frame of one of our own pages. */
export interface PageRequest {
  readonly window: DesktopWindow;
}

export interface HiddenPageRequest {
  readonly page: HiddenPage;
}

/** Some messages come from hidden pages alone. Of all others these may send only what is for every page. */
type RequestFor<Name extends MessageName> = {
  app: PageRequest;
  "agent-preview": HiddenPageRequest;
  "any-page": PageRequest | HiddenPageRequest;
}[MessageCatalog[Name]["sender"]];

/** Whether a page may send this message with these arguments. */
export type PageCheck = (name: string, args: readonly unknown[]) => boolean;

/** Whether the page of this window may be told it. */
export type PushCheck = (windowId: string, name: PushName, payload: readonly unknown[]) => boolean;

export interface PageMessages {
  /** Each name has exactly one handler; a second one is a programming error and throws. */
  handle<Name extends RequestName>(
    name: Name,
    handler: (request: RequestFor<Name>, ...args: ArgumentsOf<Name>) => AnswerOf<Name> | Promise<AnswerOf<Name>>,
  ): Release;
  handleSync<Name extends SynchronousName>(
    name: Name,
    handler: (request: RequestFor<Name>, ...args: ArgumentsOf<Name>) => AnswerOf<Name>,
  ): Release;
  onNotice<Name extends NoticeName>(
    name: Name,
    listener: (request: RequestFor<Name>, ...args: ArgumentsOf<Name>) => void,
  ): Release;
  /** Sends to the page of every open window, or to all but one. */
  sendToAll<Name extends PushName>(name: Name, ...payload: ArgumentsOf<Name>): void;
  sendToOthers<Name extends PushName>(except: DesktopWindow, name: Name, ...payload: ArgumentsOf<Name>): void;
  /** From now on the page of this window may send only what passes the check. */
  limit(window: DesktopWindow, mayAsk: PageCheck): void;
  /** From now on a window hears only the pushes that pass the check. A later check takes the place of this one. */
  tellOnly(mayHear: PushCheck): void;
  /** Names that have a handler or listener. */
  handledNames(): readonly string[];
}

/**
 * A scheme is one site of its own: its pages share no cookies with those of another. The rest of the code says
 * "riziro-file"; only `addressOf` knows how it is served.
 */
export type PageScheme =
  | "app"
  | "riziro-file"
  | "riziro-online-file"
  | "riziro-skin"
  | "riziro-visualization"
  | "riziro-plugin"
  | "riziro-browser-dialog";

export interface SchemeRequest {
  readonly method: "GET" | "HEAD";
  /** Host part of the scheme's own address, for example the skin id in "riziro-skin://<skin id>/<path>". */
  readonly host: string;
  /** Decoded path without the leading slash. */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly range: string | undefined;
}

export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array | NodeJS.ReadableStream;
}

export interface PageSchemes {
  serve(scheme: PageScheme, answer: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>): Release;
  /** The address under which a page loads it. The same at every start. */
  addressOf(scheme: PageScheme, path: string, host?: string): string;
  /** What a content policy names to let a page load every address of the scheme. */
  policySourceOf(scheme: PageScheme): string;
  /** How pages of the web reach them, when their own proxy wants that. */
  routeTo(...schemes: PageScheme[]): SchemeRoute;
}

export interface SchemeRoute {
  /** A proxy on this machine that knows our addresses and no others. */
  readonly proxyAddress: string;
  /** Whether the host belongs to the scheme. */
  serves(hostName: string): boolean;
}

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
