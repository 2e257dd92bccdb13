/**
 * The seam between the two halves of the Chromium desktop: the browser with its windows, and the loopback server
 * that stands behind every page of ours.
 *
 * The browser gets the server as its only proxy, loopback names included (`--proxy-bypass-list=<-loopback>`). So
 * `http://app.localhost/` is the same address at every start whatever port the server has, and the browser of our
 * windows reaches nothing else in the world.
 */
import type { WebSocket } from "ws";
import type { AnyPageRequest } from "../../messages";
import type { DesktopWindow, PageMessages, PageSchemes } from "../../runtime";

export interface PageServer {
  /** Host and port for `--proxy-server`. */
  readonly proxyAddress: string;
  /** Proof that a request comes from our own browser; set there before the first page loads. */
  readonly cookies: readonly { url: string; name: string; value: string }[];
  /** For a browser that may not use us as its proxy, and finds our names at `proxyAddress` instead. */
  acceptDirectRequests(): void;
  readonly schemes: PageSchemes;
  readonly messages: PageMessages;
  /** Lets the pages of a new window, or a new hidden page, speak with the host. All that they send comes with this. */
  admit(request: AnyPageRequest): PageLine;
  /** Lets a page of ours show something else over a WebSocket of its own. Whoever comes with the ticket later takes over. */
  admitView(connect: (socket: WebSocket) => void): { ticket: string; end(): void };
  close(): Promise<void>;
}

export interface PageLine {
  /**
   * Runs in the window before every document of ours (`Page.addScriptToEvaluateOnNewDocument`). It hands the
   * window's ticket to the bridge, in the main frame of our own pages only.
   */
  readonly admissionScript: string;
  /** Pushes to the page; what is sent while a page loads or reconnects arrives afterwards, in order. */
  send(name: string, payload: readonly unknown[]): void;
  /**
   * Lets the page save what it still holds, while it can still speak. Resolves when it has, or when the time is up; with
   * false when it holds something that it could not save.
   */
  prepareClose(limitMs: number): Promise<boolean>;
  end(): void;
}

export interface PageServerPorts {
  /** A folder that stays over restarts and that only this user can read; the server keeps a small key there. */
  readonly folder: string;
  /** The empty page that a window begins with. Everybody may see it. */
  startPage(): string;
  /** Path of the file that the expression yields in the window's main frame, as `DOM.getFileInfo` tells it. */
  filePath(window: DesktopWindow, expression: string): Promise<string>;
  /** The window's page tried to leave its address or to open another window; the bridge has prevented it. */
  navigationRefused(window: DesktopWindow, address: string): void;
}
