/*
 * Kills a remote Core twice and checks that each message a person wrote arrives once and in order.
 * The first kill comes while a command waits for approval, the second while nothing is running. In
 * the first case the next message waits in a queue, in the second it returns to the field, and
 * each has its own way of being sent on.
 */
import { expect } from "vitest";
import { askedCommand } from "../tools/testing/asked-command";
import { askAgent, bannerOf, bash, reply, turnHasEnded } from "./frame/agent";
import { composerOf, editorOf, messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";

test("a Core that dies in mid-turn takes no word along, and is worked with again by itself", async ({ startAgent }) => {
  const { page, provider, core } = await startAgent({ onCore: true, permissionMode: "auto" });
  const said = (text: string) => messagesOf(page, "assistant").filter({ hasText: text });
  provider.play(reply({ say: "第一句。" }));
  await askAgent(page, "你好");
  // The command waits for approval, and its banner keeps the turn open until the kill.
  provider.play(reply({ say: "先看一下。" }, bash(askedCommand("asked"))));
  await send(page, "动手吧");
  await bannerOf(page).getByText(askedCommand("asked"), { exact: true }).waitFor();

  await core!.kill();
  await send(page, "后面的一句");
  await page.getByText("本轮结束后自动发送").waitFor();
  await core!.startAgain();
  await bannerOf(page).waitFor({ state: "detached" });
  await turnHasEnded(page);
  await said("先看一下。").waitFor();
  provider.play(reply({ say: "接着做好了。" }));
  // The queued message does not go out by itself after the break; the queue is paused until the
  // person continues it.
  await page.getByRole("button", { name: "已暂停 · 继续" }).click();
  await said("接着做好了。").waitFor();
  await turnHasEnded(page);

  await core!.kill();
  await send(page, "还没发出的话");
  await page.getByText("消息没有发出").waitFor();
  await expect.poll(() => editorOf(page).innerText()).toBe("还没发出的话");
  await core!.startAgain();
  provider.play(reply({ say: "都收到了。" }));
  // While the Core is not there yet, the words leave the field and come back.
  await expect
    .poll(
      async () => {
        // Enter is pressed only while the field holds exactly these words. Once they have left it,
        // further rounds just look for the answer, so nothing is sent twice.
        if ((await editorOf(page).innerText()) === "还没发出的话") await composerOf(page).press("Enter");
        return said("都收到了。").isVisible();
      },
      { interval: 1000 },
    )
    .toBe(true);
  const asked = ["你好", "动手吧", "后面的一句", "还没发出的话"];
  const written = await messagesOf(page, "user").allInnerTexts();
  expect(written).toEqual(asked.map((text) => expect.stringContaining(text) as string));
});
