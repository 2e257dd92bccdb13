/*
 * Collects bytes from a socket until the browser's opening message is complete, and returns them
 * all, as the caller must pass them on. Silence, an early end or too many bytes throw instead.
 */
import type { Duplex } from "node:stream";

const MOST_BYTES = 64 * 1024;
const TIME_LIMIT_MS = 10_000;
export const TLS_HANDSHAKE = 0x16;

/** What the browser says before anybody has answered: the greeting of an encrypted connection, or a request's head. */
export async function readFirstWords(socket: Duplex, head: Buffer): Promise<Buffer> {
  let words = head;
  const timer = setTimeout(() => socket.destroy(new Error("silence")), TIME_LIMIT_MS);
  try {
    while (!isWhole(words)) {
      const more = socket.read() as Buffer | null;
      if (more) words = Buffer.concat([words, more]);
      else if (socket.readableEnded || socket.destroyed || words.length > MOST_BYTES) throw new Error("no greeting");
      else await news(socket);
    }
    return words;
  } finally {
    clearTimeout(timer);
  }
}

function news(socket: Duplex): Promise<void> {
  const kinds = ["readable", "end", "close"];
  return new Promise((resolve) => {
    function heard(): void {
      // Removes all three listeners, since each wait adds new ones.
      for (const kind of kinds) socket.off(kind, heard);
      resolve();
    }
    for (const kind of kinds) socket.on(kind, heard);
  });
}

function isWhole(words: Buffer): boolean {
  if (words[0] !== TLS_HANDSHAKE) return words.includes("\r\n\r\n");
  // A TLS record has five bytes of header with the length in the last two: a length of 200 needs
  // 205 bytes.
  return words.length >= 5 && words.length >= 5 + words.readUInt16BE(3);
}
