// The sheet that covers a window while its page starts stands in index.html and listens to these events.

export function announcePageReady(): void {
  window.dispatchEvent(new Event("riziro:page-ready"));
}

/** The sheet comes back with a sentence and a way to try again. */
export function announcePageFailure(): void {
  window.dispatchEvent(new Event("riziro:page-failed"));
}
