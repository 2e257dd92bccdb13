/*
 * Describes the pictures of the app that depend on something outside it, such as an account
 * service, messenger services, a core process, a release feed or a file dialog. A surroundings
 * function starts local services and returns the environment that points the app at them, with an
 * end that stops them again. The show function then drives the page by roles and labels and waits
 * until the wanted view is there. Surroundings must run before show, because some screens pass a
 * picker or a process from one to the other through a closure variable.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { startAccountService } from "../../tools/account-service";
import { startCoreProcess, type CoreProcess } from "../../tools/core/start";
import { startDingTalkService } from "../../tools/dingtalk-service";
import { startFeishuService } from "../../tools/feishu-service";
import { startModelProvider } from "../../tools/model-provider";
import { startSpeechService } from "../../tools/speech-service";
import { addressesFile } from "../../tools/testing/addresses-file";
import { provideKeychain } from "../../tools/testing/keychain";
import { startLoopbackServer } from "../../tools/testing/loopback-server";
import { removeFolder } from "../../tools/testing/remove-folder";
import { startWeChatService } from "../../tools/wechat-service";
import { CHAT_KEY } from "../frame/chat";
import { browserWithMicrophone } from "../frame/microphone";
import { createPicker } from "../frame/picker";
import { installPlugin, pluginSamples } from "../frame/plugins";
import { openSettings } from "../frame/settings-dialog";
import { until } from "../frame/until";
import type { Screen, Surroundings } from "./screen";

const newFolder = () => mkdtempSync(path.join(tmpdir(), "riziro-screens-"));

/**
 * Gives only the environment part of the surroundings. Callers spread it and add their own end, so
 * the services they started are theirs to close.
 */
const addresses = (services: Parameters<typeof addressesFile>[0]) => ({
  environment: { RIZIRO_ADDRESSES: addressesFile(services) },
});

/**
 * The model provider starts first because the account service needs its URL, and both are given
 * the same key. Screens hold this function rather than its result, so nothing starts until
 * surroundings is called, and two screens do not share an account.
 */
async function teamAccount(): Promise<Surroundings> {
  const models = await startModelProvider({ key: CHAT_KEY });
  const service = await startAccountService({ models: { url: models.url, key: CHAT_KEY } });
  // signIn types exactly this address and password, so the two places have to change together.
  service.addMember("li.ming@team.test", "secret-1");
  return { ...addresses({ service: service.url }), end: () => Promise.all([service.close(), models.close()]) };
}

async function signIn(page: Page): Promise<void> {
  await openSettings(page, "账号");
  await page.getByRole("button", { name: "登录或注册" }).click();
  await page.getByLabel("邮箱", { exact: true }).fill("li.ming@team.test");
  await page.getByLabel("密码", { exact: true }).fill("secret-1");
  await page.keyboard.press("Enter");
  // The notice would lie over the picture, so the sign-in is not done until it has gone.
  await page.getByText("已登录: li.ming@team.test").waitFor({ state: "detached" });
  // The absence of the notice is also true before it appears. The sign-out button is what shows
  // that the account is really signed in.
  await page.getByRole("button", { name: "退出登录" }).waitFor();
}

/**
 * The tab labels and the names are paired by position: "API 密钥" has index 4 and becomes
 * "account-keys". A tab added or moved here needs the same change in the list of names.
 */
const accountScreens = (["账号", "登录设备", "我的积分", "立即订阅", "API 密钥"] as const).map(
  (tab, index): Screen => ({
    name: `account-${["member", "devices", "credits", "plans", "keys"][index]!}`,
    surroundings: teamAccount,
    async show(page) {
      await signIn(page);
      await page.getByRole("option", { name: tab }).click();
    },
  }),
);

/**
 * The client id and secret given to the DingTalk service are the ones that the "bots-dingtalk"
 * screen types into its form. The four bot screens share this function, though each needs at most
 * one of the three services.
 */
async function bots(): Promise<Surroundings> {
  const dingtalk = await startDingTalkService({ clientId: "ding-app", clientSecret: CHAT_KEY });
  const [wechat, feishu] = await Promise.all([
    startWeChatService(),
    startFeishuService({ appId: "cli_app", appSecret: CHAT_KEY }),
  ]);
  return {
    ...addresses({ messengers: { dingtalk: dingtalk.url, wechat: wechat.url, feishu: feishu.url } }),
    end: () => Promise.all([dingtalk, wechat, feishu].map((service) => service.close())),
  };
}

/**
 * A string name matches part of a button's accessible name, so "微信" also finds a button with a
 * status behind it. The core screens pass /^Core/ to accept only names that begin that way.
 */
