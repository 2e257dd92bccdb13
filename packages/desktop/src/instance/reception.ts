import { createServer, type Socket } from "node:net";
import { createListeners } from "../listeners";
import type { Release } from "../runtime";
import { acceptance } from "./hand-over";
import { maxStartMessageBytes, parseStartMessage, type StartMessage } from "./start-message";

export type StartListener = (message: StartMessage) => void;

/** Receives the messages of later starts. */
export interface Reception {
  /** Rejects with the code "EADDRINUSE" when somebody else receives there. */
  open(address: string): Promise<void>;
  /**
   * Messages that came before the first listener are kept for it. Once the last listener has left, this host is about
   * to end: messages are refused, so that a later start waits for its turn and is not lost.
   */
  onMessage(listener: StartListener): Release;
  close(): Promise<void>;
}

const slowSenderMs = 5_000;

export function createReception(): Reception {
  const listeners = createListeners<[StartMessage]>();
  const early: StartMessage[] = [];
  let hadListener = false;
  const sockets = new Set<Socket>();

  function receive(text: string): boolean {
    const message = parseStartMessage(text);
    if (!message) return false;
    if (listeners.call(message).length > 0) return true;
    if (hadListener) return false;
    early.push(message);
    return true;
  }

  const server = createServer((socket) => {
    sockets.add(socket);
    const chunks: Buffer[] = [];
    let bytes = 0;
    socket.setTimeout(slowSenderMs, () => socket.destroy());
    socket.on("error", () => {});
    socket.on("close", () => sockets.delete(socket));
    socket.on("data", (chunk) => {
      chunks.push(chunk);
      bytes += chunk.length;
      if (bytes > maxStartMessageBytes) socket.destroy();
      else if (chunk.at(-1) === 0x0a) {
        socket.removeAllListeners("data");
        if (receive(Buffer.concat(chunks).toString("utf8"))) socket.end(acceptance);
        else socket.destroy();
      }
    });
  });

  return {
    open: (address) =>
      new Promise((resolve, reject) => {
        server.once("error", reject);
        server.listen(address, () => {
          server.off("error", reject);
          server.on("error", () => {});
          server.unref();
          resolve();
        });
      }),
    onMessage(listener) {
      hadListener = true;
      for (const message of early.splice(0)) listener(message);
      return listeners.add(listener);
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        for (const socket of sockets) socket.destroy();
      }),
  };
}
