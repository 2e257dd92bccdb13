import type { ArgumentsOf, PushName } from "@riziro/shared/messages";
import type { Release } from "./release";
import type { Rectangle } from "./windows";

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