async function openRemote(page: Page, name: string | RegExp): Promise<void> {
  await openSettings(page, "远程连接");
  await page.getByRole("button", { name }).click();
}

/** The person's answers to the system's dialogs, for screens that need some on the way. */
function withDialogs(
  name: string,
  show: (page: Page, picker: ReturnType<typeof createPicker>) => Promise<Page | void>,
) {
  // Filled by surroundings and read by show. If show ran first, it would hand on undefined.
  let picker: ReturnType<typeof createPicker>;
  return {
    name,
    // The assignment is also the value, so the picker itself is what the surroundings resolve to,
    // and show gets the very same object.
    surroundings: () => Promise.resolve((picker = createPicker())),
    show: (page: Page) => show(page, picker),
  } satisfies Screen;
}

/**
 * The plugins go in one after the other because both installations take their answers from the one
 * picker.
 */
const showPlugins = async (page: Page, picker: ReturnType<typeof createPicker>) => {
  await installPlugin(page, picker, { folder: path.join(pluginSamples, "excerpts"), name: "摘录本" });
  await installPlugin(page, picker, { folder: path.join(pluginSamples, "workdays"), name: "工作日" });
};

function coreScreen(): Screen {
  // Kept outside the returned object because show needs the URL, which is known only once
  // surroundings has started the process.
  let core: CoreProcess;
  return {
    name: "core-list",
    async surroundings() {
      const home = newFolder();
      core = await startCoreProcess(home, { token: CHAT_KEY, coreId: "studio" });
      return {
        environment: { PATH: provideKeychain(path.join(home, "keychain")) },
        // The process is stopped before its home is removed, so it cannot write into a folder that
        // is being deleted.
        end: () => core.stop().then(() => removeFolder(home)),
      };
    },
    async show(page) {
      const target = { name: "工作室", baseUrl: core.url, token: CHAT_KEY };
      // The function runs inside the page and cannot see variables of this module, so the target
      // travels as an argument. The id that comes back is what selects the core in the next step.
      const { id } = await page.evaluate((input) => window.desktopAPI.addCoreTarget(input), target);
      await page.evaluate((each) => window.desktopAPI.selectCoreTarget(each), id);
      // Selecting takes effect in the page a little later. Without this wait the settings could
      // open while the former core is still the current one.
      await page.getByRole("button", { name: "当前内核：工作室" }).waitFor();
      await openRemote(page, /^Core/);
    },
  };
}

