import type { Page } from "playwright-core";
import type { Script } from "../../tools/model-provider";
import type { ChatOptions } from "../frame/chat";
import type { Riziro } from "../frame/riziro";
import { openSettings } from "../frame/settings-dialog";
import { attachmentScreens } from "./attachment-screens";
import { channelScreens } from "./channel-screens";
import { composerScreens } from "./composer-screens";
import { readingScreens } from "./reading-screens";
import { toolScreens } from "./tool-screens";
import { navigationScreens } from "./navigation-screens";
import { windowScreens } from "./window-screens";

/** A screen worth looking at, and how its user gets there from the main window. */
export interface Screen {
  name: string;
  /** Makes the home folder with which it starts, where an empty one does not do. */
  home?(settings: object): string;
  /** Starts with an open conversation and a provider that has these replies ready. */
  chat?: ChatOptions;
  replies?: readonly Script[];
  show(page: Page, riziro: Riziro): Promise<Page | void>;
}

export const screens: Screen[] = [
  { name: "main-window", show: async () => {} },
  { name: "settings-appearance", show: (page) => openSettings(page, "外观") },
  {
    name: "settings-proxy",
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
    name: "settings-search-without-match",
    async show(page) {
      await openSettings(page, "外观");
      await page.getByRole("searchbox").fill("一个在设置里怎么也找不到的很长的词");
    },
  },
  {
    name: "settings-unsaved-channel",
    async show(page) {
      await page.getByRole("button", { name: "添加渠道" }).click();
      await page.getByRole("button", { name: "自定义（OpenAI 兼容）" }).click();
      await page.getByLabel("API Key", { exact: true }).fill("sk-unfinished");
      await page.getByRole("option", { name: "外观" }).click();
      await page.getByRole("alertdialog").waitFor();
    },
  },
  ...attachmentScreens,
  ...channelScreens,
  ...windowScreens,
  ...composerScreens,
  ...readingScreens,
  ...toolScreens,
  ...navigationScreens,
];

export const sizes = [
  { width: 1920, height: 1080 },
  { width: 1400, height: 900 },
  { width: 800, height: 600 },
  { width: 600, height: 700 },
];
