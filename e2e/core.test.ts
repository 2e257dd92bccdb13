/*
 * Adds a Core by hand in the settings, works on it, and checks that its work stays there. An agent
 * session writes a file in the Core's home, a chat gets its answer through the Core, and a message
 * sent past the composer must show up on the page as well. After switching back to Desktop, the
 * desktop's own folder is searched for traces of both conversations. The Core and the desktop have
 * separate homes, which is what makes that search meaningful.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { expect } from "vitest";
import { startCoreProcess } from "../tools/core/start";
import { provideKeychain } from "../tools/testing/keychain";
import { removeFolder } from "../tools/testing/remove-folder";
import { askAgent, bash, nameOnDisk, reply, sessionInFront, showAgents } from "./frame/agent";
import { ask, CHAT_KEY, channelsFile, messagesOf, replyHasEnded } from "./frame/chat";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("a person adds a Core, works on it as at home, and comes back", async ({ startAgent, onTestFinished }) => {
  const home = mkdtempSync(path.join(tmpdir(), "riziro-core-"));
  const { riziro, page, provider } = await startAgent({
    environment: { PATH: provideKeychain(path.join(home, "keychain")) },
  });
  // The Core gets its own channels file pointing at the same provider, so the answers played below
  // reach it too.
  const core = await startCoreProcess(
    home,
    { token: CHAT_KEY, coreId: "studio" },
    channelsFile(provider, ["anthropic-compatible"]),
  );
  onTestFinished(async () => {
    await core.stop();
    await removeFolder(home);
  });

  await openSettings(page, "远程连接");
  await page.getByRole("button", { name: /^Core/ }).click();
  await page.getByRole("button", { name: "添加内核" }).click();
  await page.getByRole("textbox", { name: "名称" }).fill("工作室");
  await page.getByRole("textbox", { name: "地址" }).fill(core.url);
  await page.getByRole("textbox", { name: "Token" }).fill(CHAT_KEY);
  await page.getByRole("button", { name: "验证并保存" }).click();
  // Saving does not switch, which is why switchTo follows as a step of its own.
  await page.getByText("已验证并保存，未切换内核。").waitFor();
  await page.keyboard.press("Escape");

  // Opens the switcher by the start of its label, as the rest of it changes with the Core in use,
  // and then waits until the label carries the new name.
  const switchTo = async (name: string) => {
    await page.getByRole("button", { name: /^当前内核/ }).click();
    await page.getByRole("group", { name: "切换 Core" }).getByRole("button", { name }).click();
    await page.getByRole("button", { name: `当前内核：${name}` }).waitFor();
    await page.keyboard.press("Escape");
  };
  await switchTo("工作室");
  await showAgents(page);
  // Two replies for one question: the first has the command run, the second speaks after its
  // result.
  provider.play(reply(bash("pwd > here.txt")), reply({ say: "在工作室写好了" }));
  await askAgent(page, "记下你在哪里");
  await messagesOf(page, "assistant").filter({ hasText: "在工作室写好了" }).waitFor();
  const id = nameOnDisk(await sessionInFront(page));
  const written = path.join(home, ".riziro/agent-workspaces/default/sessions", id, "here.txt");
  // The command wrote down its own working folder. Finding the Core's home in it shows that it ran
  // there, and not only that the file ended up there.
  expect(readFileSync(written, "utf8")).toContain(home);

  await page.getByRole("button", { name: "Chat", exact: true }).click();
  // The agent's composer stays until the conversation is there.
  await page.locator("[data-tab-id^='core-chat:'][data-active]").waitFor();
  provider.play(reply({ say: "来自工作室的回答" }));
  await ask(page, "你好，工作室");
  await messagesOf(page, "assistant").filter({ hasText: "来自工作室的回答" }).waitFor();
  await replyHasEnded(page);

  // This page has not asked: it only hears of it, as of what another device asks the same Core.
  provider.play(reply({ say: "别处的回答" }));
  // Sends through the API inside the page, so the composer and its state take no part. The
  // conversation id is passed in because the function runs in the browser and cannot see the
  // test's variables.
  await page.evaluate(
    async (conversationId) => {
      const model = { channelId: "anthropic-compatible", modelId: "riziro-small" };
      const question = { conversationId, runId: crypto.randomUUID(), userMessage: "别处的问题" };
      await window.desktopAPI.sendMessage({ ...model, ...question, messageHistory: [] });
    },
    await sessionInFront(page),
  );
  await messagesOf(page, "user").filter({ hasText: "别处的问题" }).waitFor();
  await messagesOf(page, "assistant").filter({ hasText: "别处的回答" }).waitFor();

  await switchTo("Desktop");
  // Waits for the chat to leave the page before the folder is searched.
  await page.getByText("你好，工作室").waitFor({ state: "detached" });
  // In the program's own folder the browser is at work.
  const ofPerson = readdirSync(riziro.root).filter((name) => name !== "application");
  const files = ofPerson.flatMap((name) => filesIn(path.join(riziro.root, name)));
  // Compares paths, not contents: no file or folder on the desktop may carry the id of the session
  // on the Core.
  expect(files.filter((file) => file.includes(id))).toEqual([]);
  // A file can vanish between listing and reading, so each one is looked for once more.
  const stored = files.filter((file) => /\.jsonl?$/.test(file) && existsSync(file));
  // Matches the chat answer 来自工作室的回答 by its middle. The name 工作室 alone, under which the desktop
  // knows the Core, does not count as a trace.
  expect(stored.filter((file) => readFileSync(file, "utf8").includes("工作室的"))).toEqual([]);
});

/** What is just being written can have got its name meanwhile. */
const filesIn = (place: string): string[] =>
  statSync(place, { throwIfNoEntry: false })?.isDirectory()
    ? readdirSync(place, { recursive: true, encoding: "utf8" }).map((name) => path.join(place, name))
    : [place];
