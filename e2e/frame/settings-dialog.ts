/*
 * Drives the settings by shortcut and by the labels that the page shows, so a label changed there
 * must change here too.
 */
import type { Page } from "playwright-core";

export async function openSettings(
  page: Page,
  tab:
    | "通用"
    | "使用偏好"
    | "外观"
    | "快捷键"
    | "输入工具栏"
    | "模型渠道"
    | "Agent"
    | "提示词"
    | "Chat 工具"
    | "远程连接"
    | "环境"
    | "网络代理"
    | "账号"
    | "登录设备"
    | "我的积分"
    | "立即订阅"
    | "API 密钥"
    | "关于"
    | "插件"
    | "数据管理",
): Promise<void> {
  await page.keyboard.press("ControlOrMeta+,");
  // The click waits for the option to appear, so nothing has to wait after the shortcut.
  await page.getByRole("option", { name: tab }).click();
}

export async function chooseTheme(page: Page, theme: "浅色" | "深色" | "跟随系统"): Promise<void> {
  await openSettings(page, "外观");
  await page.getByRole("button", { name: theme }).click();
}
