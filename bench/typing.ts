/*
 * Measures the time from a key to the end of the frame that shows it, in an empty composer and in
 * one with a long draft. keyTimes presses 35 letters one after the other and returns a time for
 * each.
 */
import type { Locator } from "playwright-core";
import { composerOf, startChat } from "../e2e/frame/chat";
import { removeFolder } from "../tools/testing/remove-folder";
import type { Measurement } from "./measurement";

/**
 * Each line is padded to 49 characters, so with the line breaks the draft has 1000 × 49 + 999 =
 * 49,999.
 */
const longDraft = Array.from({ length: 1000 }, (_, line) =>
  `第 ${line} 行 read_file(path) 返回了`.padEnd(49, "很长的内容"),
).join("\n");

export const typingInLongDraft: Measurement = {
  title: "在五万字的草稿里打字，从按键到画面",
  bare: "在空的输入框里打字",
  aim: { atMostMs: 33 },
  async run() {
    const { page, provider, riziro } = await startChat();
    try {
      const editor = composerOf(page).and(page.locator("[contenteditable]"));
      // This must come first, while the field is empty. The draft is then inserted into the same
      // field.
      const bare = await keyTimes(editor);
      await page.keyboard.insertText(longDraft);
      return { ours: await keyTimes(editor), bare };
    } finally {
      await riziro.end();
      await provider.close();
      await removeFolder(riziro.home);
    }
  },
};

/** Each from the key to the end of the frame that shows it. */
export async function keyTimes(editor: Locator): Promise<number[]> {
  const times: number[] = [];
  for (const key of "thequickbrownfoxjumpsoverthelazydog") {
    // The object keeps evaluateHandle from waiting for the promise, which settles only after the
    // key below.
    const next = await editor.evaluateHandle((field) => ({
      time: new Promise<number>((resolve) => {
        const pressed = ({ timeStamp }: Event) => {
          const shown = () => resolve(performance.now() - timeStamp);
          field.addEventListener("input", () => requestAnimationFrame(() => setTimeout(shown)), { once: true });
        };
        field.addEventListener("keydown", pressed, { once: true });
      }),
    }));
    await editor.press(key);
    times.push(await next.evaluate(({ time }) => time));
  }
  return times;
}
