/*
 * Writes into the message field with real keys, the clipboard and an input method, and checks that
 * the model gets the text unchanged. `type` and `paste` act on whatever has the focus, and
 * `received` wraps the act of sending and gives back what arrived. The later tests follow unsent
 * drafts through tabs, windows, restarts and a move from older storage. Several steps leave out a
 * wait on purpose, because what happens in that gap is what they test.
 */
import { mkdirSync, rmSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { isRead } from "./frame/agent";
import { type Chat, composerOf, editorOf, messagesOf, replyHasEnded } from "./frame/chat";
import { keptDrafts } from "./frame/kept-drafts";
import { reachWithPointer } from "./frame/riziro";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

const hasFocus = (page: Page) => editorOf(page).evaluate((field) => field === document.activeElement);
/**
 * Trimmed, so spaces at either end do not show here.
 */
const written = async (page: Page) => (await editorOf(page).innerText()).trim();
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });
const tab = (page: Page, name: string) => page.getByRole("tab", { name });

/** Names of keys stand in braces. */
async function type(page: Page, keys: string): Promise<void> {
  // Splitting by a pattern with one group puts the key names at the odd places: "一{Tab}二" gives
  // "一", "Tab", "二". A name needs a capital and at least one more character, so other braces are
  // typed as they stand.
  for (const [place, piece] of keys.split(/\{([A-Z][\w+]+)\}/).entries()) {
    await (place % 2 === 0 ? page.keyboard.type(piece) : page.keyboard.press(piece));
  }
}

/** Through the system's clipboard. The HTML gets there as it is, as from another program. */
async function paste(page: Page, content: Record<string, string>): Promise<void> {
  await page.evaluate((entries) => {
    const fill = (event: ClipboardEvent) => {
      // Without this the browser would copy the selection and ignore the data set here.
      event.preventDefault();
      // Caught at the window and held there, the event does not reach the editor, which could put
      // its own content on the clipboard.
      event.stopPropagation();
      for (const [kind, text] of entries) event.clipboardData!.setData(kind, text);
    };
    window.addEventListener("copy", fill, { capture: true, once: true });
    document.execCommand("copy");
  }, Object.entries(content));
  await page.keyboard.press("Control+V");
}

/** Does what sends a message, and answers with the text that the provider got. */
async function received({ page, provider }: Chat, sending: () => Promise<void>): Promise<string> {
  // Streamed requests are the questions, and others do not count.
  const questions = () => provider.requests.filter(({ body }) => (body as { stream?: boolean }).stream);
  // Counted before sending, so that the wait below cannot be met by an earlier question.
  const before = questions().length;
  await sending();
  await expect.poll(() => questions().length).toBe(before + 1);
  await replyHasEnded(page);
  const { messages } = questions().at(-1)!.body as { messages: { content: string | { text: string }[] }[] };
  const { content } = messages.at(-1)!;
  // Each question begins with its time.
  return (typeof content === "string" ? content : content[0]!.text).replace(/^<asked-at>.*\n/, "");
}

/**
 * Full of what Markdown or an editor might change: leading spaces, a tab, underscores, stars,
 * backslashes and blank lines in a row.
 */
const terminal = "  $ cat a_b.py\n# 注释\ndef __init__(self):\n\treturn  2 * x * y\n\n\n    C:\\Users\\_me\\*.txt";
/**
 * The HTML says something else than the plain text, so the result tells which of the two was used.
 * The line ends are those of Windows and have to arrive as plain line feeds.
 */
const fromTerminal = { "text/plain": terminal.replaceAll("\n", "\r\n"), "text/html": "<div><span>颜色</span></div>" };

