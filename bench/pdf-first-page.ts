/*
 * Times the first page of a 500-page PDF against that of a PDF with a single page. All files are
 * written to the agent's folder and linked in one reply, whose chips are then clicked. One file is
 * opened without counting, and seven pairs follow, short before long.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { askAgent, reply, startAgent } from "../e2e/frame/agent";
import { pdfWith } from "../tools/sample-files/pdf";
import type { Measurement, Times } from "./measurement";
import { workWith } from "./work-with";

/** Each is opened once, after a first one: by then the viewer is there. */
const pairs = Array.from({ length: 7 }, (_, run) => [`一页${run}`, `五百页${run}`] as const);

export const pdfFirstPage: Measurement = {
  title: "500 页 PDF 的第一页",
  bare: "只有一页的 PDF",
  aim: { atMostTimesBare: 1.5 },
  async run() {
    return workWith(await startAgent(), async ({ page, provider, cwd }) => {
      const names = ["热身", ...pairs.flat()];
      for (const name of names) {
        // Each page bears the name of its file, so text left from the file before cannot pass for
        // the new one.
        const pages = Array.from({ length: name.startsWith("五百页") ? 500 : 1 }, (_, index) => `${name} ${index + 1}`);
        writeFileSync(path.join(cwd, `${name}.pdf`), pdfWith(...pages));
      }
      // The angle brackets keep a path with spaces whole in a Markdown link.
      provider.play(reply({ say: names.map((name) => `- [${name}](<${path.join(cwd, name)}.pdf>)`).join("\n") }));
      await askAgent(page, "有哪些文件？");
      await timeFirstPage(page, "热身");
      const times: Times = { ours: [], bare: [] };
      for (const [short, long] of pairs) {
        times.bare.push(await timeFirstPage(page, short));
        times.ours.push(await timeFirstPage(page, long));
      }
      return times;
    });
  },
};

/** From the click until the page is drawn and its text can be selected. */
async function timeFirstPage(page: Page, name: string): Promise<number> {
  // The listener must be in place before the click. The promise is wrapped in an object because a
  // bare one would be awaited right here, and the click that lets it end would not come.
  const timing = await page.evaluateHandle((wanted) => {
    let startedAt = Number.NaN;
    addEventListener("pointerdown", ({ timeStamp }) => (startedAt = timeStamp), { capture: true, once: true });
    // Spaces are taken out before comparing, as the text layer may break the text up: "一页0 1" is
    // found as "一页01".
    const isDrawn = () =>
      [...document.querySelectorAll(".pdfViewer .page[data-loaded] .textLayer")].some(({ textContent }) =>
        textContent.replaceAll(/\s/g, "").includes(`${wanted}1`),
      );
    async function time(): Promise<number> {
      do await new Promise(requestAnimationFrame);
      while (!isDrawn());
      return performance.now() - startedAt;
    }
    return { time: time() };
  }, name);
  await page.locator(`[data-file-chip$="/${name}.pdf"]`).click();
  // Now the promise itself is returned, so this waits for the drawn page.
  return timing.evaluate(({ time }) => time);
}
