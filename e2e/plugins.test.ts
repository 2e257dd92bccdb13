/*
 * Takes plugins through their life in the running app: installed from an archive or a folder,
 * allowed something, used from a page, a tool or a message menu, and removed again. A picker made
 * for each test answers the questions that come up outside the page, so its answers are queued
 * before the click that asks. A plugin's own page lives in an iframe labelled with its title, and
 * the tests reach into it by that label. Some tests use the samples, others write a small plugin
 * to disk first.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, onTestFinished } from "vitest";
import { removeFolder } from "../tools/testing/remove-folder";
import { askAgent, reply } from "./frame/agent";
import { ask, composerOf, lastAsked, messagesOf } from "./frame/chat";
import { createPicker } from "./frame/picker";
import { installPlugin, pluginSamples } from "./frame/plugins";
import { openSettings } from "./frame/settings-dialog";
import { test } from "./frame/test";
import { until } from "./frame/until";

/** As a Mac packs it. */
function packed(sample: string): Uint8Array {
  const folder = path.join(pluginSamples, sample);
  // The sample's name becomes the top folder inside the archive. No encoding is given, so the
  // contents stay bytes, which is what zipSync takes.
  const files = readdirSync(folder).map((name) => [`${sample}/${name}`, readFileSync(path.join(folder, name))]);
  // The extra entry gives the archive a second top folder. The installer has to find the plugin
  // beside it, and cannot count on a single folder.
  return zipSync({ ...Object.fromEntries(files), [`__MACOSX/${sample}/._index.html`]: strToU8("x") });
}

