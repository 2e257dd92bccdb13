import { createHash } from "node:crypto";
import { connect, createServer } from "node:net";

/**
 * Runs work that must not run twice at once for the same key on this machine; a second process waits until the first
 * has finished. The lock is a loopback port and not a file, because the system frees it whatever happens to its owner.
 */
export async function oneAtATime(key, { work, whenWaiting }) {
  const name = createHash("sha256").update(key).digest("hex");
  let port = 20_000 + (parseInt(name.slice(0, 8), 16) % 10_000);
  for (;;) {
    const release = await claim(port, name);
    if (release) {
      try {
        return await work();
      } finally {
        release();
      }
    }
    const isOurs = await ownerHasFinished(port, name, whenWaiting);
    if (!isOurs) port++;
  }
}

/** Undefined when the port is taken. */
function claim(port, name) {
  return new Promise((resolve, reject) => {
    const waiting = new Set();
    const server = createServer((socket) => {
      waiting.add(socket);
      socket.on("error", () => {}).write(name);
    });
    server.once("error", (error) => (error.code === "EADDRINUSE" ? resolve(undefined) : reject(error)));
    server.listen(port, "127.0.0.1", () => {
      resolve(() => {
        server.close();
        for (const socket of waiting) socket.destroy();
      });
    });
  });
}

/** Resolves with true when the owner of the lock is gone, with false when the port belongs to another program. */
function ownerHasFinished(port, name, whenWaiting) {
  return new Promise((resolve) => {
    let isOurs = false;
    const socket = connect(port, "127.0.0.1");
    socket.setTimeout(2000, () => socket.destroy());
    socket.once("data", (data) => {
      isOurs = data.toString() === name;
      if (!isOurs) return socket.destroy();
      socket.setTimeout(0);
      whenWaiting();
    });
    // Refused: the owner has finished since.
    socket.once("error", (error) => (isOurs ||= error.code === "ECONNREFUSED" || error.code === "ECONNRESET"));
    socket.once("close", () => resolve(isOurs));
  });
}
