/** Whether somebody can scroll through a very long file, and through all that has changed in one. */
import type { Page } from "playwright-core";
import { askAgent, reply, startAgent } from "../e2e/frame/agent";
import { commitFiles, writeFiles } from "../tools/sample-repository";
import { framesDuring } from "./frames";
import { once, slowest, type Measurement, type Times } from "./measurement";
import { workWith } from "./work-with";

const FRAMES = 300;
/**
 * The word goes into the name on every line, so texts made with "before" and "after" differ in all
 * of their lines.
 */
const lines = (count: number, word: string) =>
  Array.from({ length: count }, (_, line) => `export const ${word}${line} = format("第 ${line} 行", ${line}); // 说明`);

/**
 * Both measurements read one recording: the first to run starts the app, and the other gets the
 * same promise. A recording that failed is kept too, so the second then fails with it.
 */
const recorded = once(record);
const measurement = (of: "file" | "changes", title: string): Measurement => ({
  title,
  bare: "静止窗口的帧",
  aim: { atMostMs: 50 },
  // With a share of 1 the last of the sorted times is taken, which is the longest frame of each
  // side.
  run: async () => slowest(1, (await recorded())[of]),
});

export const longFiles = [
  measurement("file", "滚过 5 万行的文件，最长的帧"),
  measurement("changes", "滚过 5000 行的改动，最长的帧"),
];

async function record(): Promise<Record<"file" | "changes", Times>> {
  return workWith(await startAgent({ project: true }), async ({ page, provider, cwd }) => {
    // The old text is committed and then overwritten, so that the working copy has changes to
    // show.
    commitFiles(cwd, { "changed.ts": lines(4999, "before").join("\n") });
    writeFiles(cwd, { "changed.ts": lines(4999, "after").join("\n"), "long.ts": lines(50_000, "value").join("\n") });
    provider.play(reply({ say: "看 [long.ts](long.ts)" }));
    await askAgent(page, "有哪些文件？");
    // Three seconds without any action serve as the bare side of both measurements.
    const bare = await framesDuring(page, () => page.waitForTimeout(3_000));

    await page.locator('[data-file-chip="long.ts"]').click();
    // Waits for a styled piece within a line, not just for the text, before the scrolling begins.
    await page.locator(".cm-line [style]").first().waitFor();
    const file = await framesDuring(page, () => scroll(page, ".cm-scroller"));

    await page.keyboard.press("ControlOrMeta+Shift+B");
    const panel = page.getByRole("complementary", { name: "文件面板" });
    await panel.getByRole("button", { name: "改动", exact: true }).click();
    await panel.getByRole("button", { name: "changed.ts" }).click();
    await page.locator("diffs-container [data-line] span").first().waitFor();
    const changes = await framesDuring(page, () => scroll(page, ".preview-diff"));
    return { file: { ours: file, bare }, changes: { ours: changes, bare } };
  });
}

/** As a hand does that looks for a place: quickly, and now and then by a whole page. */
function scroll(page: Page, selector: string): Promise<void> {
  // The function runs in the page and cannot see this module's constants, so the number of frames
  // is handed to it.
  return page.locator(selector).evaluate(
    (area, frames) =>
      new Promise<void>((resolve) => {
        let left = frames;
        const step = () => {
          // From 300 down to 0 there are 301 steps: 31 of 1,200 pixels and 270 of 150, together
          // 77,700 pixels, if the area is that long.
          area.scrollTop += left % 10 === 0 ? 1_200 : 150;
          if (left-- > 0) requestAnimationFrame(step);
          else resolve();
        };
        step();
      }),
    FRAMES,
  );
}
