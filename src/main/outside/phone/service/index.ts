/** The service while it runs: the port, the phones that are there, and what they are told unasked. */
import { errorCode } from "@riziro/storage/files";
import type { DesktopFrame } from "@riziro/shared/phone";
import { listen, type Listener } from "./listener";
import { receive, type Guest, type Visits } from "./visit";

const PROFILE_MS = 15_000;
const SWEEP_MS = 15_000;
/** Phones say `ping` more often than that. */
const LONGEST_SILENCE_MS = 60_000;
export const DEFAULT_PORT = 27_340;
/**
 * From the default port these are 27341 to 27344.
 */
const FALLBACK_PORTS = 4;
/** The service that has just been stopped may still let go of it. */
const FIRST_PORT_RETRIES_MS = [0, 300, 1000];

export type Service = Awaited<ReturnType<typeof startService>>;

/**
 * Resolves once a port is listening. Visitors become guests only when `receive` hands them over,
 * and stay in the set until their socket closes; broadcasts, the sweep and dismissals work on that
 * set.
 */
export async function startService(host: string, preferredPort: number, visits: Visits) {
  const guests = new Set<Guest>();
  const listener = await listenNear(host, preferredPort, (visitor) =>
    receive(visitor, visits, (guest) => {
      guests.add(guest);
      visitor.socket.once("close", () => guests.delete(guest));
    }),
  );
  // The frame is turned into text once for all guests, and not at all when nobody is there.
  const tellAll = (frame: DesktopFrame) => {
    if (guests.size === 0) return;
    const text = JSON.stringify(frame);
    for (const guest of guests) guest.send(text);
  };
  const timers = [
    setInterval(() => tellAll({ kind: "connection_profile", profile: visits.profile() }), PROFILE_MS),
    setInterval(() => {
      // With a sweep every 15 seconds, a silent phone is dismissed roughly 60 to 75 seconds after
      // it was last heard.
      const oldest = Date.now() - LONGEST_SILENCE_MS;
      for (const guest of guests) if (guest.lastHeardAt < oldest) guest.dismiss(1001, "no sign of life");
    }, SWEEP_MS),
  ];
  // The timers alone must not keep the process alive.
  for (const timer of timers) timer.unref();

  return {
    host,
    port: listener.port,
    show: listener.show,
    openEnd: listener.openEnd,
    listenAlso: listener.listenAlso,
    tellAll,
    has: (identity: string) => [...guests].some((guest) => guest.identity === identity),
    /** The person has sent this phone away: it hears nothing more. */
    dismiss(identity: string): void {
      // One identity may have several connections, and all of them have to go.
      for (const guest of [...guests].filter((one) => one.identity === identity)) guest.dismiss(4001, "unauthorized");
    },
    // Guests are dismissed before the listener closes, because that waits for the server's `close`
    // event, which comes only after its connections have ended.
    async stop(): Promise<void> {
      for (const timer of timers) clearInterval(timer);
      for (const guest of guests) guest.dismiss(1001, "service stopped");
      await listener.close();
    },
  };
}

/**
 * Tries the preferred port three times, waiting 300 ms and then a second between attempts, and
 * then each following port once. Only a port in use leads to the next try; other errors end the
 * search at once.
 */
async function listenNear(
  host: string,
  preferred: number,
  onVisitor: Parameters<typeof listen>[0]["onVisitor"],
): Promise<Listener> {
  // Ports end at 65535: from 65534 one neighbour remains, from 65535 none, and then the final
  // message names a single port.
  const others = Array.from({ length: FALLBACK_PORTS }, (_, index) => preferred + 1 + index).filter(
    (port) => port <= 65_535,
  );
  const tries = [
    ...FIRST_PORT_RETRIES_MS.map((delay) => ({ port: preferred, delay })),
    ...others.map((port) => ({ port, delay: 0 })),
  ];
  for (const { port, delay } of tries) {
    if (delay) await new Promise((resolve) => setTimeout(resolve, delay));
    try {
      return await listen({ host, port, onVisitor });
    } catch (error) {
      const code = errorCode(error);
      // Windows reserves whole ranges of ports for virtual machines.
      const why = code === "EACCES" ? `系统不允许使用端口 ${port}，请换一个` : (error as Error).message;
      if (code !== "EADDRINUSE") throw new Error(`移动模式服务启动失败：${why || "未知错误"}`, { cause: error });
    }
  }
  const last = others.at(-1);
  throw new Error(`端口 ${preferred}${last ? `-${last}` : ""} 均已被占用，请在设置中改用其他端口。`);
}