test("what is typed and pasted reaches the model as it is, on the key that the user chose", async ({ startChat }) => {
  const chat = await startChat();
  const { page, provider } = chat;
  await editorOf(page).waitFor();
  expect(await button(page, "发送消息（Enter）").isDisabled()).toBe(true);

  const inputMethod = await page.context().newCDPSession(page);
  // A lone space is no message, so this Enter must not send. The space is then taken back.
  await type(page, " {Enter}{Backspace}问");
  await inputMethod.send("Input.imeSetComposition", { text: "ni hao", selectionStart: 6, selectionEnd: 6 });
  // Key code 229 marks a key that the input method is handling. This Enter belongs to the
  // composition and must not send the half-written word.
  await inputMethod.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 });
  await inputMethod.send("Input.insertText", { text: "你好" });
  // Inside the open code block Enter adds a line. After the closing fence it sends, which is why
  // the last one does.
  const keys = "{Shift+Enter}- **a_b** $x^2$ \\d{Control+Enter}```{Enter}  x{Enter}```{Enter}";
  expect(await received(chat, () => type(page, keys))).toBe("问你好\n- **a_b** $x^2$ \\d\n\n```\n  x\n```");
  await paste(page, fromTerminal);
  expect(await received(chat, () => type(page, "{Enter}"))).toBe(terminal);

  await type(page, "一");
  await button(page, "发送消息（Enter）").hover();
  await page.getByRole("switch", { name: "切换发送快捷键" }).click();
  await page.getByText("发送（Ctrl+Enter）").waitFor();
  // With the keys swapped, Enter starts a paragraph, which arrives as a blank line, and
  // Control+Enter sends.
  expect(await received(chat, () => type(page, "{Enter}二{Control+Enter}"))).toBe("一\n\n二");
  expect(await page.evaluate(() => window.desktopAPI.getSettings())).toMatchObject({ sendWithCmdEnter: true });

  provider.play({ steps: [{ say: "说到一半" }, "silence"] });
  await type(page, "三");
  // The second click lands when a reply may already be running. It must neither send again nor
  // stop that reply.
  await button(page, "发送消息（Ctrl+Enter）").dblclick();
  await page.getByText("说到一半").waitFor();
  // A reply is still open, so this must not be sent, and has to stay in the field for the steps
  // below.
  await type(page, "四{Control+Enter}");
  await isRead(page);
  await button(page, "停止").click();
  await replyHasEnded(page);
  // Four were sent: the first text, the terminal's, 一 with 二, and 三.
  expect(await messagesOf(page, "user").count()).toBe(4);

  // In this order the field holds 四, nothing, 四, nothing and 四 again.
  for (const entry of ["全选", "剪切", "撤销", "重做", "粘贴"]) {
    await composerOf(page).click({ button: "right", position: { x: 6, y: 10 } });
    await page.getByRole("menuitem", { name: entry, exact: true }).click();
    await expect.poll(() => written(page)).toBe(["剪切", "重做"].includes(entry) ? "" : "四");
  }

  await type(page, "{Alt+ArrowDown}");
  expect(await page.locator(":focus").getAttribute("aria-label")).toMatch(/^模型/);
  // Back from the toolbar, the caret is still at the end, so the letter follows the earlier one.
  await type(page, "{ArrowUp}五");
  expect(await written(page)).toBe("四五");

  await page.setViewportSize({ width: 380, height: 600 });
  await button(page, "更多工具").click();
  await page.getByRole("dialog", { name: "更多工具" }).getByRole("button", { name: "清除上下文" }).click();
  // The button that was clicked sits in a dialog that closes, so the focus has to be handed back
  // to the field.
  await expect.poll(() => hasFocus(page)).toBe(true);
  await page.setViewportSize({ width: 1200, height: 800 });
  await button(page, "更多工具").waitFor({ state: "detached" });
});