test("a person installs a plugin, allows it something, and its page keeps what they write", async ({ startRiziro }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const riziro = await startRiziro({ environment: picker.environment });
  const page = await riziro.mainWindow();
  const archive = path.join(riziro.home, "excerpts.zip");
  writeFileSync(archive, packed("excerpts"));

  await page.evaluate(() => window.desktopAPI.updateSettings({ developerModeEnabled: true }));
  await openSettings(page, "插件");
  await page.getByText("还没有插件").waitFor();
  // Two questions follow one click, and the answers are used in this order: first the archive to
  // open, then the consent to what the plugin wants.
  picker.answerNext(archive, "允许");
  await page.getByRole("button", { name: "从 ZIP 安装…" }).click();
  await page.getByText("读取打开它的对话 · 已授权").waitFor();
  await page.keyboard.press("Escape");

  const opener = page.getByRole("button", { name: "摘录本", exact: true }).first();
  await opener.click();
  await page.getByRole("tab", { name: "摘录本" }).waitFor();
  const excerpts = page.frameLocator("iframe[aria-label=摘录本]");
  await excerpts.getByRole("textbox", { name: "新的摘录" }).fill("写给下一次");
  await excerpts.getByRole("button", { name: "收下" }).click();
  await excerpts.getByText("已收进摘录本").waitFor();

  // The keys of the window mean the same while a page of a plugin has the focus.
  await page.keyboard.press("ControlOrMeta+w");
  await page.getByRole("tab", { name: "摘录本" }).waitFor({ state: "detached" });
  // The app has to be down before its files are changed below. The changes are meant to be found
  // by the next start.
  expect(await riziro.stop()).toBe(0);

  // A plugin that was made for an earlier version only.
  const installed = path.join(riziro.root, "plugins");
  // One plugin has been installed so far, so the first entry is its folder.
  const [sample] = readdirSync(installed);
  const manifest = JSON.parse(readFileSync(path.join(installed, sample!, "plugin.json"), "utf8")) as object;
  // The later keys win over the copied ones: the copy gets an id of its own and a version range
  // that a current app does not meet.
  const old = { ...manifest, id: "com.example.old", engines: { riziro: "<0.0.1" } };
  mkdirSync(path.join(installed, old.id));
  writeFileSync(path.join(installed, old.id, "plugin.json"), JSON.stringify(old));
  const list = path.join(riziro.root, "plugins.json");
  const known = JSON.parse(readFileSync(list, "utf8")) as { plugins: Record<string, object> };
  // The existing entries are kept and the old plugin is added as enabled, so what holds it back
  // later is its version range and not a switch.
  writeFileSync(list, JSON.stringify({ ...known, plugins: { ...known.plugins, [old.id]: { enabled: true } } }));

  // The same home brings back the plugin, its permission and the excerpt written before. No picker
  // is passed, since the questions from here on are asked inside the window.
  const next = await startRiziro({ home: riziro.home });
  const later = await next.mainWindow();
  await later.getByRole("button", { name: "摘录本", exact: true }).first().click();
  await later.frameLocator("iframe[aria-label=摘录本]").getByText("写给下一次").waitFor();

  await openSettings(later, "插件");
  const card = later.getByRole("article", { name: "摘录本" });
  await card.getByLabel("摘录本 的入口位置").click();
  await later.getByRole("option", { name: "侧边栏" }).click();
  // Before the change the plugin has two buttons of this name. With the sidebar as its place, the
  // second must go. includeHidden is needed because the settings dialog hides what lies behind it
  // from a search by role.
  await later
    .getByRole("button", { name: "摘录本", exact: true, includeHidden: true })
    .nth(1)
    .waitFor({ state: "detached" });
  await card.getByRole("button", { name: "撤销授权" }).click();
  // The button in the question has the same name as the one on the card, so the search is limited
  // to the dialog.
  await later.getByRole("alertdialog").getByRole("button", { name: "撤销授权" }).click();
  await card.getByText("读取打开它的对话 · 已撤销").waitFor();
  await card.getByRole("button", { name: "卸载 摘录本" }).click();
  await later.getByRole("button", { name: "卸载插件" }).click();
  await card.waitFor({ state: "detached" });
  // The plugin that does not fit is listed under its id, although its manifest was copied from the
  // sample. It has to stay removable even though it cannot run.
  await later.getByRole("article", { name: old.id }).getByText("插件不支持当前 Riziro 版本").waitFor();
  await later.getByRole("button", { name: `卸载 ${old.id}` }).click();
  await later.getByRole("button", { name: "卸载插件" }).click();
  await later.getByText("还没有插件").waitFor();
  await later.keyboard.press("Escape");
  // The tab was still open when its plugin was uninstalled, and has to disappear with it.
  await later.getByRole("tab", { name: "摘录本" }).waitFor({ state: "detached" });
});

test("an agent counts working days by the calendar that a person has written", async ({ startAgent }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  // No permission banner is answered in this test, so the tool call must be able to run without
  // one.
  const { page, provider } = await startAgent({
    environment: picker.environment,
    permissionMode: "bypassPermissions",
  });
  await installPlugin(page, picker, { folder: path.join(pluginSamples, "workdays"), name: "工作日" });
  await openSettings(page, "插件");
  await page.getByRole("button", { name: "放假与调休" }).click();
  const calendar = page.frameLocator("iframe[aria-label=放假与调休]");
  await calendar.getByLabel("放假").fill("2027-02-08");
  await calendar.getByLabel("调休上班").fill("2027-02-06");
  // Clicking the other field takes the focus out of the one just filled, which makes the browser
  // report its change. The message about saving is awaited after that.
  await calendar.getByLabel("放假").click();
  await calendar.getByText("已保存").waitFor();

  await page.getByRole("tab").nth(1).click();
  provider.play(reply({ say: "在" }));
  // As the tool's full name contains an id that is not known beforehand, a first turn is needed to
  // read it from the request.
  await askAgent(page, "准备工具，写一份说明");
  const [tool = ""] = /mcp__plugin-[0-9a-f]+__count_workdays/.exec(lastAsked(provider)) ?? [];
  // 5 February 2027 is a Friday. The 5th, the Saturday made a working day, the 9th and the 10th
  // count, while Sunday the 7th and the holiday on the 8th do not: four days.
  provider.play(reply({ call: tool, with: { from: "2027-02-05", to: "2027-02-10" } }), reply({ say: "四天" }));
  await askAgent(page, "二月五日到十日有几个工作日");
  // \W+ spans the quotes, backslashes and colon between key and number, and \b keeps 4 from
  // matching the start of 40.
  expect(lastAsked(provider)).toMatch(/workdays\W+4\b/);

  await installPlugin(page, picker, { folder: path.join(pluginSamples, "excerpts"), name: "摘录本" });
  // The actions of a message are used after the pointer rests on it, and last() then takes those
  // of the newest one.
  await page.getByText("四天").hover();
  await page.getByRole("button", { name: "用插件处理消息" }).last().click();
  await page.getByRole("menuitem", { name: "收进摘录本" }).click();
  await page.frameLocator("iframe[aria-label=摘录本]").getByText("四天").waitFor();
});

