import { randomBytes } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import {
  admissionKey,
  failureRecord,
  fromText,
  toMessages,
  toText,
  type Admission,
  type FrameFromHost,
  type FrameFromPage,
  type SynchronousAnswer,
  type SynchronousMessage,
} from "@riziro/shared/wire";
import type { WebSocket } from "ws";
import type { AnyPageRequest, MessageRegistry, SentKind } from "../../messages";
import { appOrigin } from "./addresses";
import type { PageLine, PageServerPorts } from "./contract";
import { createConnection, type Connection } from "./connection";
import { createPushQueue, type Messages } from "./push-queue";

/** The host's end of the line to one window, over all reloads and connections of its page. */
export interface WindowLine extends Omit<PageLine, "end"> {
  readonly ticket: string;
  /** What is told to all windows is not for its page. */
  readonly isHidden: boolean;
  /** A page of this window has connected; it names itself and says how many pushes it has received. */
  connect(socket: WebSocket, page: string, received: number): void;
  answerSynchronously(text: string): Promise<string>;
  /** A large message that the page fetches, once. */
  takeParcel(number: number): Uint8Array | undefined;
  push(messages: Messages): void;
  disconnect(): void;
}

/**
 * How long a synchronous message waits for what the page sent before it on its line. Only the rest of a large message
 * may take longer: it cannot leave the page while the page waits.
 */
const longestWaitForOrder = 100;

export function createWindowLine(
  request: AnyPageRequest,
  registry: Pick<MessageRegistry, "dispatch">,
  ports: Pick<PageServerPorts, "filePath" | "navigationRefused">,
): WindowLine {
  const ticket = randomBytes(32).toString("hex");
  const queue = createPushQueue();
  let connected: Connection | undefined;
  let framesReceived = 0;
  let saved: ((mayClose?: boolean) => void) | undefined;

  const window = "window" in request ? request.window : undefined;
  const dispatch = (kind: SentKind, name: string, args: readonly unknown[]) =>
    registry.dispatch(kind, request, name, args);

  async function answer(connection: Connection, id: number, work: () => unknown): Promise<void> {
    let messages: Messages;
    try {
      messages = toHostMessages(["answer", id, await work()]);
    } catch (error) {
      messages = toHostMessages(["failure", id, failureRecord(error)]);
    }
    // A call ends with the connection that it came on: the page has already been told that it failed.
    connection.send(messages);
  }

  function take(connection: Connection, frame: FrameFromPage): void {
    switch (frame[0]) {
      case "call": {
        const [, id, name, args] = frame;
        return void answer(connection, id, () => dispatch("request", name, args));
      }
      case "notice": {
        const [, name, args] = frame;
        return void (async () => dispatch("notice", name, args))().catch((error: unknown) =>
          console.error(`[窗口消息] ${name}`, error),
        );
      }
      case "file-path": {
        const [, id, key] = frame;
        return void answer(connection, id, () => {
          if (!window || !/^riziroFile\d+$/.test(key)) throw new Error("无效的文件");
          return ports.filePath(window, `globalThis.${key}`);
        });
      }
      case "received":
        return queue.received(frame[1]);
      case "navigation-refused":
        return window && ports.navigationRefused(window, String(frame[1]));
      case "saved":
        return saved?.(frame[1]);
    }
  }

  function push(messages: Messages): void {
    const isComplete = queue.add(messages, connected !== undefined);
    if (!connected) return;
    if (isComplete) return connected.send(messages);
    // The page comes back by itself and learns that it missed something.
    connected.end();
    connected = undefined;
  }

  return {
    ticket,
    isHidden: window === undefined,
    admissionScript: admissionScript({ ticket, platform: process.platform, arch: process.arch }),

    connect(socket, page, received) {
      connected?.end();
      framesReceived = 0;
      const connection = createConnection(
        socket,
        (frame) => {
          framesReceived += 1;
          take(connection, frame);
        },
        () => {
          if (connected === connection) connected = undefined;
        },
      );
      connected = connection;

      const { isComplete, pushes } = queue.resume(page, received);
      connection.send(toHostMessages(["connected", isComplete]));
      for (const waiting of pushes) connection.send(waiting);
      if (saved) connection.send(toHostMessages(["save"]));
    },

    async answerSynchronously(text) {
      try {
        const [name, args, framesBefore] = fromText(text) as SynchronousMessage;
        const deadline = performance.now() + longestWaitForOrder;
        while (connected && framesReceived < framesBefore && performance.now() < deadline) await pause(1);
        return toText(["answer", dispatch("sync", name, args)] satisfies SynchronousAnswer);
      } catch (error) {
        return toText(["failure", failureRecord(error)] satisfies SynchronousAnswer);
      }
    },

    takeParcel: (number) => connected?.takeParcel(number),
    push,
    send: (name, payload) => push(toHostMessages(["push", name, payload])),

    prepareClose(limitMs) {
      if (!connected) return Promise.resolve(true);
      const connection = connected;
      return new Promise((resolve) => {
        const timer = setTimeout(done, limitMs);
        function done(mayClose = true) {
          clearTimeout(timer);
          saved = undefined;
          resolve(mayClose);
        }
        saved = done;
        connection.send(toHostMessages(["save"]));
      });
    },

    disconnect() {
      saved?.();
      connected?.end();
    },
  };
}

export function toHostMessages(frame: FrameFromHost): Messages {
  const [text, ...bytes] = toMessages(frame);
  // The socket may still hold the bytes when the feature fills them anew.
  return [Buffer.from(text), ...bytes.map((part) => part.slice())];
}

function admissionScript(admission: Admission): string {
  const property = JSON.stringify({ configurable: true, value: admission });
  return `if (window === top && location.origin === "${appOrigin}") Object.defineProperty(window, "${admissionKey}", ${property});`;
}
