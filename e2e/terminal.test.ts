import { expect } from "vitest";
import { composerOf } from "./frame/chat";
import { test } from "./frame/test";

test("a real shell is one key away, keeps its own keys, and a reload in the middle of its output loses nothing", async ({
  startAgent,
}) => {
  const { page, riziro } = await startAgent({ environment: { SHELL: "/bin/bash" } });
  const { keyboard } = page;
  const run = async (command: string) => {
    await keyboard.type(command);
    await keyboard.press("Enter");
  };
  const rows = page.locator(".xterm-rows");
  const read = async () => {
    const [terminal] = await page.evaluate(() => window.desktopAPI.listTerminals());
    return page.evaluate((id) => window.desktopAPI.getTerminalSnapshot(id), terminal!.terminalId);
  };

  await keyboard.press("Control+`");
  await page.locator(".xterm-helper-textarea").waitFor({ state: "attached" });
  // Typed before the shell is there.
  await run("PS1='$ '; clear");
  // The key would also take back what the shell has not read yet.
  await expect.poll(() => rows.innerText()).toMatch(/^\s*\$\s*$/);
  // A shell that is only about to start a program takes the key for itself. This one speaks when it has the keyboard.
  await run("sh -c 'echo ready; exec sleep 1000'");
  await expect.poll(() => rows.innerText()).toMatch(/^ready$/m);
  await keyboard.press("Control+c");
  await expect.poll(() => rows.innerText()).toMatch(/\^C\s+\$\s*$/);
  await keyboard.type("echo 你好 wrong");
  await keyboard.press("Control+w");
  await run("世界");
  await expect.poll(() => rows.innerText()).toMatch(/^你好 世界$/m);

  // What a page has put on the clipboard waits for the person, whatever it contains.
  await page.evaluate(() => navigator.clipboard.writeText("echo one\u001b[201~ $((1 + 1))\necho three"));
  await keyboard.press("Control+Shift+v");
  await expect.poll(() => rows.innerText()).toMatch(/echo three\s*$/);
  expect(await rows.innerText()).not.toMatch(/^one/m);
  await keyboard.press("Control+c");

  await run("clear; for i in $(seq 400); do echo line $i; sleep 0.005; done; echo all");
  await expect.poll(async () => (await read())?.output).toContain("line 50\r");
  await page.reload();
  await expect.poll(() => rows.innerText()).toMatch(/^all$/m);
  const shown = (await rows.innerText()).split("\n").filter((line) => line.startsWith("line "));
  expect(shown).toEqual(shown.map((_, index) => `line ${401 - shown.length + index}`));

  // Another one has a shell of its own, and the keyboard.
  await page.locator("[data-terminal-id]").click({ button: "right" });
  await page.getByRole("menuitem", { name: "新建终端" }).click();
  await page.getByRole("button", { name: "关闭 终端 2" }).waitFor();
  await run("echo $((6 * 7)) here");
  await expect.poll(() => rows.filter({ visible: true }).innerText()).toMatch(/^42 here$/m);

  // With the tab of their session both would go, and what runs in one of them.
  // What the shell is only about to start does not run yet, and nobody would be asked.
  await run("sh -c 'echo reading; exec cat'");
  await expect.poll(() => rows.filter({ visible: true }).innerText()).toMatch(/^reading$/m);
  await keyboard.type("没有保存");
  const question = page.getByRole("alertdialog");
  await page.getByRole("tab", { selected: true }).press("Delete");
  await question.getByText("“终端 2”里的命令会中断").waitFor();
  await keyboard.press("Enter");
  await question.waitFor({ state: "detached" });
  await expect.poll(() => rows.filter({ visible: true }).innerText()).toContain("没有保存");
  await page.getByRole("button", { name: "关闭 终端 2" }).click();
  await question.getByRole("button", { name: "中断并关闭" }).click();
  await expect.poll(() => page.evaluate(async () => (await window.desktopAPI.listTerminals()).length)).toBe(1);

  await page.getByRole("button", { name: "关闭 终端" }).click();
  await expect.poll(() => page.evaluate(() => window.desktopAPI.listTerminals())).toEqual([]);

  // Somebody types at once, and the host is busy.
  process.kill(riziro.id, "SIGSTOP");
  await keyboard.press("Control+`");
  await run("echo $((6 * 7)) early");
  process.kill(riziro.id, "SIGCONT");
  await expect.poll(() => rows.innerText()).toMatch(/^42 early$/m);
});

test("whoever opens a terminal before its code is there has the keyboard in its place, and not in the composer", async ({
  startAgent,
}) => {
  const { page } = await startAgent();
  const terminal = Promise.withResolvers<void>();
  await page.route(/terminal-tab-content/, (route) => terminal.promise.then(() => route.continue()));
  await page.reload();
  await composerOf(page).waitFor();
  await page.keyboard.press("Control+`");
  await page.locator("[data-tab-view]:focus").waitFor();
  terminal.resolve();
  await page.locator("[data-terminal-id] textarea:focus").waitFor({ state: "attached" });
});
