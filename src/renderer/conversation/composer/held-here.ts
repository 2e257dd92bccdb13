/** Messages that have left their draft and can still return to it. */

const returned = new WeakSet<object>();

/** Once: a window that was about to close may have done so already. */
export function returnOnce(message: object, putBack: () => void): void {
  if (returned.has(message)) return;
  returned.add(message);
  putBack();
}

/**
 * Waits for a message's files, or for the person. Until then only this page has the message: a window that closes puts it
 * back into the draft, which outlasts it, and the answer is undefined. `giveBack` does so with `returnOnce`.
 */
export async function whileHeldHere<Answer>(
  message: object,
  giveBack: () => void,
  wait: Promise<Answer>,
): Promise<Answer | undefined> {
  window.addEventListener("riziro:closing", giveBack);
  try {
    const answer = await wait;
    return returned.has(message) ? undefined : answer;
  } finally {
    window.removeEventListener("riziro:closing", giveBack);
  }
}
