/*
 * Takes a chat on a Core through a change of target and a crash. Two files are attached, must be
 * back after a visit to the local target, and must reach the model and the sent message. Then the
 * Core is killed in mid-answer: the question already sent stays saved, and the one written
 * afterwards returns to the field to be sent by hand. The last check reads all questions back in
 * their order.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { pngOf } from "../tools/sample-files/png";
import { reply } from "./frame/agent";
import { ask, composerOf, editorOf, messagesOf, replyHasEnded, send } from "./frame/chat";
import { test } from "./frame/test";

test("a chat on a Core keeps its files, and no question is lost or asked twice when the Core dies", async ({
  startAgent,
}) => {
  const { page, provider, core, riziro } = await startAgent({ onCore: true });
  const said = (text: string) => messagesOf(page, "assistant").filter({ hasText: text });
  await page.getByRole("button", { name: "Chat", exact: true }).click();
  await composerOf(page).waitFor();

  const files = [path.join(riziro.home, "red.png"), path.join(riziro.home, "notes.txt")];
  mkdirSync(riziro.home, { recursive: true });
  writeFileSync(files[0]!, pngOf([255, 0, 0]));
  writeFileSync(files[1]!, "四十二");
  // Listened for before the click, as the event could otherwise pass unnoticed.
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "添加附件" }).first().click();
  await (await chooser).setFiles(files);
  await page.getByRole("button", { name: "移除 notes.txt" }).waitFor();
  // The person looks at something of their own while the files travel.
  const { currentId } = await page.evaluate(() => window.desktopAPI.listCoreTargets());
  await page.evaluate(() => window.desktopAPI.selectCoreTarget("local"));
  // Waits until the attachments have left the page. Otherwise the check after the return could be
  // met by buttons that were never gone.
  await page.getByRole("button", { name: "移除 notes.txt" }).waitFor({ state: "detached" });
  await page.evaluate((id) => window.desktopAPI.selectCoreTarget(id), currentId);
  for (const name of ["red.png", "notes.txt"]) await page.getByRole("button", { name: `移除 ${name}` }).waitFor();
  provider.play(reply({ say: "看到了红色。" }));
  await ask(page, "这是什么颜色");
  await said("看到了红色。").waitFor();
  // Looks at the last request that asked for a stream, so a later one without it does not get in
  // the way. The text of notes.txt must be inside it.
  expect(
    JSON.stringify(provider.requests.findLast(({ body }) => (body as { stream?: boolean })?.stream)?.body),
  ).toContain("四十二");
  await messagesOf(page, "user").getByRole("img", { name: "red.png" }).waitFor();
  await messagesOf(page, "user").getByRole("button", { name: "notes.txt" }).click();
  await page.getByText("四十二").first().waitFor();

  // The answer stops after its first words and stays open, which gives the kill a reply that is
  // under way.
  provider.play({ steps: [{ say: "写到一半，" }, "silence"] });
  await send(page, "写长一点");
  await said("写到一半").waitFor();
  await core!.kill();
  await page.getByText("Core 连接已中断；未自动重发，重新连接后将恢复服务端状态").waitFor();
  await send(page, "还没发出的话");
  // With no Core to take it, the message comes back into the field, so Enter alone sends it later.
  await expect.poll(() => editorOf(page).innerText()).toBe("还没发出的话");
  await core!.startAgain();
  await page.getByRole("group", { name: "对话内容" }).getByText("当前Core未连接").waitFor({ state: "detached" });
  await page.getByText("运行中断；用户消息已保存").waitFor();
  provider.play(reply({ say: "都收到了。" }));
  await composerOf(page).press("Enter");
  await said("都收到了。").waitFor();
  await replyHasEnded(page);
  const questions = await messagesOf(page, "user").allInnerTexts();
  // Reduces each bubble to the question it contains. A bubble with none of the three gives
  // undefined, and a repeated one makes the list longer; both fail the comparison.
  expect(questions.map((text) => /这是什么颜色|写长一点|还没发出的话/.exec(text)?.[0])).toEqual([
    "这是什么颜色",
    "写长一点",
    "还没发出的话",
  ]);
});
