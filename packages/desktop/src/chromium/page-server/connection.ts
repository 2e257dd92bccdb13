import { createFrameReader, largeMessage, parcelMarks, textFollows, type FrameFromPage } from "@riziro/shared/wire";
import type { WebSocket } from "ws";
import type { Messages } from "./push-queue";

/** One WebSocket of a page. */
export interface Connection {
  send(messages: Messages): void;
  /** A large message that the page fetches instead, once. */
  takeParcel(number: number): Uint8Array | undefined;
  end(): void;
}

/** A number is never used again, so that a fetch for a connection that has ended finds nothing. */
let lastParcel = 0;

export function createConnection(
  socket: WebSocket,
  take: (frame: FrameFromPage) => void,
  onClosed: () => void,
): Connection {
  const parcels = new Map<number, Uint8Array>();
  let isTextNext = false;
  const read = createFrameReader(take);

  function receive(data: Buffer | ArrayBuffer, isBinary: boolean): void {
    if (!isBinary) {
      const text = data.toString();
      if (text === textFollows) isTextNext = true;
      else read(text);
    } else if (isTextNext) {
      isTextNext = false;
      read(Buffer.from(data as ArrayBuffer).toString());
    } else read(new Uint8Array(data as ArrayBuffer));
  }

  // Bytes get a buffer of their own, so that no feature holds or sees more than its value.
  socket.binaryType = "arraybuffer";
  socket.on("message", (data: Buffer | ArrayBuffer, isBinary) => {
    if (socket.readyState !== socket.OPEN) return;
    try {
      receive(data, isBinary);
    } catch (error) {
      console.error("[窗口消息] 无法识别的数据", error);
      socket.terminate();
    }
  });
  socket.on("error", () => socket.terminate());
  socket.on("close", onClosed);

  return {
    send(messages) {
      if (socket.readyState !== socket.OPEN) return;
      for (const [index, message] of messages.entries()) {
        if (message.byteLength < largeMessage) socket.send(message, { binary: index > 0 });
        else {
          parcels.set(++lastParcel, message);
          socket.send((index > 0 ? parcelMarks.bytes : parcelMarks.text) + lastParcel);
        }
      }
    },

    takeParcel(number) {
      const parcel = parcels.get(number);
      parcels.delete(number);
      return parcel;
    },

    end: () => socket.terminate(),
  };
}
