/*
 * Sets up scenes of attachments waiting in the composer, sent with a question, reopened for
 * editing and previewed. All of them build on `attach`, which picks files and waits until they are
 * listed, and `askWithFiles`, which then sends a question with them.
 */
import type { Page } from "playwright-core";
import { pdfWith } from "../../tools/sample-files/pdf";
import { pngOf } from "../../tools/sample-files/png";
import { ask, messagesOf } from "../frame/chat";
import type { Screen } from "./screen";

/**
 * Order matters, because `attach` takes files from the front: 1 gives one picture, 3 gives both
 * pictures and the contract, and the full set adds the scan.
 */
const files = [
  { name: "现状.png", mimeType: "image/png", buffer: pngOf([90, 160, 230], 1600, 1000) },
  { name: "方案.png", mimeType: "image/png", buffer: pngOf([230, 160, 90], 600, 900) },
  { name: "关于第三季度华东区经销商返利政策调整的合同（法务已确认）.pdf", mimeType: "", buffer: pdfWith("甲方") },
  { name: "扫描件.pdf", mimeType: "", buffer: pdfWith("") },
];

async function attach(page: Page, count = files.length): Promise<void> {
  await page.locator("input[type=file]").setInputFiles(files.slice(0, count));
  await page.getByRole("list", { name: "待发送的附件" }).getByRole("img").first().waitFor();
  // Only the full set contains the file expected to be marked unreadable, so waiting for that mark
  // with fewer files would time out.
  if (count === files.length) await page.getByText("无法读取", { exact: true }).waitFor();
}

async function askWithFiles(page: Page, count?: number): Promise<void> {
  await attach(page, count);
  await ask(page, "请比较这两个方案。");
}

const chat = { chat: {}, replies: [{ steps: [{ say: "第二个方案更清楚。" }] }] };

export const attachmentScreens: Screen[] = [
  {
    ...chat,
    name: "attachments",
    async show(page) {
      await askWithFiles(page);
      // Attached again without sending, so the same files show both in the sent question and in
      // the composer.
      await attach(page);
    },
  },
  {
    ...chat,
    name: "attachments-edit",
    async show(page) {
      await askWithFiles(page, 1);
      await askWithFiles(page, 3);
      await messagesOf(page, "user").last().hover();
      await page.getByRole("button", { name: "编辑后重发" }).last().click();
    },
  },
  {
    ...chat,
    name: "attachments-preview",
    async show(page) {
      await askWithFiles(page, 1);
      await page.getByRole("button", { name: "预览 现状.png" }).click();
    },
  },
];
