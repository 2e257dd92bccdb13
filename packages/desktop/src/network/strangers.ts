import type { Duplex } from "node:stream";

const MOST_AT_ONCE = 128;
const PATIENCE_MS = 10_000;

/**
 * Everybody on this machine can connect. Until a connection has shown what only ours have, it is a stranger:
 * there are only so many, and only for so long, or they would use up the descriptors that saving needs too.
 */
export function createStrangers() {
  /** The one that came first stands first. */
  const strangers = new Map<Duplex, NodeJS.Timeout>();

  function forget(socket: Duplex): void {
    clearTimeout(strangers.get(socket));
    strangers.delete(socket);
  }
  function dismiss(socket: Duplex): void {
    forget(socket);
    socket.destroy();
  }

  return {
    arrive(socket: Duplex): void {
      strangers.set(socket, setTimeout(dismiss, PATIENCE_MS, socket).unref());
      socket.once("close", () => forget(socket));
      if (strangers.size > MOST_AT_ONCE) dismiss(strangers.keys().next().value!);
    },
    trust: forget,
    dismissAll: () => [...strangers.keys()].forEach(dismiss),
  };
}
