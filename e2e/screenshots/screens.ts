/*
 * Gathers the screens of all areas into one list and holds those of the settings dialog itself,
 * along with the window sizes. The runner goes through the list in order, picks by name, and
 * photographs the main window once in each size and colour scheme. A new group of screens has to
 * be spread into the list to be found.
 */
import { openSettings } from "../frame/settings-dialog";
import { agentComposerScreens } from "./agent-composer-screens";
import { agentTimelineScreens } from "./agent-timeline-screens";
import { attachmentScreens } from "./attachment-screens";
import { channelScreens } from "./channel-screens";
import { composerScreens } from "./composer-screens";
import { diskScreens } from "./disk-screens";
import { fileScreens } from "./file-screens";
import { workScreens } from "./work-screens";
import { workerScreens } from "./worker-screens";
import { longWorkScreens } from "./long-work-screens";
import { memoryScreens } from "./memory-screens";
import { navigationScreens } from "./navigation-screens";
import { goalScreens } from "./goal-screens";
import { planningScreens } from "./planning-screens";
import { projectScreens } from "./project-screens";
import { readingScreens } from "./reading-screens";
import { rewindScreens } from "./rewind-screens";
import { scratchPadScreens } from "./scratch-pad-screens";
import type { Screen } from "./screen";
import { serviceScreens } from "./service-screens";
import { toolScreens } from "./tool-screens";
import { viewScreens } from "./view-screens";
import { visualizationScreens } from "./visualization-screens";
import { windowScreens } from "./window-screens";

/**
 * Names serve as file names and as arguments on the command line, so they must be unique.
 */
export const screens: Screen[] = [
  { name: "main-window", show: async () => {} },
  { name: "settings-usage", show: (page) => openSettings(page, "使用偏好") },
  { name: "settings-appearance", show: (page) => openSettings(page, "外观") },
  {
    name: "settings-shortcuts",
    // After the click the dialog records the next keys, so Control+N becomes the input for this
    // shortcut.
    async show(page) {
      await openSettings(page, "快捷键");
      await page.getByRole("button", { name: "录制 toggle-sidebar 的快捷键" }).click();
      await page.keyboard.press("Control+N");
    },
  },
  { name: "settings-composer-toolbar", show: (page) => openSettings(page, "输入工具栏") },
  {
    name: "settings-proxy",
    // Port 1 of the own machine normally has no listener, so the test fails quickly and needs no
    // network. The address is typed into whatever has focus, which relies on the manual setting
    // focusing its field.
    async show(page) {
      await openSettings(page, "网络代理");
      await page.getByRole("button", { name: "手动设置" }).click();
      await page.keyboard.type("127.0.0.1:1");
      await page.keyboard.press("Enter");
      await page.getByRole("button", { name: "测试代理" }).click();
      await page.getByText("无法连接代理").waitFor();
    },
  },
  {
    name: "settings-phone",
    agent: { environment: { RIZIRO_REMOTE_HOST: "127.0.0.1" } },
    // The code is drawn after the switch has been turned on, so its appearance shows that the
    // connection is ready for pairing.
    async show(page) {
      await openSettings(page, "远程连接");
      await page.getByRole("switch", { name: "允许手机连接这台电脑" }).click();
      await page.getByRole("img", { name: "Kelvo 一次性配对二维码" }).waitFor();
    },
  },
  {
    name: "settings-phone-elsewhere",
    agent: { environment: { RIZIRO_REMOTE_HOST: "127.0.0.1" } },
    // Both sections are folded at first and must be opened in this order before the key can be
    // scrolled into view.
    async show(page) {
      await openSettings(page, "远程连接");
      await page.getByRole("button", { name: "在外面也能连接" }).click();
      await page.getByRole("button", { name: "高级" }).click();
      await page.getByText("服务器密钥").scrollIntoViewIfNeeded();
    },
  },
  {
    name: "settings-search-without-match",
    // A phrase that no setting contains, long enough to strain the message about the empty result.
    async show(page) {
      await openSettings(page, "外观");
      await page.getByRole("searchbox").fill("一个在设置里怎么也找不到的很长的词");
    },
  },
  {
    name: "settings-unsaved-channel",
    // Filling in the key is what makes the channel unsaved. Leaving for another page then raises
    // the alert instead of switching.
    async show(page) {
      await page.getByRole("button", { name: "添加渠道" }).click();
      await page.getByRole("button", { name: "自定义（OpenAI 兼容）" }).click();
      await page.getByLabel("API Key", { exact: true }).fill("sk-unfinished");
      await page.getByRole("option", { name: "外观" }).click();
      await page.getByRole("alertdialog").waitFor();
    },
  },
  ...agentComposerScreens,
  ...fileScreens,
  ...attachmentScreens,
  ...channelScreens,
  ...diskScreens,
  ...windowScreens,
  ...composerScreens,
  ...readingScreens,
  ...toolScreens,
  ...navigationScreens,
  ...agentTimelineScreens,
  ...projectScreens,
  ...rewindScreens,
  ...longWorkScreens,
  ...workScreens,
  ...workerScreens,
  ...viewScreens,
  ...scratchPadScreens,
  ...memoryScreens,
  ...planningScreens,
  ...goalScreens,
  ...visualizationScreens,
  ...serviceScreens,
];

/**
 * From a full desktop down to a narrow window. Keep the widths distinct, since they tell the
 * picture files apart. Four sizes in two colour schemes make eight pictures for a screen in the
 * main window.
 */
export const sizes = [
  { width: 1920, height: 1080 },
  { width: 1400, height: 900 },
  { width: 800, height: 600 },
  { width: 600, height: 700 },
];
