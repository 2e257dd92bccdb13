/*
 * Sets up the chat composer's scenes: empty, with the model menu open, and holding a pasted draft
 * that mixes bold text, a nested list, code and a table.
 */
import { editorOf } from "../frame/chat";
import type { Screen } from "./screen";

const conversations = [{ title: "季度总结", messages: ["帮我看看这份总结", "好的，请把内容发给我。"] }];
const draft = [
  "请按**下面的要求**改写，`build_report` 不要动：",
  "1. 先给结论\n2. 数字保留一位小数\n   - 同比和环比都要",
  "```py\ndef build_report(rows):\n    return sum(r.total for r in rows)\n```",
  "| 季度 | 收入 |\n| --- | --- |\n| 一季度 | 1,280 |",
].join("\n\n");

export const composerScreens: Screen[] = [
  { name: "composer-empty", chat: { conversations }, show: async () => {} },
  {
    name: "composer-models",
    chat: { conversations, providers: ["anthropic-compatible", "custom", "google"] },
    show: (page) => page.getByRole("button", { name: /^模型：/ }).click(),
  },
  {
    name: "composer-rich",
    chat: { conversations, settings: { richTextRenderingEnabled: true } },
    async show(page) {
      // A dispatched paste event inserts nothing by itself, so the text can only arrive through
      // the editor's own paste handling. The draft is passed in because the callback runs in the
      // browser.
      await editorOf(page).evaluate((field, text) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData("text/plain", text);
        field.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
      }, draft);
    },
  },
];
