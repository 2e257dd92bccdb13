import type { Ability } from "../runtime";

/** What no browser offers, however it was started. */
const beyondBrowsers: Partial<Record<Ability, string>> = {
  "hidden-windows": "浏览器的窗口一打开就会显示，无法隐藏。",
  "minimum-window-size": "浏览器的窗口无法限制最小尺寸。",
  "window-icon": "窗口图标取自页面自己的图标。",
  "application-menu": "浏览器的窗口没有应用菜单。",
};

export function whyBrowserLacks(ability: Ability, isHeadless: boolean): string | undefined {
  if (ability === "visible-windows" && isHeadless) return "没有可用的显示器，窗口在后台运行。";
  return beyondBrowsers[ability];
}
