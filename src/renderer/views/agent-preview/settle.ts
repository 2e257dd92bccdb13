import { whenWaited } from "../../lib/when-waited";

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Until what has just been laid out is painted: viewers draw in a frame of their own, or a little later. */
export async function settle(): Promise<void> {
  await nextFrame();
  await nextFrame();
  await pause(140);
  await nextFrame();
  await nextFrame();
}

const QUIET_MS = 600;

/** Until nothing has changed in the place for a while: parsers, formulas and colours of code are loaded as they are needed. */
export function quietIn(place: HTMLElement): Promise<void> {
  return new Promise((resolve) => {
    const done = () => {
      observer.disconnect();
      resolve();
    };
    let timer = window.setTimeout(done, QUIET_MS * 3);
    const observer = new MutationObserver(() => {
      clearTimeout(timer);
      timer = window.setTimeout(done, QUIET_MS);
    });
    observer.observe(place, { subtree: true, childList: true, characterData: true, attributes: true });
  });
}

/** Rejects with this message when the work takes too long. */
export function within<Value>(limitMs: number, message: string, work: Promise<Value>): Promise<Value> {
  let endWait = () => {};
  const late = new Promise<never>((_, reject) => {
    endWait = whenWaited(limitMs, () => reject(new Error(message)));
  });
  return Promise.race([work, late]).finally(() => endWait());
}
