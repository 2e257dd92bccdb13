import { readSync } from "node:fs";
import type { Readable } from "node:stream";
import type { IPty } from "@lydell/node-pty";

const PIECE_BYTES = 64 * 1024;
/** What the shell has left running may write for ever. */
const MOST_PIECES = 16;

/**
 * A fifth of a second after the end of a shell the library closes its terminal, with all that nobody has read until then: a
 * busy machine takes longer. So that is read at the last moment.
 */
export function readBeforeClosing(pty: IPty): void {
  const { _socket: socket, fd } = pty as IPty & { _socket: Readable; fd: number };
  const destroy = socket.destroy.bind(socket);
  socket.destroy = (error) => {
    socket.destroy = destroy;
    if (process.platform !== "win32" && !socket.readableEnded) readRest(socket, fd);
    while (socket.read() !== null); // each piece is told as data
    return destroy(error);
  };
}

function readRest(socket: Readable, fd: number): void {
  for (let pieces = 0; pieces < MOST_PIECES; pieces++) {
    const piece = Buffer.alloc(PIECE_BYTES);
    try {
      const bytes = readSync(fd, piece);
      if (bytes === 0) return;
      socket.push(piece.subarray(0, bytes));
    } catch {
      return; // nothing is there, or nobody can write any more
    }
  }
}
