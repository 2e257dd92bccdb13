const PARTS = 10;

/**
 * Calls back when this page has waited for so long, unless the returned function is called. While the page stands still it
 * hears no answer, so it never gives up right after that. One that always hangs gives up after twice the time.
 */
export function whenWaited(limitMs: number, giveUp: () => void): () => void {
  const partMs = limitMs / PARTS;
  let parts = 0;
  let timer = 0;
  function waitOn(): void {
    const since = performance.now();
    timer = window.setTimeout(() => {
      parts++;
      const stoodStill = performance.now() - since > 2 * partMs;
      if (parts < PARTS || (stoodStill && parts < 2 * PARTS)) waitOn();
      else giveUp();
    }, partMs);
  }
  waitOn();
  return () => clearTimeout(timer);
}