test("whoever clicks can copy from a plugin's page", async ({ startRiziro }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const riziro = await startRiziro({ environment: picker.environment });
  const page = await riziro.mainWindow();
  const folder = path.join(riziro.home, "table");
  mkdirSync(folder);
  const pages = [{ id: "table", title: "表格", entry: "index.html" }];
  // The plugin's name begins with an emoji joined from several code points, while its page has a
  // plain title. The installation is matched by the former, the button and the frame by the
  // latter.
  const manifest = {
    schemaVersion: 1,
    id: "com.example.table",
    name: "👩‍💻 表格",
    version: "1.0.0",
    contributes: { pages },
  };
  writeFileSync(path.join(folder, "plugin.json"), JSON.stringify(manifest));
  // The page writes to the clipboard from a click handler, so the browser sees an action of the
  // person behind the call. The manifest asks for no permission.
  writeFileSync(
    path.join(folder, "index.html"),
    `<!doctype html><button>复制</button><script>
      document.querySelector("button").onclick = () => navigator.clipboard.writeText("甲,乙");
    </script>`,
  );
  await installPlugin(page, picker, { folder, name: "👩‍💻 表格" });
  await page.getByRole("button", { name: "表格", exact: true }).click();

  const table = page.frameLocator("iframe[aria-label=表格]");
  await table.getByRole("button", { name: "复制" }).click();
  // The text is read back from the main window, not from the plugin's frame. Writing is
  // asynchronous, so the check is repeated until the text is there.
  await until(
    "the text is copied",
    async () => (await page.evaluate(() => navigator.clipboard.readText())) === "甲,乙",
  );
});

test("a plugin keeps a message of a conversation, and takes nothing along when it crashes", async ({ startChat }) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const { page, provider, riziro } = await startChat({ environment: picker.environment });
  await installPlugin(page, picker, { folder: path.join(pluginSamples, "excerpts"), name: "摘录本" });

  provider.play(reply({ say: "值得留下的话" }));
  await ask(page, "说点什么");
  await messagesOf(page, "assistant").last().hover();
  await messagesOf(page, "assistant").last().getByRole("button", { name: "用插件处理消息" }).click();
  await page.getByRole("menuitem", { name: "收进摘录本" }).click();
  await page.frameLocator("iframe[aria-label=摘录本]").getByText("值得留下的话").waitFor();

  // Playwright gives up the whole page then.
  const frame = page.frames().find((each) => each.url().includes("riziro-plugin"))!;
  // A crashed page does not answer the command properly, so the call is not awaited and its
  // rejection is dropped. The session is opened on the plugin's frame, which aims the crash at
  // that frame and not at the window around it.
  void (await page.context().newCDPSession(frame)).send("Page.crash").catch(() => {});
  // The app's own log is the witness here, as the page can no longer be asked.
  await until("the window knows", () => riziro.log().includes("这个插件页面意外退出了: com.example.excerpts"));
});

