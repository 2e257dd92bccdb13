/**
 * The desktop's way out to the relay that phones reach from anywhere. A ticket of the team account opens it, for a
 * while; shortly before that ends the line is opened anew.
 */
import type { HttpClient, LiveSocket } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";

export interface Ticket {
  ticket: string;
  expiresAt: number;
}

export interface RelayPorts {
  /** Begins with `wss:` or `ws:`. */
  url: string;
  headers: Readonly<Record<string, string>>;
  openSocket: HttpClient["openSocket"];
  /** Undefined while nobody is signed in: then the relay is left alone until the next start. */
  ticket(): Promise<Ticket | undefined>;
  opened(send: Send): void;
  heard(text: string): void;
  closed(): void;
}

/** Whether the frame was handed on. */
export type Send = (text: string) => boolean;

const FIRST_DELAY_MS = 2_000;
const LONGEST_DELAY_MS = 30_000;
const RENEWAL_MARGIN_MS = 15_000;
const SOONEST_RENEWAL_MS = 1_000;
/** A timer of more than 24 days would fire at once. */
const LATEST_RENEWAL_MS = 24 * 3600_000;
const MOST_UNREAD_BYTES = 4 * 1024 * 1024;
const MOST_FRAME_BYTES = 256 * 1024;

export function createRelayConnection(ports: RelayPorts) {
  let isStarted = false;
  let delay = FIRST_DELAY_MS;
  let waiting: NodeJS.Timeout | undefined;
  /** Of the newest connection, also while it is being opened. */
  let end: ((code: number, reason: string) => void) | undefined;

  async function connect(): Promise<void> {
    const opening = new AbortController();
    let socket: LiveSocket | undefined;
    let renewal: NodeJS.Timeout | undefined;
    let isOver = false;

    function leave(code?: number, reason?: string): void {
      if (isOver) return;
      isOver = true;
      opening.abort();
      clearTimeout(renewal);
      socket?.close(code, reason);
      if (socket) ports.closed();
      if (!isStarted) return;
      waiting = setTimeout(() => void connect(), delay).unref();
      delay = Math.min(delay * 2, LONGEST_DELAY_MS);
    }
    end = leave;

    const send: Send = (text) => {
      if (!socket || isOver) return false;
      if (socket.unsentBytes() >= MOST_UNREAD_BYTES) {
        leave(1013, "slow relay client");
        return false;
      }
      if (Buffer.byteLength(text) > MOST_FRAME_BYTES) return false;
      socket.send(text);
      return true;
    };

    try {
      const given = await ports.ticket();
      if (isOver) return;
      if (!given) {
        console.info("[Remote Relay] 当前会话未获得 relay ticket，停止连接");
        return stop();
      }
      const { url, headers } = ports;
      const opened = await ports.openSocket({
        url,
        headers,
        signal: opening.signal,
        hear: (data) => !isOver && typeof data === "string" && ports.heard(data),
        lost: () => leave(),
      });
      if (isOver) return opened.close(1000, "client stopped");
      socket = opened;
      send(JSON.stringify({ kind: "relay_auth", ticket: given.ticket }));
      delay = FIRST_DELAY_MS;
      const rest = given.expiresAt - Date.now() - RENEWAL_MARGIN_MS;
      const waitMs = Math.min(Math.max(SOONEST_RENEWAL_MS, rest), LATEST_RENEWAL_MS);
      renewal = setTimeout(leave, waitMs, 4001, "refreshing relay ticket").unref();
      ports.opened(send);
    } catch (error) {
      if (!isOver) console.warn("[Remote Relay] 连接失败:", messageOf(error));
      leave();
    }
  }

  function stop(): void {
    isStarted = false;
    clearTimeout(waiting);
    end?.(1000, "client stopped");
  }

  return {
    start(): void {
      if (isStarted) return;
      isStarted = true;
      delay = FIRST_DELAY_MS;
      void connect();
    },
    stop,
  };
}
