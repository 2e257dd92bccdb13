/**
 * Which places of this machine and its network pages may reach right now: those that one of them was allowed to load. All
 * others stay closed, whoever asks: a browser also sends requests that belong to no page.
 */
import type { IncomingHttpHeaders } from "node:http";
import { setTimeout as pass } from "node:timers/promises";
import { TLS_HANDSHAKE } from "./first-words";
import { isLocalOrPrivateHost } from "./page-addresses";

const OPEN_MS = 60_000;
/** A browser tells of a socket at about the time when it opens it. */
const SOCKET_NEWS_MS = 100;
const SOCKET_REFUSED_MS = 1000;
const MOST_REQUESTS = 10_000;

export function createLocalAccess() {
  const allowed = new Map<string, number>();
  const allowedRequests = new Map<string, number>();
  const refusedSockets = new Map<string, number>();
  const isRecent = (times: Map<string, number>, place: string, age: number) =>
    performance.now() - (times.get(place) ?? -Infinity) < age;

  const isOpen = (place: string) => isRecent(allowed, place, OPEN_MS);

  return {
    allow(place: string, address: string): void {
      allowed.set(place, performance.now());
      allowedRequests.set(address, performance.now());
      if (allowedRequests.size > MOST_REQUESTS) allowedRequests.delete(allowedRequests.keys().next().value!);
    },
    refuseSocket: (place: string) => void refusedSockets.set(place, performance.now()),
    isOpen,

    /** Judges a request that can be read. Those of workers are not held, but say where they come from. */
    mayAsk: (place: string, address: string, headers: IncomingHttpHeaders) =>
      isOpen(place) && (isRecent(allowedRequests, address, OPEN_MS) || comesFromHere(headers)),

    /** Judges a tunnel by what the browser first says in it. */
    async mayEnter(place: string, first: Buffer): Promise<boolean> {
      // Without encryption tunnels are only for WebSockets, which name the page that opens them.
      if (first[0] !== TLS_HANDSHAKE) {
        const origin = /^origin: *(\S+)\r$/im.exec(first.toString("latin1"))?.[1];
        return isLocalOrPrivateHost(URL.parse(origin ?? "")?.hostname ?? "");
      }
      // With it they are the only connections that do not offer the newer protocol.
      if (first.includes("\x02h2")) return isOpen(place);
      await pass(SOCKET_NEWS_MS);
      return isOpen(place) && !isRecent(refusedSockets, place, SOCKET_REFUSED_MS);
    },
  };
}

function comesFromHere({ origin, referer, ...headers }: IncomingHttpHeaders): boolean {
  const from = URL.parse(referer ?? origin ?? "")?.hostname;
  if (from) return isLocalOrPrivateHost(from);
  // Told only to this machine.
  return /^(none|same-origin|same-site)$/.test(String(headers["sec-fetch-site"]));
}