test("rich text shows lists, code and pasted pages, and sends their Markdown", async ({ startChat }) => {
  const chat = await startChat({
    conversations: [{ title: "甲" }, { title: "乙" }],
    settings: { composerToolbarPreferences: { chat: { attach: { visible: false }, thinking: { visible: false } } } },
  });
  const { page } = chat;
  // Both are set to be hidden, but just the thinking button goes. The one for attachments is still
  // there.
  expect([await button(page, "添加附件").count(), await button(page, "开启思考模式").count()]).toEqual([1, 0]);
  await openSettings(page, "使用偏好");
  await page.getByRole("switch", { name: "富文本输入" }).click();
  await page.keyboard.press("Escape");
  await editorOf(page).waitFor();
  await composerOf(page).click();

  await type(page, "这是**重点**和 `a **b** c` __init__ 2 * 3 * 4{Control+Enter}");
  // Tab makes the second item a child of the first. The keys after it lead out of the list, so the
  // code block does not become part of an item.
  await type(page, "- 一{Shift+Enter}{Tab}二{Shift+Enter}{Shift+Enter}{Backspace}");
  // The empty lines at the end lead out of the code block and must not be left behind in it.
  await type(page, "```py{Enter}if a:{Enter}  b{Enter}{Enter}{Enter}完");
  const markdown = "这是**重点**和 `a **b** c` __init__ 2 * 3 * 4\n\n- 一\n  - 二\n\n```py\nif a:\n  b\n```\n\n完";
  expect(await composerOf(page).locator("strong, li li, pre").allInnerTexts()).toEqual(["重点", "二", "if a:\n  b"]);
  // Leaving the tab and coming back rebuilds the field from its draft, and the code block has to
  // be a block again.
  await tab(page, "乙").click();
  await tab(page, "甲").click();
  await composerOf(page).locator("pre").waitFor();
  await type(page, "{Control+A}{Control+X}");
  expect(await written(page)).toBe("");
  // Cut and pasted, the text passes through the clipboard and must still give the same Markdown.
  expect(await received(chat, () => type(page, "{Control+V}{Enter}"))).toBe(markdown);

  await paste(page, fromTerminal);
  expect(await received(chat, () => type(page, "{Enter}"))).toBe(terminal);

  // Fills up if pasted content makes the page load anything from this address.
  const fetched: unknown[] = [];
  const { url: address, close } = await startLoopbackServer(({ url }, response) => {
    fetched.push(url);
    response.end();
  });
  onTestFinished(close);
  // The page's content policy would stop a load, and tell of it. It tells of `onerror` too, only for being parsed.
  await page.evaluate(() =>
    document.addEventListener("securitypolicyviolation", ({ blockedURI }) => {
      // The title serves as the alarm: a blocked load writes its address there, and a script that
      // ran would write its own word.
      if (blockedURI !== "inline") document.title = blockedURI;
    }),
  );
  await paste(page, {
    "text/plain": "题",
    "text/html": `<h2>题</h2><script>document.title = "中招"</script><iframe src="${address}/frame"></iframe>
      <p><img src="${address}/p.png" onerror="document.title = '中招'"><a href="javascript:alert(1)">链</a></p>`,
  });
  await composerOf(page).getByRole("heading", { name: "题" }).waitFor();
  // Script and frame are gone, the link is down to its text, and the picture is left as an address
  // that was not fetched.
  expect(await received(chat, () => type(page, "{Enter}"))).toBe(`## 题\n\n![](${address}/p.png)链`);
  expect([fetched, await page.title()]).toEqual([[], "Riziro"]);

  await openSettings(page, "使用偏好");
  await page.getByRole("switch", { name: "长文本粘贴为附件" }).click();
  await page.keyboard.press("Escape");
  await composerOf(page).click();
  // With the setting on, 2,000 characters become an attachment and the field stays empty.
  await paste(page, { "text/plain": "长".repeat(2000) });
  await page.getByRole("button", { name: /^移除/ }).waitFor();
  expect(await written(page)).toBe("");
});

