/*
 * Takes the user through setting up what a chat can use besides its model: web search, a custom
 * HTTP tool, picture making and system prompts. Each test acts through the page and then compares
 * three records with one another: the last request at the provider, the requests at a local
 * service, and the files in the app's folder. Local services start before the app's settings are
 * filled in, as their addresses go into those settings. Two of the tests reopen the app with the
 * same home to see what has lasted.
 */
import { mkdirSync, readdirSync, readFileSync, rmdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { ChatToolMeta } from "@riziro/shared/messages";
import { expect, onTestFinished } from "vitest";
import { startPictureService } from "../tools/picture-service";
import { startSearchService } from "../tools/search-service";
import { ask, lastAsked, messagesOf, replyHasEnded, send } from "./frame/chat";
import { keptChoice } from "./frame/kept-choices";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";

/**
 * Looked for later as plain text in the page, the log, the requests and the files, so nothing that
 * stays on view may contain it.
 */
const KEY = "tvly-riziro-search-test";
/**
 * Cut off in the middle of a string, so it cannot be parsed as JSON.
 */
const DAMAGED = '{"toolStates":{"web-se';

/**
 * Matches by the beginning of the name, so copies lying beside a file are found as well. A folder
 * with such a name would make the reading throw.
 */
const filesIn = (root: string, begin: string) =>
  readdirSync(root)
    .filter((name) => name.startsWith(begin))
    .map((name) => readFileSync(path.join(root, name), "utf8"));

test("web search is set up and used, and so is a tool of one's own", async ({ startChat }) => {
  // The first page carries markup in its text, the second an address that must not become a link.
  const pages = [
    { title: "种葱的方法", url: "https://example.com/葱", content: "<img src=x onerror=alert(1)> 见干见湿" },
    { title: "点我", url: "javascript:alert(1)", content: "陷阱" },
  ];
  const search = await startSearchService({ key: KEY, pages });
  onTestFinished(search.close);
  const { page, provider, riziro } = await startChat({ files: { ".riziro/chat-tools.json": DAMAGED } });
  const picker = page.getByRole("dialog", { name: "工具", exact: true });
  const openPicker = () => page.getByRole("button", { name: "工具", exact: true }).click();
  const reply = messagesOf(page, "assistant").last();

  // A file that its writer has damaged is told of, and stays for them to mend.
  await openPicker();
  await picker.getByText(/工具配置文件.*有误/).waitFor();
  // One entry with the old content says two things: the file is unchanged, and no copy was put
  // beside it.
  expect(filesIn(riziro.root, "chat-tools.json")).toEqual([DAMAGED]);
  writeFileSync(path.join(riziro.root, "chat-tools.json"), "{}");

  // Without a key it cannot be switched on, and the picker leads to where the key goes.
  await picker.getByText("需配置").first().waitFor();
  expect(await picker.getByRole("switch", { name: "联网搜索" }).isDisabled()).toBe(true);
  await picker.getByRole("button", { name: "管理工具" }).click();

  const keyField = page.getByLabel("API Key", { exact: true });
  const tryConnection = () => page.getByRole("button", { name: "测试连接" }).click();
  await page.getByRole("button", { name: "使用其他搜索服务" }).click();
  await page.getByLabel("服务地址").fill("ftp://127.0.0.1");
  await page.keyboard.press("Enter");
  await page.getByText("服务地址须以 http:// 或 https:// 开头").waitFor();
  // The address is given with its path and a closing slash, and the connection has to work all the
  // same.
  await page.getByLabel("服务地址").fill(`${search.url}/search/`);
  // The wrong key begins with the right one. The error that comes back must show asterisks where
  // the key would stand.
  await keyField.fill(`${KEY}-revoked`);
  await tryConnection();
  await page.getByText(/API 请求失败 \(401\).*Invalid API key: \*\*\*/).waitFor();
  await keyField.fill(KEY);
  // The value has to be read before the next connection test, because the field is emptied once
  // that succeeds.
  await page.getByRole("button", { name: "显示联网搜索 API Key" }).click();
  expect(await keyField.inputValue()).toBe(KEY);
  await tryConnection();
  await page.getByText("连接成功，Tavily 搜索 API 可用").waitFor();
  await expect.poll(() => keyField.inputValue()).toBe("");
  await page.getByRole("button", { name: "关闭设置" }).click();

  // The key is in place but the switch is still off, so the model must not hear of the tool.
  await ask(page, "还没开，请搜索");
  expect(lastAsked(provider)).not.toContain("web_search");
  await openPicker();
  await picker.getByRole("switch", { name: "联网搜索" }).press("Space");
  await picker.getByRole("switch", { name: "联网搜索", checked: true }).waitFor();
  await page.keyboard.press("Escape");
  await ask(page, "搜索种葱");
  // The last request of this round holds both the instructions for the tool and the text that the
  // search found.
  expect(lastAsked(provider)).toMatch(/web_search_instructions/);
  expect(lastAsked(provider)).toContain("见干见湿");
  await reply.getByRole("button", { name: "搜索网页：搜索种葱" }).click();
  await reply.getByText("2 条结果").waitFor();
  await reply.getByText(pages[0]!.content).waitFor();
  await reply.getByText("点我").waitFor();
  // Both titles are shown, but just the one with a web address is a link. The markup in its text
  // was found above as plain characters.
  expect(await reply.locator("a").allInnerTexts()).toEqual(["种葱的方法"]);

  // `place` becomes the first part of the path at the local service, and so decides how the call
  // is answered. The text goes into both address and body, next to `draft=1` and `admin:false`,
  // which no argument may change.
  const ownTool = (id: string, name: string, place: string): ChatToolMeta => ({
    id,
    name,
    description: "记下一句话",
    category: "custom",
    params: [{ name: "text", type: "string", description: "内容", required: true }],
    httpConfig: {
      method: "POST",
      urlTemplate: `${search.url}/${place}/{{text}}?draft=1`,
      headers: { Authorization: `Bearer ${KEY}` },
      bodyTemplate: '{"text":"{{text}}","admin":false}',
      resultPath: "received",
    },
  });
  for (const tool of [ownTool("note", "记事本", "echo"), ownTool("slow", "慢吞吞", "silence")]) {
    await page.evaluate((meta) => window.desktopAPI.createCustomChatTool(meta), tool);
  }
  await openPicker();
  for (const name of ["记事本", "慢吞吞"]) {
    await picker.getByRole("switch", { name }).click();
    await picker.getByRole("switch", { name, checked: true }).waitFor();
  }
  await page.keyboard.press("Escape");

  // The first call tries to break out of its places; the second one hangs until it is stopped.
  const text = '@evil.test/../?draft=0#","admin":true,"x":"\\\n';
  provider.play({
    steps: [
      { call: "note", with: { text } },
      { call: "slow", with: { text: "等" } },
    ],
  });
  await send(page, "记一下");
  await reply.getByRole("button", { name: /正在执行任务 · 已完成 1 步 · 持续 \d+ 秒/ }).waitFor();
  await reply.getByText("正在调用 慢吞吞").waitFor();
  // The second call has to have arrived before the record is read, or `at(-2)` would not be the
  // first one.
  await expect.poll(() => search.requests.at(-1)?.path).toMatch(/^\/silence/);
  const noted = search.requests.at(-2)!;
  // Encoded, the whole text is one piece of the path, and the query that follows is still
  // `draft=1`.
  expect(noted).toMatchObject({ path: `/echo/${encodeURIComponent(text)}?draft=1`, isKeyRight: true });
  expect(JSON.parse(noted.body)).toEqual({ text, admin: false });
  await page.getByRole("button", { name: /^停止/ }).click();
  // Stopping the reply must also cut the tool's own request, not just the model's.
  await expect.poll(() => search.requests.at(-1)?.isAbandoned).toBe(true);
  await replyHasEnded(page);
  // The call that was stopped counts as run, and is marked as unfinished inside.
  await reply.getByRole("button", { name: "运行了 2 个工具" }).click();
  await reply.getByText("（未完成）").waitFor();
  await reply.getByRole("button", { name: /^调用 记事本/ }).click();
  await reply.getByRole("row", { name: "method POST" }).waitFor();

  // 4,003 characters, put into both path and body, make 8,006. With the rest of the echoed request
  // that gives the total of 8,000 and some, of which 3,000 are shown at first.
  provider.play({ steps: [{ call: "note", with: { text: `${"a".repeat(4000)}end` } }] });
  await ask(page, "记一段长的");
  await reply.getByRole("button", { name: /^调用 记事本/ }).click();
  await reply.getByText(/已显示 3,000 \/ 8,\d{3} 字符/).waitFor();
  await reply.getByRole("button", { name: /^全部展开/ }).click();
  await reply.getByText(/aend/).waitFor();

  // What any script in the page can ask of the host. The key must not be among it, though the page
  // itself once handed it over.
  const told = await page.evaluate(() =>
    Promise.all([window.desktopAPI.getChatTools(), window.desktopAPI.getChatToolCredentials("web-search")]),
  );
  // `filesIn` takes in every file whose name begins with `chat-tools`, and the custom tool's
  // header was stored by then, so its key is covered too.
  const seen = [await page.content(), riziro.log(), told, provider.requests, filesIn(riziro.root, "chat-tools")];
  expect(JSON.stringify(seen)).not.toContain(KEY);

  await openSettings(page, "Chat 工具");
  await page.getByRole("button", { name: "删除工具慢吞吞" }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "删除工具" }).click();
  await page.getByRole("switch", { name: "启用慢吞吞" }).waitFor({ state: "detached" });
  // The search tool's own switch is left on here. Clearing its key has to be enough to take it out
  // of the next request.
  await page.getByRole("switch", { name: "启用记事本" }).click();
  await page.getByRole("button", { name: "清除", exact: true }).click();
  await page.getByPlaceholder("tvly-...").waitFor();
  await page.getByRole("button", { name: "关闭设置" }).click();
  await ask(page, "现在呢");
  // One tool is deleted, one switched off and one without a key. The field has to be missing
  // altogether, not be an empty list.
  expect(lastAsked(provider)).not.toContain('"tools"');
});

