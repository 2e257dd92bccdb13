import type { Page } from "playwright-core";

/** How long each frame of the page took while the work was done. */
export async function framesDuring(page: Page, work: () => Promise<void>): Promise<number[]> {
  const times = await page.evaluateHandle(() => {
    const all: number[] = [];
    const note = () => void (Object.isFrozen(all) || (all.push(performance.now()), requestAnimationFrame(note)));
    requestAnimationFrame(note);
    return all;
  });
  await work();
  return times.evaluate((all) =>
    Object.freeze(all)
      .slice(1)
      .map((time, index) => time - all[index]!),
  );
}
