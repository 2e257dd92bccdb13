/*
 * Runs insertSpokenText on two small pages, one with the home field and one with an unrelated
 * input, then compares the field's value and the clipboard calls: the words must end up in exactly
 * one of the two.
 */
import { expect, test, vi } from "vitest";
import { insertSpokenText } from "./insert-spoken-text";

vi.mock("../../lib/desktop-api", () => ({ desktopAPI: {} }));

test.each([
  { page: `<textarea data-riziro-navigation-home></textarea>`, written: "你好", copied: [] },
  { page: `<main><input value="每日汇总" /></main>`, written: "每日汇总", copied: ["你好"] },
])("spoken words go where messages are written, and into no other field: $page", async ({ page, written, copied }) => {
  Object.assign(HTMLElement.prototype, { checkVisibility: () => true, scrollIntoView() {} });
  // The true result is what makes insertSpokenText return before it reaches the clipboard.
  document.execCommand = (_, __, text) => ((document.activeElement as HTMLInputElement).value += text) !== "";
  const writeText = vi.fn<(text: string) => Promise<void>>().mockResolvedValue();
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  document.body.innerHTML = page;
  await insertSpokenText("你好");
  expect(document.querySelector<HTMLInputElement>("input, textarea")!.value).toBe(written);
  expect(writeText.mock.calls.flat()).toEqual(copied);
});
