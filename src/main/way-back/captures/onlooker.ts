/**
 * Hears of files that change while agents work. What a person saves in the middle of a command would else be taken for its
 * work, and where they write between two calls, they may go on to.
 */
import type { Witness } from "./workspace-shadow";

/** Editors also make files beside the one that they save. */
const MOST_HEARD = 12;
const TOGETHER_MS = 60;
/** We may hear of what a call has written after its end. */
const CALL_MS = 500;

/** `glance` looks at these files at once. */
export function createOnlooker(witnesses: ReadonlySet<Witness>, glance: (paths: readonly string[]) => Promise<void>) {
  const heard = new Set<string>();
  let timer: NodeJS.Timeout | undefined;

  function tell(): void {
    const paths = [...heard];
    heard.clear();
    timer = undefined;
    if (paths.length > MOST_HEARD) return;
    const since = performance.now() - CALL_MS;
    if ([...witnesses].some((witness) => witness.callsSince(since).length > 0)) void glance(paths).catch(() => {});
    else witnesses.forEach((witness) => void witness.noteInHand(paths));
  }

  return function hear(path: string): void {
    if (witnesses.size === 0) return;
    heard.add(path);
    timer ??= setTimeout(tell, TOGETHER_MS).unref();
  };
}