test("a picture is made, changed, and still there after a restart", async ({ startChat, startRiziro }) => {
  const service = await startPictureService({ key: KEY });
  onTestFinished(service.close);
  const { page, provider, riziro } = await startChat({});
  await openSettings(page, "Chat 工具");
  // Going to the other service and back shows that the key field follows the choice. The key is
  // then filled in for the service chosen last.
  await page.getByRole("button", { name: "xAI Grok Imagine" }).click();
  await page.getByLabel("xAI API Key", { exact: true }).waitFor();
  await page.getByRole("button", { name: "OpenAI Images" }).click();
  await page.getByLabel("OpenAI API Key", { exact: true }).waitFor();
  await page.getByRole("button", { name: "接口地址和模型" }).click();
  // Ends with a slash, while the request below is expected at `/v1/images/edits` without a doubled
  // one.
  await page.getByLabel("接口地址", { exact: true }).fill(`${service.url}/v1/`);
  await page.getByLabel("OpenAI API Key", { exact: true }).fill(KEY);
  await page.getByRole("button", { name: "测试图片服务" }).click();
  await page.getByText("连接成功，OpenAI Images API 可用").waitFor();
  await page.getByRole("switch", { name: "启用 AI 图片生成" }).click();
  await page.getByRole("switch", { name: "启用 AI 图片生成", checked: true }).waitFor();
  await page.getByRole("button", { name: "关闭设置" }).click();

  // Has to run before the question is asked, since it queues the tool call that the next request
  // is answered with.
  const draw = (input: object) => provider.play({ steps: [{ call: "generate_image", with: input }] });
  const reply = messagesOf(page, "assistant").last();
  const picture = reply.getByRole("button", { name: /gpt-image-[\da-f]{8}\.png/ }).first();
  draw({ prompt: "一盆小葱", size: "1536x1024" });
  await ask(page, "画一盆小葱");
  await picture.waitFor();
  // A reply without a picture comes in between. So the wait after the next question cannot be met
  // by the first picture, and the reference has to be found further back.
  await ask(page, "谢谢");
  // The flag comes as a string, as a model may well write it, and still has to lead to an edit and
  // not to a new picture.
  draw({ prompt: "换成蓝色的盆", useReferenceImages: "true" });
  await ask(page, "盆换成蓝色的");
  await picture.waitFor();
  expect(service.requests.at(-1)).toMatchObject({ path: "/v1/images/edits" });
  expect(service.requests.at(-1)!.fields["image"]).toMatch(/^gpt-image-.* image\/png$/);
  expect(JSON.stringify([await page.content(), filesIn(riziro.root, "chat-tools")])).not.toContain(KEY);

  // Closes as a user would, with the page's unload handlers. The call does not wait for the page
  // to go, hence the wait for the app's exit.
  await page.close({ runBeforeUnload: true });
  await riziro.exit;
  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  await messagesOf(again, "assistant").last().getByRole("img").first().waitFor();
});

