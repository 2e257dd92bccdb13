import type { Page } from "playwright-core";

/**
 * Does something, and tells for each of the texts how long it took from the key or click to the end of the frame that
 * showed it in the last message. It is all timed in the page.
 */
export async function timeUntilShown(page: Page, texts: string[], act: () => Promise<void>): Promise<number[]> {
  const timing = await page.evaluateHandle((wanted) => {
    let startedAt = Number.NaN;
    for (const name of ["keydown", "pointerdown"]) {
      addEventListener(name, ({ timeStamp }) => (startedAt ||= timeStamp), { capture: true, once: true });
    }
    function isInView(text: string): boolean {
      const message = [...document.querySelectorAll("[data-message-id]")].at(-1);
      const paragraph = [...(message?.querySelectorAll("p") ?? [])].at(-1);
      const view = message?.closest(".riziro-scroll-region");
      if (!paragraph || !view || !message?.textContent.includes(text)) return false;
      return paragraph.getBoundingClientRect().bottom <= view.getBoundingClientRect().bottom;
    }
    async function timeAll(): Promise<number[]> {
      const times: number[] = [];
      for (const text of wanted) {
        do await new Promise(requestAnimationFrame);
        while (!isInView(text));
        // A message that is posted in a frame arrives when the frame has been drawn.
        await new Promise((resolve) => {
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = resolve;
          port2.postMessage(null);
        });
        times.push(performance.now() - startedAt);
      }
      return times;
    }
    return { times: timeAll() };
  }, texts);
  await act();
  return timing.evaluate(({ times }) => times);
}
