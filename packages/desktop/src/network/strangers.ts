import type { Duplex } from "node:stream";

const MOST_AT_ONCE = 128;
const PATIENCE_MS = 10_000;

/**
 * Everybody who reaches a port can connect. Until a connection has shown what only ours have, it is a stranger:
 * there are only so many, and only for so long, or they would use up the descriptors that saving needs too.
 */
export function createStrangers() {
  /** The one that came first stands first. */
  const strangers = new Map<Duplex, { from: string; patience: NodeJS.Timeout }>();

  function forget(socket: Duplex): void {
    clearTimeout(strangers.get(socket)?.patience);
    strangers.delete(socket);
  }
  function dismiss(socket: Duplex): void {
    forget(socket);
    socket.destroy();
  }
  /** Of those who come from one place in numbers, or get no further, so that others keep their time. */
  function mostDispensable(): Duplex {
    const counts = new Map<string, number>();
    for (const { from } of strangers.values()) counts.set(from, (counts.get(from) ?? 0) + 1);
    const most = Math.max(...counts.values());
    return [...strangers].find(([, { from }]) => counts.get(from) === most)![0];
  }

  return {
    /** `from` tells the places apart from which they come, where there is more than one. */
    arrive(socket: Duplex, from = ""): void {
      strangers.set(socket, { from, patience: setTimeout(dismiss, PATIENCE_MS, socket).unref() });
      socket.once("close", () => forget(socket));
      if (strangers.size > MOST_AT_ONCE) dismiss(mostDispensable());
    },
    /** This connection has done what costs whoever only knocks more than knocking. */
    comesFurther(socket: Duplex): void {
      const stranger = strangers.get(socket);
      if (stranger) stranger.from += " further";
    },
    trust: forget,
    dismissAll: () => [...strangers.keys()].forEach(dismiss),
  };
}
