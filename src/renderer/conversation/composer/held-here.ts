import { whileWaiting } from "../../lib/while-waiting";

/** Messages that have left their draft and can still return to it. */

const returned = new WeakSet<object>();

/** Once: a window that was about to close may have done so already. */
export function returnOnce(message: object, putBack: () => void): void {
  if (returned.has(message)) return;
  returned.add(message);
  putBack();
}

/** How the messages return for which somebody waits here. The oldest first. */
const held = new Set<() => void>();
/** Each returns in front of those that are there already. */
const giveAllBack = () => [...held].reverse().forEach((giveBack) => giveBack());

/**
 * Waits for a message's files, or for the person. Until then only this page has the message: a window that closes puts it
 * back into the draft, which outlasts it, and the answer is undefined. `giveBack` does so with `returnOnce`.
 */
export async function whileHeldHere<Answer>(
  message: object,
  giveBack: () => void,
  wait: Promise<Answer>,
): Promise<Answer | undefined> {
  held.add(giveBack);
  window.addEventListener("riziro:closing", giveAllBack);
  try {
    const answer = await wait;
    return returned.has(message) ? undefined : answer;
  } finally {
    held.delete(giveBack);
    if (held.size === 0) window.removeEventListener("riziro:closing", giveAllBack);
  }
}

/** `whileHeldHere` for files, of which the person reads meanwhile. */
export const whileFilesArrive = (message: object, giveBack: () => void, arrival: Promise<boolean>) =>
  whileWaiting("正在保存附件，完成后发送", whileHeldHere(message, giveBack, arrival));
