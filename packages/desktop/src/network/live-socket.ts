/** A WebSocket that stays open until somebody ends it. A line can die without a word, so it is asked for signs of life. */
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import type { Dispatcher } from "undici";

export interface SocketRequest {
  /** Begins with `wss:` or `ws:`. */
  url: string;
  /** How long the other side may take to open it. */
  answerTimeoutMs?: number;
  hear(data: string | Uint8Array): void;
  /** It has ended by itself. Once, and never after `close`. */
  lost(): void;
}

export interface LiveSocket {
  /** What is sent on a line that has just been lost is lost too. */
  send(data: string | Uint8Array): void;
  close(): void;
}

const BEAT_MS = 20_000;
const LONGEST_SILENCE_MS = 2.5 * BEAT_MS;
const PONGS = "undici:websocket:pong";

export async function openLiveSocket(
  { WebSocket, ping }: typeof import("undici"),
  dispatcher: Dispatcher,
  { url, answerTimeoutMs = 30_000, hear, lost }: SocketRequest,
): Promise<LiveSocket> {
  const socket = new WebSocket(url, { dispatcher });
  socket.binaryType = "arraybuffer";
  let lastSign = performance.now();
  let isOver = false;

  function end(): boolean {
    if (isOver) return false;
    isOver = true;
    clearInterval(beat);
    unsubscribe(PONGS, onPong);
    // The other side may still be there, and would go on sending to a line that nobody hears.
    if (socket.readyState < WebSocket.CLOSING) socket.close();
    return true;
  }
  const onPong = (news: unknown) => {
    if ((news as { websocket: unknown }).websocket === socket) lastSign = performance.now();
  };
  const beat = setInterval(() => {
    if (performance.now() - lastSign > LONGEST_SILENCE_MS) return void (end() && lost());
    if (socket.readyState === WebSocket.OPEN) ping(socket);
  }, BEAT_MS).unref();
  subscribe(PONGS, onPong);

  try {
    await new Promise<void>((resolve, reject) => {
      const fail = (code: string) => () => reject(Object.assign(new Error("not opened"), { code }));
      const timer = setTimeout(fail("UND_ERR_HEADERS_TIMEOUT"), answerTimeoutMs);
      socket.addEventListener("open", () => resolve());
      // The library keeps the reason to itself.
      socket.addEventListener("close", fail("UND_ERR_SOCKET"));
      socket.addEventListener("error", () => clearTimeout(timer));
      socket.addEventListener("open", () => clearTimeout(timer));
    });
  } catch (error) {
    end();
    throw error;
  }
  socket.addEventListener("close", () => void (end() && lost()));
  socket.addEventListener("message", ({ data }) => {
    lastSign = performance.now();
    if (!isOver) hear(typeof data === "string" ? data : new Uint8Array(data as ArrayBuffer));
  });
  return {
    send(data) {
      if (socket.readyState === WebSocket.OPEN) socket.send(data);
    },
    close: () => void end(),
  };
}