test("a draft stays with its conversation until that is deleted", async ({ startChat, startRiziro }) => {
  const { page, riziro } = await startChat({ conversations: [{ title: "甲" }, { title: "乙" }] });
  // Sorted, so that the comparison does not depend on the order in which drafts are stored.
  const storedDrafts = async (page: Page) =>
    (await page.evaluate(() => window.desktopAPI.readDrafts("chat"))).map(([, text]) => text).sort();
  // The space at the end has to survive the change of tabs, or the next letter would give "bd" and
  // not "b d".
  await type(page, "a{Shift+Enter}b ");
  // The hint of an empty field would stand behind them.
  expect(await editorOf(page).evaluate((field) => getComputedStyle(field, "::before").content)).toBe("none");
  await tab(page, "乙").click();
  await type(page, "c");
  await tab(page, "甲").click();
  await type(page, "d");
  await expect.poll(() => storedDrafts(page)).toEqual(["a\nb d", "c"]);

  await riziro.end();
  const second = await startRiziro({ home: riziro.home });
  let main = await second.mainWindow();
  await tab(main, "甲").click();
  await editorOf(main).waitFor();
  await expect.poll(() => written(main)).toBe("a\nb d");
  // The app is stopped right after this key, with no wait for a save.
  await composerOf(main).press("e");
  await second.stop();

  const third = await startRiziro({ home: riziro.home });
  main = await third.mainWindow();
  await expect.poll(() => written(main)).toBe("a\nb de");
  const id = await main.evaluate(async () => {
    const { id, title } = (await window.desktopAPI.listConversations()).find(({ title }) => title === "甲")!;
    await window.desktopAPI.openTabInNewWindow({ id, type: "chat", sessionId: id, title });
    return id;
  });
  await expect.poll(() => third.windows().length).toBe(2);
  // The same conversation is now open in two windows, and the new one starts with the draft as it
  // was stored.
  const own = third.windows().find((each) => each !== main)!;
  await editorOf(own).waitFor();
  await expect.poll(() => written(own)).toBe("a\nb de");
  await reachWithPointer(own);
  await button(own, "发送消息（Enter）").hover();
  await own.getByRole("switch").click();
  // The choice of the send key was made in the other window and has to show here too.
  await button(main, "发送消息（Ctrl+Enter）").waitFor();
  await main.evaluate((id) => window.desktopAPI.deleteConversation(id), id);
  // The other window still has the deleted conversation open, and must not bring its draft back.
  await expect.poll(() => storedDrafts(main)).toEqual(["c"]);
});

test("who types without a pause loses no more than the last second", async ({ startChat, startRiziro }) => {
  const { page, riziro } = await startChat();
  await editorOf(page).waitFor();
  const typed: number[] = [];
  /** So many letters were typed more than a moment ago. */
  let safe = 0;
  // Not awaited here: it types alongside the checks below, with about 50 milliseconds between
  // letters.
  const typing = (async () => {
    for (;;) {
      await page.keyboard.type("a");
      typed.push(Date.now());
      await page.waitForTimeout(50);
    }
  })().catch(() => {}); // Ends with the page.
  // They lie on the disk, though there was no pause.
  await expect
    .poll(() => {
      safe = typed.filter((time) => time < Date.now() - 1200).length;
      // With `safe` at 0 the pattern would match any text, so a fair number of letters is required
      // first. 1,200 milliseconds leave a little room beyond the promised second.
      return safe > 40 && new RegExp(`a{${safe}}`).test(keptDrafts(riziro));
    })
    .toBe(true);
  await riziro.end();
  // The loop ends when its page is gone, so this has to come after the end of the app.
  await typing;

  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  // At least that many: letters typed after the last look at the disk may have been saved as well.
  await expect.poll(async () => (await written(again)).length).toBeGreaterThanOrEqual(safe);
});

