/**
 * Where tunnels may lead while a page shows a local file. It has read what lies beside it, and browsers connect before
 * anybody asks for anything, and for calls: the name of a place is enough to carry a secret there. So then only those
 * places are reached that somebody else has asked for, by a browser that asks for pages.
 */
import { until } from "../page/limits";
import { TLS_HANDSHAKE } from "./first-words";

const MOST_PLACES = 10_000;
/** A browser tells of a request at about the time when it connects for it. */
const NEWS_MS = 1000;
/** What a page begins at its end arrives a moment later. */
const LAST_STEPS_MS = 3000;

export function createOutsideAccess() {
  const asked = new Set<string>();
  /** And until when they count. */
  const localPages = new Map<object, number>();

  function isGuarded(): boolean {
    for (const [page, end] of localPages) if (end < performance.now()) localPages.delete(page);
    return localPages.size > 0;
  }

  return {
    isGuarded,
    shows(page: object, isLocalFile: boolean): void {
      if (isLocalFile) localPages.set(page, Infinity);
      else if (localPages.get(page) === Infinity) localPages.set(page, performance.now() + LAST_STEPS_MS);
    },
    ask(place: string): void {
      asked.delete(place);
      asked.add(place);
      if (asked.size > MOST_PLACES) asked.delete(asked.keys().next().value!);
    },
    mayReach: async (place: string) => !isGuarded() || until(() => asked.has(place), NEWS_MS),
    /** Judges a tunnel by what the browser first says in it. Calls speak another language. */
    mayEnter: (first: Buffer) =>
      first[0] === TLS_HANDSHAKE ? first.includes("\x08http/1.1") : /^GET \S+ HTTP\//.test(first.toString("latin1")),
  };
}
