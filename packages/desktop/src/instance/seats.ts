import { randomBytes } from "node:crypto";
import { lutimes, readdir, readlink, rm, symlink, utimes } from "node:fs/promises";
import path from "node:path";
import type { Release } from "../runtime";
import { meetingFolder, meetingName } from "./meeting-place";
import type { Reception } from "./reception";

/** Where the running host is found, and how a new one takes its place. */
interface Seats {
  /** Address of the present or last host. */
  current(): Promise<Seat | undefined>;
  /** Takes the place after a host that is gone. Undefined when another start was faster. */
  take(after: Seat | undefined, reception: Reception): Promise<Release | undefined>;
}

interface Seat {
  readonly number: number;
  readonly address: string;
}

/** On Windows the system itself gives a pipe's name to one process and takes it back at its end. */
export function pipeSeats(root: string): Seats {
  const address = `\\\\.\\pipe\\riziro-${meetingName(root)}`;
  return {
    current: async () => ({ number: 0, address }),
    async take(_after, reception) {
      try {
        await reception.open(address);
        return () => {};
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return undefined;
        throw error;
      }
    },
  };
}

/**
 * Elsewhere the socket of a host that crashed stays behind, and two starts that both see it could each remove the
 * other's new one. So nobody replaces anything: hosts sit on numbered seats, and a seat (a link to a socket that
 * already listens) can be created only once. The highest number counts. It stays when its host ends.
 */
export async function socketSeats(root: string): Promise<Seats> {
  const folder = await meetingFolder();
  const name = meetingName(root);
  const seatFile = (number: number) => path.join(folder, `${name}.${number}`);

  async function numbers(): Promise<number[]> {
    const found = (await readdir(folder)).filter((entry) => entry.startsWith(`${name}.`));
    const numbers = found.map((entry) => Number(entry.slice(name.length + 1)));
    return numbers.filter(Number.isSafeInteger).sort((a, b) => b - a);
  }

  async function leave(number: number): Promise<void> {
    const socket = await readlink(seatFile(number)).catch(() => undefined);
    await rm(seatFile(number), { force: true });
    if (socket) await rm(path.join(folder, path.basename(socket)), { force: true });
  }

  return {
    async current() {
      const [highest] = await numbers();
      return highest === undefined ? undefined : { number: highest, address: seatFile(highest) };
    },

    async take(after, reception) {
      const number = after ? after.number + 1 : 0;
      const socket = `socket-${randomBytes(8).toString("hex")}`;
      await reception.open(path.join(folder, socket));
      try {
        await symlink(socket, seatFile(number));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "EEXIST") return undefined;
        throw error;
      }
      const [highest, , ...old] = await numbers();
      // The seat was free again because its time is long over: later hosts have cleared it away.
      if (highest !== number) {
        await leave(number);
        return undefined;
      }
      // The last but one stays too: a reader who lists the folder at this moment must find at least one.
      await Promise.all(old.map(leave));
      return keepFresh(path.join(folder, socket), seatFile(number));
    },
  };
}

/** Systems clear files out of temporary folders that nobody touched for days. */
function keepFresh(socket: string, seat: string): Release {
  const touch = () => {
    const now = new Date();
    void utimes(socket, now, now).catch(() => {});
    void lutimes(seat, now, now).catch(() => {});
  };
  const timer = setInterval(touch, 6 * 60 * 60 * 1000).unref();
  return () => clearInterval(timer);
}