test("a page shows itself in a small window, from the start too, and the person can always close it", async ({
  startRiziro,
}) => {
  const picker = createPicker();
  onTestFinished(picker.end);
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-plugin-"));
  onTestFinished(() => removeFolder(folder));
  const timer = { id: "timer", title: "倒计时", entry: "index.html", placements: ["tab", "floating"] };
  // The page may stand in a tab or in a small window, and showOnStart asks for the latter without
  // anybody opening the page.
  const manifest = {
    schemaVersion: 1,
    id: "com.example.timer",
    name: "番茄钟",
    version: "1.0.0",
    permissions: ["window.floating"],
    contributes: { pages: [{ ...timer, floatingWindow: { width: 260, height: 160, showOnStart: true } }] },
  };
  writeFileSync(path.join(folder, "plugin.json"), JSON.stringify(manifest));
  // The paragraph shows on which surface the page runs. The first button opens the small window
  // straight from the click, while the second merely arranges for it to open when a later event
  // arrives, without a click at that moment.
  writeFileSync(
    path.join(folder, "index.html"),
    `<!doctype html><p></p><button>放到桌面</button><button>稍后</button><script type="module">
      document.querySelector("p").textContent = (await riziro.getContext()).surface;
      const [now, later] = document.querySelectorAll("button");
      now.onclick = () => riziro.window.floating.open();
      later.onclick = () => addEventListener("later", now.onclick);
    </script>`,
  );
  const riziro = await startRiziro({ environment: picker.environment });
  const page = await riziro.mainWindow();
  // Looked up anew at each call, since windows come and go. It gives undefined when there is none,
  // so the same helper serves to wait for opening and for closing.
  const small = () => riziro.windows().find((each) => each.url().includes("surface=floating"));
  await installPlugin(page, picker, { folder, name: "番茄钟" });
  const first = await until("the window is there from the start", small);
  await first.frameLocator("iframe").getByText("floating").waitFor();
  await first.getByRole("button", { name: "关闭" }).click();
  await until("it has closed", () => !small());

  await page.getByRole("button", { name: "倒计时" }).click();
  // What opens by itself waits for the end of a sentence.
  await page.frameLocator("iframe").getByRole("button", { name: "稍后" }).click();
  await page.keyboard.press("Control+n");
  await composerOf(page).click();
  // At 120 ms a key this takes over a second, so the request to open falls between two stretches
  // of continued typing.
  await page.keyboard.type("a sentence", { delay: 120 });
  const paragraph = page.frameLocator("iframe").locator("p");
  // evaluate runs inside the frame of the paragraph, so window is the plugin's own and the
  // listener set by the second button hears the event.
  await paragraph.evaluate(() => window.dispatchEvent(new Event("later")));
  await page.keyboard.type(" that goes on", { delay: 120 });
  // Checked right after the last key: the request has been made by now, but the window must not
  // have taken the focus from the person writing.
  expect(small()).toBeUndefined();
  await composerOf(page).fill("");
  // The request was put off and not dropped, so the window must still come without being asked for
  // again.
  await (await until("it has opened", small)).getByRole("button", { name: "关闭" }).click();
  await until("it has closed again", () => !small());

  await page.getByRole("tab", { name: "倒计时" }).click();
  await page.frameLocator("iframe").getByRole("button", { name: "放到桌面" }).click();
  // The inner await yields the new window, the outer one waits for the page in it to report its
  // surface.
  await (await until("the page has opened it again", small)).frameLocator("iframe").getByText("floating").waitFor();
  await openSettings(page, "插件");
  // Switching the plugin off has to take its small window along, though nobody closes that window
  // itself.
  await page.getByRole("switch", { name: "启用 番茄钟" }).click();
  await until("it is gone with its plugin", () => !small());
  expect(await riziro.stop()).toBe(0);
});
