/**
 * The line between a page and the host: one WebSocket of the page, over which both send frames. A frame is a copied
 * list that begins with its kind; it travels as one text message, followed by one binary message for each of its
 * byte arrays.
 */
import { fromCopy, toCopy, type ErrorRecord } from "./copies";

export type FrameFromPage =
  | readonly ["call", id: number, name: string, args: readonly unknown[]]
  | readonly ["notice", name: string, args: readonly unknown[]]
  /** Asks for the path of the file that the page holds under this key of its global scope. */
  | readonly ["file-path", id: number, key: string]
  /** So many pushes have arrived since the page loaded. */
  | readonly ["received", pushes: number]
  | readonly ["navigation-refused", address: string]
  /** The page has saved what it held. */
  | readonly ["saved", mayClose: boolean];

export type FrameFromHost =
  /** The first frame of every connection. `isComplete` is false when pushes were lost for good. */
  | readonly ["connected", isComplete: boolean]
  | readonly ["answer", id: number, value: unknown]
  | readonly ["failure", id: number, error: ErrorRecord]
  | readonly ["push", name: string, payload: readonly unknown[]]
  /** The window is about to close: save now. */
  | readonly ["save"];

/** What proves a page to the host. The host puts it into the page before any of the page's own code runs. */
export interface Admission {
  readonly ticket: string;
  readonly platform: string;
  readonly arch: string;
}

/** Name in the page's global scope; the bridge takes it away at once. */
export const admissionKey = "riziroAdmission";

/** Messages of this many bytes take other roads, because browsers are slow to read and write them on a WebSocket. */
export const largeMessage = 256 * 1024;

/**
 * The host keeps a large message until the page fetches it. In its place it sends a text that begins with one of these
 * marks and ends with the message's number.
 */
export const parcelMarks = { text: "@", bytes: "#" } as const;
export const parcelPath = "/-/parcel/";

/** The page sends a large text as bytes and this before it. */
export const textFollows = "@";

export const linePath = "/-/line";
export const lineProtocol = "riziro-line";

/** A synchronous message is an HTTP request of its own: browsers let a page wait for nothing else. */
export const synchronousPath = "/-/synchronous";

/** On every request of the bridge that is not the line itself. */
export const ticketHeader = "x-riziro-ticket";

export type SynchronousMessage = readonly [
  name: string,
  args: readonly unknown[],
  /** So many frames the page sent on its line before; they come first. */
  framesBefore: number,
];

export type SynchronousAnswer = readonly ["answer", value: unknown] | readonly ["failure", error: ErrorRecord];

export function toMessages(frame: FrameFromPage | FrameFromHost): [text: string, ...bytes: Uint8Array<ArrayBuffer>[]] {
  const { json, bytes } = toCopy(frame);
  return [bytes.length === 0 ? json : `${bytes.length}${json}`, ...bytes];
}

/** Puts the messages of one connection together again. */
export function createFrameReader<Frame extends FrameFromPage | FrameFromHost>(take: (frame: Frame) => void) {
  let json = "";
  let missing = 0;
  let bytes: Uint8Array<ArrayBuffer>[] = [];

  return (message: string | Uint8Array<ArrayBuffer>): void => {
    if (typeof message === "string") {
      const start = message.indexOf("[");
      missing = Number(message.slice(0, start));
      json = message.slice(start);
      bytes = [];
    } else {
      missing -= 1;
      bytes.push(message);
    }
    if (missing === 0) take(fromCopy({ json, bytes }) as Frame);
  };
}
