/** The connections to Cores that are in use, one for each, and how they come back when they are lost. */
import { messageOf } from "@riziro/shared";
import { createSingleFlight } from "@riziro/storage/work";
import { createCoreConnection, type CoreConnection, type CoreConnectionPorts, type CoreWay } from "../connection";
import { NoWayThere } from "./ways";

interface LinkPorts {
  coreIdOf(targetId: string): string;
  /** Opens the first way that leads there. */
  reach(targetId: string, connection: CoreConnection): Promise<void>;
  /** What the Core tells goes there. */
  portsFor(targetId: string): Omit<CoreConnectionPorts, "lost">;
  /** Some window works with it. Who is not in use is asked once and not again. */
  isUsed(targetId: string): boolean;
  /** Somebody waits for it before a window. */
  isHurried(): boolean;
  /** The Core was lost, or is about to be tried again. */
  changed(): void;
  /** It has refused, and nobody tries again by itself. */
  refused(targetId: string): void;
  /** Also when it has come back. */
  connected(targetId: string): void;
}

interface Link {
  readonly connection: CoreConnection;
  /** Attempts since it was connected last. */
  attempts: number;
  /** Absent when nobody tries again by itself. */
  nextRetryAt?: number | undefined;
  lastError?: string | undefined;
  latencyMs?: number | undefined;
}

/** Most interruptions are over at once. */
const FIRST_RETRY_MS = 500;
const RETRY_MS = 3000;
const HURRIED_RETRY_MS = 1000;
const LATENCY_MS = 15_000;
/** A message that was just sent: whoever leaves the Core still hears whether it has come. */
const LAST_ANSWERS_MS = 20_000;

export type Links = ReturnType<typeof createLinks>;

export function createLinks(ports: LinkPorts) {
  const links = new Map<string, Link & { timer?: NodeJS.Timeout }>();
  /** Windows that choose the same Core at once wait for one connection. */
  const connecting = createSingleFlight<void>();

  function create(targetId: string): Link {
    const link: Link = {
      attempts: 0,
      connection: createCoreConnection(ports.coreIdOf(targetId), {
        ...ports.portsFor(targetId),
        lost() {
          link.lastError = "Core 连接已断开";
          tryLater(targetId, FIRST_RETRY_MS);
        },
      }),
    };
    links.set(targetId, link);
    return link;
  }

  function tryLater(targetId: string, delayMs: number): void {
    const link = links.get(targetId);
    if (!link) return;
    if (!ports.isUsed(targetId)) return release(targetId);
    link.nextRetryAt = Date.now() + delayMs;
    wake(link, targetId, delayMs);
    ports.changed();
  }

  function wake(link: { timer?: NodeJS.Timeout }, targetId: string, delayMs: number): void {
    clearTimeout(link.timer);
    link.timer = setTimeout(() => void connect(targetId).catch(() => {}), delayMs).unref();
  }

  /** Tries every way to it, once. Who is in use is then tried again until it answers. */
  function connect(targetId: string): Promise<void> {
    return connecting.run(targetId, async () => {
      const link = links.get(targetId) ?? create(targetId);
      if (!link.connection.isOpen) await open(targetId, link);
    });
  }

  async function open(targetId: string, link: Link): Promise<void> {
    try {
      await ports.reach(targetId, link.connection);
      isThere(targetId, link);
    } catch (error) {
      if (links.get(targetId) !== link) throw new Error("Core 连接已被替换", { cause: error });
      link.attempts += 1;
      link.lastError = messageOf(error);
      link.nextRetryAt = undefined;
      if (!(error instanceof NoWayThere)) tryLater(targetId, ports.isHurried() ? HURRIED_RETRY_MS : RETRY_MS);
      else if (ports.isUsed(targetId)) ports.refused(targetId);
      else release(targetId);
      throw error;
    }
  }

  /** By this way from now on. When it does not lead to the Core, the one before does. */
  async function changeWay(targetId: string, way: CoreWay): Promise<void> {
    const link = links.get(targetId);
    if (!link) return connect(targetId);
    try {
      await link.connection.open(way);
    } catch (error) {
      if (!link.connection.isOpen && link.nextRetryAt === undefined) tryLater(targetId, FIRST_RETRY_MS);
      throw error;
    }
    isThere(targetId, link);
  }

  function isThere(targetId: string, link: Link & { timer?: NodeJS.Timeout }): void {
    clearTimeout(link.timer);
    Object.assign(link, { attempts: 0, nextRetryAt: undefined, lastError: undefined });
    ports.connected(targetId);
    void measure(link);
  }

  async function measure(link: Link): Promise<void> {
    try {
      const latencyMs = Math.round(await link.connection.probeLatency());
      if (latencyMs === link.latencyMs) return;
      link.latencyMs = latencyMs;
      ports.changed();
    } catch {
      // The line itself notices when it is dead.
    }
  }
  const measuring = setInterval(() => {
    for (const link of links.values()) if (link.connection.isOpen) void measure(link);
  }, LATENCY_MS).unref();

  const leaving = new Set<CoreConnection>();
  function release(targetId: string): void {
    const link = links.get(targetId);
    if (!link) return;
    links.delete(targetId);
    clearTimeout(link.timer);
    const { connection } = link;
    connection.hangUp();
    leaving.add(connection);
    setTimeout(() => leaving.delete(connection) && connection.close(), LAST_ANSWERS_MS).unref();
  }

  return {
    get: (targetId: string): Link | undefined => links.get(targetId),
    connect,
    changeWay,
    releaseUnused(): void {
      for (const targetId of links.keys()) if (!ports.isUsed(targetId)) release(targetId);
    },
    close(): void {
      clearInterval(measuring);
      for (const targetId of links.keys()) release(targetId);
      for (const connection of leaving) connection.close();
    },
  };
}
