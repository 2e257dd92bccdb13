/**
 * Pages of the web. Browsers out of sight draw them, one for each profile, and never meet the browser of our windows. A
 * window shows such a page with the `WebView` of its own page: it gets pictures and sends back what the person does.
 */
import type { DevToolsEvent, DevToolsSession } from "../devtools";
import type { Release } from "./release";

export interface WebPages {
  /** Opens an empty page. Rejects with a `WindowClosedError` when it is gone by then. */
  open(options: WebPageOptions): Promise<WebPage>;
  /** The proxy has met somebody without its login, whom a site may have made forget it. Resolves when all know it again. */
  logInAgain(): Promise<void>;
  /** Ends the browser of a profile and removes all that its pages have kept. */
  forget(profile: string): Promise<void>;
}

export interface WebPageOptions {
  /** Pages of one profile share cookies and storage, which stay over restarts. It names a folder: letters, digits, hyphens. */
  profile: string;
  /** Host and port of the HTTP proxy that every connection takes, those to this machine included. */
  proxyAddress: string;
  /** The login that the proxy wants to see. The pages never do. */
  proxyLogin?: ProxyLogin;
}

export interface ProxyLogin {
  username: string;
  password: string;
}

/** The page itself, or a frame or worker in it that has a session of its own. */
export interface WebPagePart {
  readonly kind: "page" | "frame" | "worker";
  readonly sessionId: string;
  readonly devtools: DevToolsSession;
}

export interface WebPage {
  readonly id: string;
  /** The frame that holds all others. */
  readonly mainFrameId: string;
  readonly isClosed: boolean;
  /** The page was closed, or its browser is gone. Pages can also close themselves. */
  onClosed(listener: (byItself: boolean) => void): Release;
  /** Commands to the page; what is sent to a closed one fails. Places are in CSS pixels of the page, whatever its zoom. */
  readonly devtools: DevToolsSession;
  /** Events of the page, and of the frames and workers in it that have a session of their own. */
  onEvent(listener: (event: DevToolsEvent) => void): Release;
  /** The page has another title. */
  onTitled(listener: () => void): Release;
  /** Commands to such a frame or worker. */
  sessionOf(sessionId: string): DevToolsSession;
  /**
   * Prepares the page, and every frame and worker in it that has a session of its own: those that are there now, and
   * later ones before anything runs in them. One that cannot be prepared never runs. Resolves when the page is prepared.
   */
  prepareParts(prepare: (part: WebPagePart) => Promise<unknown>): Promise<void>;
  /** 1 is the normal size. */
  setZoom(factor: number): Promise<void>;
  /** What a `WebView` needs to show the page. Whoever had shown it before shows its last picture from now on. */
  createViewTicket(): string;
  /**
   * The person has opened another page from this one, by a link or a button. It is empty yet, waits, and keeps its opener,
   * which may stand still until `start`. It is closed when nobody listens.
   */
  onOpened(listener: (opened: OpenedWebPage) => void): Release;
  /** The page begins or ceases to be heard. */
  onAudible(listener: (isAudible: boolean) => void): Release;
  /** When the person last pressed or typed something in the page, as `performance.now()` tells it. */
  readonly usedAt: number;
  /** The person types there or has only just stopped, and would be disturbed. */
  readonly isBusy: boolean;
  /** The next document is one that the person has asked for, and not by what they have pressed in the page. */
  expectMove(): void;
  /** An agent begins to do something with the page, or has done it. What comes of that the person has not asked for. */
  operate(isBegun: boolean): void;
  /** The page gives a file. It is thrown away when nobody listens. */
  onDownload(listener: (download: PageDownload) => void): Release;
  close(): void;
}

export interface OpenedWebPage {
  page: WebPage;
  address: string;
  /** The person goes on where they are: they write, or have pressed the link with Ctrl or with the middle button. */
  isBehind: boolean;
  start(): void;
}

export interface PageDownload {
  /** Where the file comes from; a `blob:` or `data:` address when the page has made it. */
  readonly address: string;
  readonly suggestedName: string;
  /** Bytes that are there, and of the whole; 0 while nobody knows how many. */
  onProgress(listener: (received: number, total: number) => void): Release;
  /** Path of the whole file, which the listener takes away. Rejects when the browser has not got all of it. */
  readonly file: Promise<string>;
  /** Ends it, and removes what is there. */
  discard(): void;
}
