/** A WebSocket that stays open until somebody ends it. A line can die without a word, so it is asked for signs of life. */
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import type { Dispatcher } from "undici";
import { HttpFailure } from "./http-failure";

export interface SocketRequest {
  /** Begins with `wss:` or `ws:`. */
  url: string;
  headers?: Readonly<Record<string, string>>;
  /** The protocol that the other side must speak. */
  protocol?: string;
  /** Gives up before it is open. */
  signal?: AbortSignal;
  /** How long the other side may take to open it. */
  answerTimeoutMs?: number;
  /** How often it is asked for a sign of life; it counts as dead when two have not come. */
  beatMs?: number;
  hear(data: string | Uint8Array): void;
  /**
   * The line has ended by itself. Once, and never after `close`. `isBroken` when the other side has not ended it in
   * order.
   */
  lost(isBroken: boolean): void;
}

export interface LiveSocket {
  /** What is sent on a line that has just been lost is lost too. */
  send(data: string | Uint8Array): void;
  /** How much waits here because the other side reads slowly. */
  unsentBytes(): number;
  close(code?: number, reason?: string): void;
}

/** Somebody is there, who answers with a status instead of opening the line. */
export class SocketRefused extends HttpFailure {
  constructor(
    host: string,
    readonly status: number,
  ) {
    super("other", `${host} 拒绝了连接 (HTTP ${status})`);
  }
}

const PONGS = "undici:websocket:pong";

export async function openLiveSocket(
  { WebSocket, ping }: typeof import("undici"),
  dispatcher: Dispatcher,
  { url, headers = {}, protocol, signal, answerTimeoutMs = 30_000, beatMs = 20_000, hear, lost }: SocketRequest,
): Promise<LiveSocket> {
  signal?.throwIfAborted();
  const watched = watchRefusal(dispatcher);
  const socket = new WebSocket(url, {
    dispatcher: watched.dispatcher,
    headers,
    ...(protocol && { protocols: protocol }),
  });
  socket.binaryType = "arraybuffer";
  /** Beats since the last sign of life. Time would tell nothing: who stood still itself has not listened, either. */
  let silentBeats = 0;
  let isOver = false;
  let stopBeating = () => {};

  function end(): boolean {
    if (isOver) return false;
    isOver = true;
    stopBeating();
    unsubscribe(PONGS, onPong);
    // The other side may still be there, and would go on sending to a line that nobody hears.
    if (socket.readyState < WebSocket.CLOSING) socket.close();
    return true;
  }
  const onPong = (news: unknown) => {
    if ((news as { websocket: unknown }).websocket === socket) silentBeats = 0;
  };
  subscribe(PONGS, onPong);

  try {
    await new Promise<void>((resolve, reject) => {
      const fail = (code: string) => () => {
        if (watched.status !== undefined) reject(new SocketRefused(new URL(url).host, watched.status));
        else reject(watched.failure ?? Object.assign(new Error("not opened"), { code }));
      };
      signal?.addEventListener("abort", () => reject(signal.reason as Error), { once: true });
      const timer = setTimeout(fail("UND_ERR_HEADERS_TIMEOUT"), answerTimeoutMs);
      socket.addEventListener("open", () => resolve());
      socket.addEventListener("close", fail("UND_ERR_SOCKET"));
      socket.addEventListener("error", () => clearTimeout(timer));
      socket.addEventListener("open", () => clearTimeout(timer));
    });
  } catch (error) {
    end();
    throw error;
  }
  const beat = setInterval(() => {
    if (silentBeats === 2) return void (end() && lost(true));
    silentBeats += 1;
    if (socket.readyState === WebSocket.OPEN) ping(socket);
  }, beatMs).unref();
  stopBeating = () => clearInterval(beat);
  socket.addEventListener("close", ({ wasClean }) => void (end() && lost(!wasClean)));
  socket.addEventListener("message", ({ data }) => {
    silentBeats = 0;
    if (!isOver) hear(typeof data === "string" ? data : new Uint8Array(data as ArrayBuffer));
  });
  return {
    send(data) {
      if (socket.readyState === WebSocket.OPEN) socket.send(data);
    },
    unsentBytes: () => socket.bufferedAmount,
    close(code, reason) {
      if (code !== undefined && !isOver) socket.close(code, reason);
      end();
    },
  };
}

interface Watched {
  dispatcher: Dispatcher;
  status?: number;
  failure?: Error;
}

/** The library closes a line that was refused or found nobody, and keeps the reason to itself. */
function watchRefusal(dispatcher: Dispatcher): Watched {
  const watched: Watched = { dispatcher };
  watched.dispatcher = dispatcher.compose(
    (dispatch) => (options, handler) =>
      dispatch(options, {
        onRequestStart: (...news) => handler.onRequestStart?.(...news),
        onRequestUpgrade: (...news) => handler.onRequestUpgrade?.(...news),
        onResponseStart(...news) {
          watched.status = news[1];
          handler.onResponseStart?.(...news);
        },
        onResponseData: (...news) => handler.onResponseData?.(...news),
        onResponseEnd: (...news) => handler.onResponseEnd?.(...news),
        onResponseError(...news) {
          watched.failure = news[1];
          handler.onResponseError?.(...news);
        },
      }),
  );
  return watched;
}