test("prompts are written, chosen and deleted, and what is chosen reaches the provider", async ({
  startChat,
  startRiziro,
}) => {
  const conversations = [{ title: "甲" }, { title: "乙" }];
  const { page, provider, riziro } = await startChat({
    conversations,
    files: { ".riziro/system-prompts.json": DAMAGED },
  });
  const stored = () => readFileSync(path.join(riziro.root, "system-prompts.json"), "utf8");
  // Undefined when the request carries no system prompt.
  const system = () => (JSON.parse(lastAsked(provider)) as { system?: string }).system;
  await ask(page, "第一问");
  expect(system()).toMatch(/^你是 Riziro/);
  // The request is read as JSON text, where a line break is a backslash and an `n`. That is why
  // the pattern has two backslashes.
  expect(lastAsked(provider)).toMatch(/<asked-at>\d{4}年[^<]+<\/asked-at>\\n第一问/);

  const sidebar = page.getByRole("complementary", { name: "提示词" });
  const content = sidebar.getByLabel("内容");
  const rowOf = (name: string) => sidebar.getByRole("listitem").filter({ hasText: name });
  await page.getByRole("button", { name: "提示词: Riziro 助手" }).press("Enter");
  await page.getByRole("menuitem", { name: "编辑提示词" }).press("Enter");
  // Opened from the menu, the sidebar has to put the focus into the row of the prompt in use.
  await expect.poll(() => rowOf("Riziro 助手").locator(":focus").count()).toBe(1);
  await page.keyboard.press("Escape");
  await sidebar.waitFor({ state: "detached" });
  // The focus has to be back on the button, because the Enter that follows goes to whatever holds
  // it.
  await page.getByRole("button", { name: "提示词: Riziro 助手" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "编辑提示词" }).press("Enter");
  expect(await content.isEditable()).toBe(false);
  await sidebar.getByRole("button", { name: "新建提示词" }).click();
  await rowOf("新提示词").waitFor();
  // Goes to the focused element, so it also shows that a new prompt can be named at once, without
  // a click.
  await page.keyboard.insertText("译者");
  await expect.poll(stored).toContain("译者");

  // A folder in the place of the next version: the disk refuses.
  const obstacle = path.join(riziro.root, "system-prompts.json.tmp");
  mkdirSync(obstacle);
  await content.fill("只做翻译");
  await sidebar.getByRole("status").getByText("保存失败，草稿已保留").waitFor();
  rmdirSync(obstacle);
  // The folder is out of the way by now, so the same draft can be saved with no further typing.
  await sidebar.getByRole("button", { name: "重试保存" }).click();
  await expect.poll(stored).toMatch(/译者[^]*只做翻译/);
  await sidebar.getByRole("status").getByText("已保存").waitFor();
  // The first save replaced the unreadable file, and its content must live on in a copy. The
  // longer prefix leaves out the main file, which is sound again.
  expect(filesIn(riziro.root, "system-prompts.json.damaged-")).toEqual([DAMAGED]);
  await sidebar.getByRole("switch", { name: "追加日期时间和用户名" }).click();
  await sidebar.getByRole("switch", { checked: false }).waitFor();
  await ask(page, "第二问");
  // An exact match: with the switch off, nothing may be added to the prompt.
  expect(system()).toBe("只做翻译");

  // A new default is for conversations that have not begun.
  await rowOf("译者").getByRole("button", { name: "设为默认" }).click();
  await rowOf("译者").getByRole("img", { name: "默认" }).waitFor();
  await page.getByRole("button", { name: "提示词: 译者" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Riziro 助手" }).click();
  await page.getByRole("button", { name: "提示词: Riziro 助手" }).waitFor();
  // The choice is kept per conversation. Here 甲 goes back to the built-in prompt, while 乙, not yet
  // begun, takes the new default.
  await expect.poll(() => keptChoice(riziro, "riziro-chat-prompt:")).toContain("builtin");
  await page.getByRole("tab", { name: "乙" }).click();
  await page.getByRole("button", { name: "提示词: 译者" }).waitFor();

  // With the page's timers held, nothing but the closing can save this.
  await page.evaluate(() => void Object.assign(window, { setTimeout: () => 0 }));
  await content.fill("最后一刻写下的");
  // Shows that the text is still unsaved when the page closes. Without this, an earlier save could
  // make the test pass.
  await sidebar.getByRole("status").getByText("等待保存").waitFor();
  await page.close({ runBeforeUnload: true });
  await riziro.exit;
  expect(stored()).toContain("最后一刻写下的");

  const again = await (await startRiziro({ home: riziro.home })).mainWindow();
  await ask(again, "第三问");
  expect(system()).toBe("最后一刻写下的");
  await again.getByRole("tab", { name: "甲" }).click();
  await again.getByRole("button", { name: "提示词: Riziro 助手" }).click();
  await again.getByRole("menuitem", { name: "编辑提示词" }).click();
  // A click fails when several elements match, so this also holds the list to one prompt that can
  // be deleted. The built-in one has no such button.
  await again.getByRole("list", { name: "提示词列表" }).getByRole("button", { name: "删除" }).click();
  await again.getByRole("button", { name: "确认删除" }).click();
  await again.getByRole("button", { name: "Riziro 助手 (内置) 默认" }).waitFor();
  await again.getByRole("tab", { name: "乙" }).click();
  await ask(again, "第四问");
  // 乙 was using the deleted prompt and has to fall back to the built-in one.
  expect(system()).toMatch(/^你是 Riziro/);
  expect(stored()).not.toContain("译者");
});
