import { readSync } from "node:fs";
import type { Readable } from "node:stream";
import type { IPty } from "@lydell/node-pty";

const PIECE_BYTES = 64 * 1024;
/** What the shell has left running may write for ever. */
const MOST_PIECES = 16;

/**
 * What a shell has said last is lost in two ways. The system's word that it has ended is taken for the end of its output,
 * though a terminal gives that only piece by piece. And a fifth of a second later the library closes the terminal, which is
 * too soon for a busy machine. So the rest is read at these moments.
 */
export function readToTheEnd(pty: IPty): void {
  const { _socket: socket, fd } = pty as IPty & { _socket: Readable; fd: number };
  const push = socket.push.bind(socket);
  const destroy = socket.destroy.bind(socket);
  const readRest = () => void (process.platform !== "win32" && pushRest(socket, fd));
  socket.push = (piece, encoding) => {
    if (piece === null) readRest();
    return push(piece, encoding);
  };
  socket.destroy = (error) => {
    socket.destroy = destroy;
    if (!socket.readableEnded) readRest();
    while (socket.read() !== null); // each piece is told as data
    return destroy(error);
  };
}

function pushRest(socket: Readable, fd: number): void {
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
