/*
 * Follows attached files from the composer to the provider's request and to the attachments folder
 * on disk. Files are written under the program's home, then picked, dropped or pasted. The tests
 * compare three views of them: the tiles in the draft, the content of the last streamed request,
 * and the files in storage. Picking and dropping return before the files are taken in, so the
 * tiles or a notice are usually polled before a question is sent.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { previewDir } from "../src/main/application/housekeeping/categories";
import type { ModelProvider } from "../tools/model-provider";
import { pdfWith } from "../tools/sample-files/pdf";
import { pngOf } from "../tools/sample-files/png";
import { ask, composerOf, editorOf, messagesOf, replyHasEnded, send, storedMessages } from "./frame/chat";
import type { Riziro } from "./frame/riziro";
import { dropFiles } from "./frame/drag";
import { createPicker } from "./frame/picker";
import { startScreenReader } from "./frame/screen-reader";
import { test } from "./frame/test";

/**
 * Two colours with different bytes, so that a request shows which picture it carries even when
 * both files have the same name.
 */
const [red, blue] = [pngOf([255, 0, 0]), pngOf([0, 0, 255])];

/**
 * `name` may contain folders, which are created as needed. That is how two files called a.png can
 * exist side by side.
 */
function fileOf({ home }: Riziro, name: string, content: string | Buffer): string {
  const file = path.join(home, "files", name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

async function pick(page: Page, ...files: string[]): Promise<void> {
  // The wait begins before the click, as the event could otherwise pass unseen. It is awaited only
  // afterwards.
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "添加附件" }).first().click();
  await (await chooser).setFiles(files);
}

/**
 * Reads the names from the labels of the remove buttons: "移除 a.png" loses its first three
 * characters and leaves "a.png". Tiles that are still busy are left out, so callers poll until the
 * list is complete.
 */
const tilesOf = (place: Page) =>
  place
    .getByRole("listitem")
    .and(place.locator("[aria-busy=false]"))
    .getByRole("button", { name: /^移除 / })
    .evaluateAll((buttons) => buttons.map(({ ariaLabel }) => ariaLabel!.slice(3)));

/**
 * A recursive listing names folders too. They drop out because a name without an extension gives
 * an empty string, which the filter takes as no. A folder that does not exist yet counts as no
 * files.
 */
function storedFiles({ root }: Riziro): string[] {
  const folder = path.join(root, "attachments");
  return existsSync(folder) ? readdirSync(folder, { recursive: true, encoding: "utf8" }).filter(path.extname) : [];
}

/** The questions of the last request for a reply. */
function questionsSent({ requests }: ModelProvider) {
  type Part = { text?: string; source?: { data: string } };
  type Body = { stream?: boolean; messages: { role: string; content: string | Part[] }[] };
  // Requests that are not streamed are passed over. At least one streamed request must have been
  // made, or this line throws.
  const { messages } = requests.map(({ body }) => body as Body).findLast(({ stream }) => stream)!;
  // Plain strings are first turned into a single part, so that both forms of content are read
  // alike. The leading line with the time of asking is cut off because it differs on every run.
  // `flatMap` unpacks arrays only, so each Buffer stays one picture.
  return messages
    .filter(({ role }) => role === "user")
    .map(({ content }): Part[] => (typeof content === "string" ? [{ text: content }] : content))
    .map((parts) => ({
      text: parts
        .map(({ text = "" }) => text)
        .join("")
        .replace(/^<asked-at>.*\n/, ""),
      pictures: parts.flatMap(({ source }) => (source ? Buffer.from(source.data, "base64") : [])),
    }));
}