export const serviceScreens: Screen[] = [
  { name: "account-signed-out", surroundings: teamAccount, show: (page) => openSettings(page, "账号") },
  {
    name: "account-sign-in",
    surroundings: teamAccount,
    // The first two steps of signIn, stopped at the empty form.
    async show(page) {
      await openSettings(page, "账号");
      await page.getByRole("button", { name: "登录或注册" }).click();
    },
  },
  ...accountScreens,
  {
    name: "account-order",
    surroundings: teamAccount,
    async show(page) {
      await signIn(page);
      await page.getByRole("option", { name: "我的积分" }).click();
      await page.getByRole("button", { name: "充值", exact: true }).click();
      await page.getByRole("region", { name: "待支付订单" }).scrollIntoViewIfNeeded();
    },
  },
  withDialogs("plugins-none", async (page) => {
    // Set before the settings open, so that the plugin page is first drawn with developer mode on.
    await page.evaluate(() => window.desktopAPI.updateSettings({ developerModeEnabled: true }));
    await openSettings(page, "插件");
  }),
  withDialogs("plugins-list", async (page, picker) => {
    await showPlugins(page, picker);
    await openSettings(page, "插件");
  }),
  withDialogs("plugins-page", async (page, picker) => {
    await showPlugins(page, picker);
    await page.getByRole("button", { name: "摘录本", exact: true }).first().click();
    // The text box belongs to the plugin's own document, so its presence shows that the frame has
    // loaded and not just that the page around it exists.
    await page.frameLocator("iframe[aria-label=摘录本]").getByRole("textbox", { name: "新的摘录" }).waitFor();
  }),
  { name: "core-none", show: (page) => openRemote(page, /^Core/) },
  coreScreen(),
  {
    name: "bots-feishu",
    surroundings: bots,
    async show(page) {
      await openRemote(page, "飞书");
      await page.getByRole("button", { name: "扫码创建飞书 Bot" }).click();
      // The picture is ready only when the code has been fetched and drawn; the click alone does
      // not promise that.
      await page.getByRole("img", { name: "飞书扫码注册二维码" }).waitFor();
    },
  },
  {
    name: "bots-wechat",
    surroundings: bots,
    async show(page) {
      await openRemote(page, "微信");
      await page.getByRole("button", { name: "扫码登录" }).click();
      await page.getByRole("img", { name: "微信登录二维码" }).waitFor();
    },
  },
  {
    name: "bots-dingtalk",
    surroundings: bots,
    async show(page) {
      await openRemote(page, "钉钉");
      await page.getByRole("button", { name: "添加 Bot" }).click();
      const form = page.getByRole("dialog", { name: "添加钉钉 Bot" });
      await form.getByLabel("Client ID").fill("ding-app");
      await form.getByLabel("Client Secret", { exact: true }).fill(CHAT_KEY);
      await form.getByRole("button", { name: "保存" }).click();
      // This status shows up only after the form is saved and the local service has accepted the
      // id and secret.
      await page.getByText("已连接 · 还没有允许任何人使用").waitFor();
    },
  },
  { name: "bots-defaults", surroundings: bots, show: (page) => openRemote(page, "默认配置") },
  { name: "backup", agent: {}, show: (page) => openSettings(page, "数据管理") },
  withDialogs("backup-import", async (page, picker) => {
    // Puts one entry into the data, so that the export has something to carry.
    await page.evaluate(() => window.desktopAPI.createTodo({ title: "写周报" }));
    const file = path.join(newFolder(), "我的备份.riziro-backup");
    await openSettings(page, "数据管理");
    await page.getByRole("textbox", { name: "备份口令" }).fill("correct horse");
    // The answer is queued before the click, because the click is what opens the system's dialog
    // and asks for it.
    picker.answerNext(file);
    await page.getByRole("button", { name: "导出…" }).click();
    // The import below reads the same file, so the export has to be complete first.
    await page.getByText(/已导出 .*，已加密/).waitFor();
    picker.answerNext(file);
    await page.getByRole("button", { name: "导入…" }).click();
    // The later steps look inside the dialog because the settings page has a text box called
    // "备份口令" as well, and a search over the whole page would find two.
    const dialog = page.getByRole("dialog", { name: "导入数据" });
    await dialog.getByRole("button", { name: "选择文件…" }).click();
    await dialog.getByRole("textbox", { name: "备份口令" }).fill("correct horse");
    await dialog.getByRole("button", { name: "打开备份" }).click();
    // The content is named only once the passphrase has opened the file. The screen stops here,
    // before anything is imported.
    await dialog.getByText("包内容来自：个人备份").waitFor();
  }),
  {
    name: "update-news",
    async surroundings() {
      const release = {
        tag_name: "v7.0.0",
        body: "- 日历有**农历**了\n- 修复了若干问题",
        html_url: "https://riziro.test/7",
      };
      // Answers any request with the same release, whatever the path, which lets one URL stand for
      // both the repository's API and the service.
      const { url, close } = await startLoopbackServer((_, response) => response.end(JSON.stringify(release)));
      return { ...addresses({ repository: { api: url, owner: "riziro", name: "riziro" }, service: url }), end: close };
    },
    async show(page) {
      await openSettings(page, "关于");
      // The version in this text is the tag name of the release above, so both change together.
      await page.getByText("新版本 v7.0.0 可用，请手动下载").waitFor();
      await page.getByRole("button", { name: "更新日志" }).click();
    },
  },
  { name: "dictation-settings", show: showDictation },
  {
    name: "dictation-window",
    async surroundings() {
      const folder = newFolder();
      // The token equals the accessToken in this screen's agent settings, and the sentence begins
      // with the words that show waits for.
      const service = await startSpeechService({ token: CHAT_KEY, sentences: ["今天天气很好，我们去公园。"] });
      return {
        environment: {
          RIZIRO_BROWSER: browserWithMicrophone(folder),
          RIZIRO_ADDRESSES: addressesFile({ speech: service.url }),
        },
        end: () => service.close().then(() => removeFolder(folder)),
      };
    },
    agent: { settings: { voiceDictation: { enabled: true, appId: "a", resourceId: "b", accessToken: CHAT_KEY } } },
    async show(page, riziro) {
      await page.getByRole("button", { name: "语音输入" }).click();
      // The dictation window is a second page that opens some time after the click, so the list of
      // windows is asked again until one has the fitting URL.
      const window = await until("the window listens", () =>
        riziro.windows().find((each) => each.url().includes("voice-dictation")),
      );
      await window.getByText("今天天气").waitFor();
      // Hands the second page to the caller. Screens that stay in the main window return nothing.
      return window;
    },
  },
];

/**
 * A function declaration is hoisted, which is why the list above can already refer to it.
 */
async function showDictation(page: Page): Promise<void> {
  await openSettings(page, "通用");
  await page.getByRole("switch", { name: "启用语音输入" }).click();
}