test("drafts that an earlier version kept in the browser are taken over, and only once", async ({
  startChat,
  startRiziro,
}) => {
  const { page, riziro } = await startChat({ conversations: [{ title: "甲" }] });
  await editorOf(page).waitFor();
  await page.evaluate(async () => {
    const [conversation] = await window.desktopAPI.listConversations();
    const opening = indexedDB.open("chat-drafts");
    // Runs because the database does not exist yet. The draft lies under the id of its
    // conversation.
    opening.onupgradeneeded = () => void opening.result.createObjectStore("drafts").put("以前写的", conversation!.id);
    await new Promise((resolve) => (opening.onsuccess = resolve));
    // An open connection would hold up a later deletion of the database.
    opening.result.close();
  });
  await riziro.end();
  // Removed after the app has ended, so that the next start finds drafts in the browser's store
  // and none on the disk.
  rmSync(path.join(riziro.root, "drafts"), { recursive: true });

  const second = await startRiziro({ home: riziro.home });
  const main = await second.mainWindow();
  await editorOf(main).waitFor();
  await expect.poll(() => written(main)).toBe("以前写的");
  await composerOf(main).press("Control+a");
  await composerOf(main).press("Delete");
  // The user has emptied the field. Nothing may be left, or the old text could come back.
  await expect.poll(() => main.evaluate(() => window.desktopAPI.readDrafts("chat"))).toEqual([]);
  await expect
    .poll(() => main.evaluate(async () => (await indexedDB.databases()).map(({ name }) => name)))
    .not.toContain("chat-drafts");
});

test("no key is lost while the editor loads, and none when a message is refused", async ({ startChat }) => {
  const { page, riziro } = await startChat();
  let letEditorLoad = () => {};
  const isLetIn = new Promise<void>((resolve) => (letEditorLoad = resolve));
  // Holds the editor's script back until `letEditorLoad` is called.
  await page.route(/mount-editor.*\.js/, (route) => isLetIn.then(() => route.continue()));
  // Waits just for the page to begin, as the rest is being held back.
  await page.reload({ waitUntil: "commit" });
  // Until the editor is there a plain text field takes the keys, and it has to have the focus
  // already.
  await composerOf(page).and(page.locator("textarea:focus")).waitFor();
  // Leaves the caret before 后, so what follows shows whether its place is carried over.
  await type(page, "先{Shift+Enter}后{ArrowLeft}");
  const inputMethod = await page.context().newCDPSession(page);
  await inputMethod.send("Input.imeSetComposition", { text: "ran", selectionStart: 3, selectionEnd: 3 });
  // The wait is set up before the script is let through, or it could miss the end of the request.
  const hasLoaded = page.waitForEvent("requestfinished", (request) => /mount-editor.*\.js/.test(request.url()));
  letEditorLoad();
  await hasLoaded;
  // The composition was open when the script arrived, and has to be completed before the editor
  // takes over.
  await inputMethod.send("Input.insertText", { text: "然" });
  await editorOf(page).waitFor();
  await type(page, "而");
  // 然 and 而 both stand before 后: text, caret and the composed word have moved into the editor.
  await expect.poll(() => written(page)).toBe("先\n然而后");

  // A folder in the place of its messages makes the host refuse, and it is held until more has been typed.
  const id = await page.evaluate(async () => (await window.desktopAPI.listConversations())[0]!.id);
  mkdirSync(path.join(riziro.root, "conversations", `${id}.jsonl`), { recursive: true });
  // The stopped process cannot answer, so the refusal comes after the next words have been typed
  // and a new composition has begun.
  process.kill(riziro.id, "SIGSTOP");
  await type(page, "{Enter}又写");
  await inputMethod.send("Input.imeSetComposition", { text: "le", selectionStart: 2, selectionEnd: 2 });
  process.kill(riziro.id, "SIGCONT");
  // The refused message is back in the field while the composition is still open.
  await composerOf(page).getByText("然而后").waitFor();
  await inputMethod.send("Input.insertText", { text: "了" });
  // The refused message goes first, then a blank line, then what was written meanwhile, with the
  // composed word in its place.
  await expect.poll(() => written(page)).toBe("先\n然而后\n\n又写了");
});