test("files wait in the draft, reach the provider, outlast their own loss and leave with their messages", async ({
  startChat,
  startRiziro,
}) => {
  const { page: first, provider, riziro } = await startChat({ conversations: [{ title: "甲" }, { title: "乙" }] });
  provider.play({ steps: [{ say: "看到了" }] });
  // Nine characters repeated 20,000 times, 180,000 in all, which must reach the provider uncut.
  const longText = "很长的一行文字。\n".repeat(20_000);
  const { told } = await startScreenReader(first);
  await pick(first, fileOf(riziro, "left/a.png", red), fileOf(riziro, "长文.txt", longText));
  await expect.poll(told).toContain("已附加：a.png、长文.txt");
  // These come by dropping, the first two by picking, and both kinds must end up in one list in
  // the order they were added. The four bytes of 国标.txt are not valid UTF-8, yet the provider is
  // expected to get 你好.
  await dropFiles(
    composerOf(first),
    fileOf(riziro, "right/a.png", blue),
    fileOf(riziro, "国标.txt", Buffer.from("c4e3bac3", "hex")),
    fileOf(riziro, "合同.pdf", pdfWith("甲方应当付款")),
  );
  const names = ["a.png", "长文.txt", "a.png", "国标.txt", "合同.pdf"];
  await expect.poll(() => tilesOf(first)).toEqual(names);
  // Waiting files belong to one conversation: the other tab shows none, and they are back on
  // return.
  await first.getByRole("tab", { name: "乙" }).click();
  await expect.poll(() => tilesOf(first)).toEqual([]);
  await first.getByRole("tab", { name: "甲" }).click();
  await expect.poll(() => tilesOf(first)).toEqual(names);

  // The same home is used again, so the tiles can only come from what was saved to disk.
  await riziro.stop();
  const page = await (await startRiziro({ home: riziro.home })).mainWindow();
  await expect.poll(() => tilesOf(page)).toEqual(names);
  await page.getByRole("button", { name: /^模型：/ }).waitFor();
  await ask(page, "请看");
  expect(await tilesOf(page)).toEqual([]);
  const documents = Object.entries({ "长文.txt": longText, "国标.txt": "你好", "合同.pdf": "甲方应当付款" })
    .map(([name, text]) => `\n<file name="${name}">\n${text}\n</file>`)
    .join("");
  // Red before blue shows that the two files named a.png were neither merged nor swapped.
  expect(questionsSent(provider)).toEqual([{ text: `请看${documents}`, pictures: [red, blue] }]);

  // Removes the stored copy of the first attachment, the red picture, behind the program's back.
  rmSync(path.join(riziro.root, "attachments", storedMessages(riziro)[0]!.attachments![0]!.localPath));
  // The reload is put off with a timer so that `evaluate` can return before its page goes away.
  // The wait for the load event is set up first.
  await Promise.all([page.waitForEvent("load"), page.evaluate(() => void setTimeout(() => location.reload()))]);
  await page.getByText("文件已丢失").waitFor();
  await page.getByRole("button", { name: /^模型：/ }).waitFor();
  await pick(page, fileOf(riziro, "补充.md", "补充"));
  await ask(page, "再看");
  // The earlier question is sent again as history. A note stands in for the lost picture, while
  // the blue one still goes along.
  expect(questionsSent(provider)).toEqual([
    { text: expect.stringContaining("[图片读取失败: 附件文件不存在"), pictures: [blue] },
    { text: expect.stringContaining("补充.md"), pictures: [] },
  ]);

  // Five were stored, one was deleted by hand and 补充.md was added, which makes five again.
  // Deleting the last question takes its one file, and deleting the conversation takes the other
  // four.
  expect(storedFiles(riziro)).toHaveLength(5);
  await messagesOf(page, "user").last().hover();
  await messagesOf(page, "user").last().getByRole("button", { name: "删除" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await expect.poll(() => storedFiles(riziro)).toHaveLength(4);
  await page.getByRole("list", { name: "对话" }).getByRole("button", { name: "甲" }).first().press("Control+Delete");
  await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
  await expect.poll(() => storedFiles(riziro)).toEqual([]);
});

test("what cannot go is told of, a refused question keeps its files, and a long paste becomes one", async ({
  startChat,
}) => {
  const { page, provider, riziro } = await startChat({ settings: { longTextPasteAsAttachmentEnabled: true } });
  const large = fileOf(riziro, "folder/大.mp4", "");
  // One byte more than the limit of 100 × 1024 × 1024. Setting the length avoids writing that much
  // data.
  truncateSync(large, 100 * 1024 * 1024 + 1);
  await dropFiles(editorOf(page), path.dirname(large), large);
  await page.getByText("不能添加文件夹，请选择其中的文件：folder").waitFor();
  await page.getByText("以下文件超过 100MB，Chat 附件暂不支持，已跳过：大.mp4").waitFor();
  // The first 20 bytes of a picture are too few to show, while the program file can be attached
  // but not read by the model. Only the second leaves a tile, and once that is removed storage
  // must be empty, so nothing of the damaged picture was kept.
  await pick(page, fileOf(riziro, "坏.png", red.subarray(0, 20)), fileOf(riziro, "程序.exe", "MZ\0\0"));
  await page.getByText(/图片已损坏或格式不受支持.*坏\.png/).waitFor();
  await page.getByText("模型读不到「程序.exe」的内容").waitFor();
  await page.getByRole("button", { name: "移除 程序.exe" }).click();
  await expect.poll(() => storedFiles(riziro)).toEqual([]);

  await pick(page, fileOf(riziro, "a.txt", "甲"), fileOf(riziro, "b.png", blue));
  await expect.poll(() => tilesOf(page)).toEqual(["a.txt", "b.png"]);
  rmSync(
    path.join(
      riziro.root,
      "attachments",
      storedFiles(riziro).find((name) => name.endsWith(".txt"))!,
    ),
  );
  await send(page, "请看");
  await page.getByText("附件「a.txt」数据已丢失，请重新添加后再发送").first().waitFor();
  // The refused question must leave both tiles in place, so the person can remove the lost file
  // and keep the other.
  await expect.poll(() => tilesOf(page)).toEqual(["a.txt", "b.png"]);

  await page.getByRole("button", { name: "移除 a.txt" }).click();
  // Sends without any text: a picture alone is enough for a question.
  await send(page, "");
  await messagesOf(page, "assistant").waitFor();
  await replyHasEnded(page);
  expect(questionsSent(provider)).toMatchObject([{ pictures: [blue] }]);

  // No provider takes it in its full width, and the person keeps it.
  const original = pngOf([255, 0, 0], 10_000, 50);
  await pick(page, fileOf(riziro, "全景.png", original));
  await expect.poll(() => tilesOf(page)).toEqual(["全景.png"]);
  await ask(page, "在哪里");
  const panorama = questionsSent(provider).at(-1)!.pictures[0]!;
  // Finds the JPEG frame header. After the two marker bytes come two of length and one of
  // precision, then the height at offset 5 and the width at offset 7. The picture of 10,000 by 50
  // must arrive as 8000 by 40, both sides times 0.8.
  const frame = panorama.indexOf(Buffer.of(0xff, 0xc0));
  expect([panorama.readUInt16BE(frame + 7), panorama.readUInt16BE(frame + 5)]).toEqual([8000, 40]);
  const { attachments = [] } = storedMessages(riziro).findLast(({ role }) => role === "user")!;
  // The stored file must equal the original byte for byte, so the smaller picture is made for the
  // request alone.
  expect(readFileSync(path.join(riziro.root, "attachments", attachments[0]!.localPath))).toEqual(original);

  const pasted = "长文".repeat(10_000);
  await page.evaluate((text) => navigator.clipboard.writeText(text), pasted);
  await composerOf(page).press("ControlOrMeta+V");
  await page.getByRole("button", { name: /^查看 粘贴文本/ }).click();
  // The same text is pasted twice. The first time it is put back into the composer, which must
  // remove the tile. The second time it stays a file and is sent.
  await page.getByRole("dialog").getByRole("button", { name: "放回输入框" }).click();
  await expect.poll(() => tilesOf(page)).toEqual([]);
  await expect.poll(() => editorOf(page).textContent()).toBe(pasted);
  await composerOf(page).fill("");
  await composerOf(page).press("ControlOrMeta+V");
  await ask(page, "总结");
  // The pasted text has no line breaks, so it fills exactly one of the four lines.
  expect(questionsSent(provider).at(-1)!.text.split("\n")).toEqual([
    "总结",
    expect.stringMatching(/^<file name="粘贴文本-\d+\.txt">$/),
    pasted,
    "</file>",
  ]);
});

test("a picture is looked at, copied and pasted into an edit, which survives being refused", async ({ startChat }) => {
  const { page, provider, riziro } = await startChat({ conversations: [{ title: "甲" }, { title: "乙" }] });
  await pick(page, fileOf(riziro, "红.png", red));
  await ask(page, "原问");

  const question = messagesOf(page, "user");
  await question.getByRole("button", { name: "预览 红.png" }).click();
  const shown = page.getByRole("dialog", { name: "红.png" }).getByRole("img");
  // The wheel acts where the mouse is, so the pointer has to be over the picture first.
  await shown.hover();
  await page.mouse.wheel(0, -128);
  // The picture starts 320 pixels wide, and one turn makes it 8.5 percent larger: 347.2, rounded
  // to 347.
  await expect.poll(async () => Math.round((await shown.boundingBox())!.width)).toBe(Math.round(320 * 1.085));
  await page.mouse.down();
  // The pointer holds the middle of the picture. Moved to 20, it pulls the left edge roughly 150
  // pixels beyond the window.
  await page.mouse.move(20, 20);
  await page.mouse.up();
  await expect.poll(async () => (await shown.boundingBox())!.x).toBeLessThan(0);
  await page.keyboard.press("Escape");
  await question.getByRole("button", { name: "预览 红.png" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "复制图片" }).click();
  await page.getByText("图片已复制到剪贴板").waitFor();

  const field = page.getByPlaceholder("编辑消息...");
  // Opens the question for editing and pastes the picture copied above. The edit starts with the
  // question's own file, and the pasted one joins it as image.png.
  async function editWithPaste(): Promise<void> {
    await question.hover();
    await question.getByRole("button", { name: "编辑后重发" }).click();
    await field.press("ControlOrMeta+V");
    await expect.poll(() => tilesOf(page)).toEqual(["红.png", "image.png"]);
  }
  await editWithPaste();
  await field.press("Escape");
  // Cancelling must delete the pasted copy but not the picture that the original question still
  // uses.
  await expect.poll(() => storedFiles(riziro)).toHaveLength(1);

  await editWithPaste();
  await dropFiles(field, fileOf(riziro, "注.txt", "注"));
  await page.getByRole("button", { name: "移除 红.png" }).click();
  await field.fill("改问");
  // Keys pressed while an input method is composing belong to that method. Here Enter must not
  // send the edit, nor Escape cancel it.
  for (const key of ["Enter", "Escape"]) await field.dispatchEvent("keydown", { key, isComposing: true });
  await page.getByRole("tab", { name: "乙" }).click();
  await page.getByRole("tab", { name: "甲" }).click();
  // The value is passed as an argument because the inner function runs in the page and cannot see
  // variables of the test.
  const setEnabled = (enabled: boolean) =>
    page.evaluate((enabled) => window.desktopAPI.updateChannel("anthropic-compatible", { enabled }), enabled);
  await setEnabled(false);
  // Waits until the window has noticed the change. Otherwise Enter could still find the model
  // available.
  await page.getByRole("button", { name: "选择模型" }).waitFor();
  await field.press("Enter");
  await page.getByText("当前模型不可用").waitFor();
  await setEnabled(true);
  await page.getByRole("button", { name: /^模型：/ }).waitFor();
  await field.press("Enter");
  // Two messages from before and two new ones: the edit does not erase the first question and its
  // reply. The request below holds only the changed question, so the old one is not sent along.
  await expect.poll(() => storedMessages(riziro)).toHaveLength(4);
  expect(questionsSent(provider)).toEqual([
    { text: '改问\n<file name="注.txt">\n注\n</file>', pictures: [expect.any(Buffer)] },
  ]);
  // The red picture of the first question, and the pasted picture and the note of the second.
  await expect.poll(() => storedFiles(riziro)).toHaveLength(3);
});

test("a document that was changed elsewhere is shown as it is then, with a way to keep it", async ({ startChat }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const { page, provider, riziro } = await startChat({ environment: picker.environment });
  provider.play({ steps: [{ say: "看到了" }] });
  await pick(page, fileOf(riziro, "报价.md", "第一版\n"));
  await ask(page, "请看");
  const chip = messagesOf(page, "user").getByRole("button", { name: "报价.md" });
  const copies = previewDir({ configDir: riziro.root });
  onTestFinished(() => rmSync(copies, { recursive: true }));
  await chip.click();
  await page.getByText("第一版").waitFor();
  const copy = readdirSync(copies, { recursive: true, encoding: "utf8" }).find((name) => name.endsWith(".md"))!;
  // Deletes the copy and creates it anew instead of writing over it, which works even where the
  // file itself may not be written to.
  rmSync(path.join(copies, copy));
  writeFileSync(path.join(copies, copy), "第二版\n");
  // The second click must read the file again, not show the text remembered from the first.
  await chip.click();
  await page.getByText("第二版").waitFor();
  const kept = path.join(riziro.home, "报价（新）.md");
  picker.answerNext(kept);
  await page.getByRole("button", { name: "另存为…" }).click();
  await page.getByText(/^已保存/).waitFor();
  // The mask 0o200 picks out the owner's permission to write: the saved file must be one that the
  // person can edit.
  expect([readFileSync(kept, "utf8"), statSync(kept).mode & 0o200]).toEqual(["第二版\n", 0o200]);
});

test("a photo stays in the notes as it is", async ({ startChat }) => {
  const { page, riziro } = await startChat();
  await page.getByRole("tab", { name: "草稿纸" }).click();
  await page.getByRole("textbox", { name: "草稿纸" }).evaluate(async (notes) => {
    const canvas = new OffscreenCanvas(1500, 1000);
    // Four bytes for each of 1500 × 1000 pixels make 6,000,000. Every fourth is the opacity, fixed
    // at 255. Random colours hardly compress, so the picture stays large, as a photo would.
    const noise = Uint8ClampedArray.from({ length: 6_000_000 }, (_, at) => (at % 4 === 3 ? 255 : Math.random() * 256));
    canvas.getContext("2d")!.putImageData(new ImageData(noise, 1500, 1000), 0, 0);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], "照片.png", { type: "image/png" }));
    notes.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  const stored = path.join(riziro.root, "scratch-pad.md");
  // While the file is missing the expression is false, which does not pass, so the poll goes on.
  await expect.poll(() => existsSync(stored) && readFileSync(stored, "utf8")).toContain("![照片](data:image/png");
  await page.reload();
  const photo = page.getByRole("textbox", { name: "草稿纸" }).getByRole("img", { name: "照片" });
  // The full width after a reload shows that the notes kept the picture without scaling it down.
  await expect.poll(() => photo.evaluate((picture: HTMLImageElement) => picture.naturalWidth)).toBe(1500);
});

test("a picture that the model's service refuses does not pass for seen", async ({ startChat }) => {
  const { page, riziro, provider } = await startChat();
  // One question uses up both replies: after the refusal the program has to ask again by itself,
  // without the picture.
  provider.play(
    { refusal: { status: 400, message: "unknown variant `image_url`, expected `text`" } },
    { steps: [{ say: "我看不到图片。" }] },
  );
  await pick(page, fileOf(riziro, "红.png", red));
  await expect.poll(() => tilesOf(page)).toHaveLength(1);
  await ask(page, "这是什么颜色？");
  await messagesOf(page, "assistant").getByText("模型没有看到图片：它的服务没有接受").waitFor();
  provider.play({ steps: [{ say: "不客气。" }] });
  await ask(page, "谢谢");
  // The second question must not bring the notice up again, so it stands there once.
  expect(await page.getByText("模型没有看到图片").count()).toBe(1);
});

test("files that wait in a conversation stay out of the next one, also after it was closed", async ({ startChat }) => {
  const { page, riziro, provider } = await startChat();
  await pick(page, fileOf(riziro, "病历.txt", "血压 180"));
  await expect.poll(() => tilesOf(page)).toEqual(["病历.txt"]);
  // Closing the conversation and reloading come before the new one, in case the waiting file is
  // carried over by either.
  await page.keyboard.press("Control+w");
  await page.reload();
  await page.getByRole("button", { name: "新建对话" }).first().click();
  await ask(page, "想一个聚会游戏");
  // Searches every request made so far, not just the last, so a leak through some side request is
  // found too.
  expect(JSON.stringify(provider.requests.map(({ body }) => body))).not.toContain("血压");
});
