import type { Ability, DesktopRuntime } from "../runtime";
import { createAppearance } from "./appearance";
import { createApplication } from "./application";
import { createBrowserLife } from "./browser-life";
import { startBrowser, type Browser } from "./browser-process";
import { createPageServer } from "./page-server";
import { systemPrefersDark } from "./prefers-dark";
import { createSystemServices } from "../system";
import { createWindows, type WindowSet } from "./windows";

export interface ChromiumDesktopOptions {
  /** The browser's own profile; it belongs to this application alone. */
  profileDirectory: string;
  browserPath: string;
  /** Opens a DevTools port on loopback, so that tests and people can attach. */
  devtoolsPort?: number | undefined;
  /** Runs without a display. By default only when there is none. */
  isHeadless?: boolean;
  /** The program with its arguments that starts this installation at login; by default what runs now. */
  startCommand?: readonly string[];
}

export async function startChromiumDesktop(options: ChromiumDesktopOptions): Promise<DesktopRuntime> {
  const { profileDirectory, browserPath, devtoolsPort, isHeadless = !hasDisplay() } = options;
  const startCommand = options.startCommand ?? [process.execPath, ...process.execArgv, ...process.argv.slice(1)];
  const { whyUnavailable, ...services } = createSystemServices({ startCommand });
  const isDark = systemPrefersDark();
  const server = await createPageServer({
    folder: profileDirectory,
    async filePath(window, expression) {
      const page = windows.find(window)?.page;
      if (!page) throw new Error("窗口已关闭");
      const session = page.browser.pipe.session(page.sessionId);
      const { result } = await session.send("Runtime.evaluate", { expression });
      return (await session.send("DOM.getFileInfo", { objectId: result.objectId! })).path;
    },
    navigationRefused: (window, address) => windows.find(window)?.refuseNavigation(address),
  });

  const browserLife = createBrowserLife({
    async start() {
      const proxyAddress = server.proxyAddress;
      const browser = await startBrowser(browserPath, { profileDirectory, proxyAddress, isHeadless, devtoolsPort });
      await Promise.all([admitBrowser(browser), windows.connect(browser)]);
      return browser;
    },
    onCrashed: () => void windows.reopenAll().catch(() => windows.endAll()),
    onGone: () => windows.endAll(),
  });

  async function admitBrowser({ pipe }: Browser): Promise<void> {
    const cookies = server.cookies.map((cookie) => ({ ...cookie, httpOnly: true, sameSite: "Strict" as const }));
    await pipe.send("Storage.setCookies", { cookies });
    // What a desktop program simply has. Everything else is refused without asking the user.
    await pipe.send("Browser.grantPermissions", {
      origin: new URL(server.schemes.addressOf("app", "")).origin,
      permissions: ["audioCapture", "clipboardReadWrite", "clipboardSanitizedWrite", "notifications"],
    });
  }

  const appearance = createAppearance();
  const windows: WindowSet = createWindows({
    currentBrowser: browserLife.current,
    admit: server.admit,
    onDark: appearance.report,
    onAllClosed: () => life.allWindowsClosed(),
  });
  const life = createApplication({
    closeWindows: windows.closeAll,
    async end() {
      await browserLife.end();
      await server.close();
    },
  });

  try {
    await browserLife.current();
  } catch (error) {
    await server.close();
    throw error;
  }
  appearance.report(await isDark);
  return {
    ...services,
    application: life.application,
    windows,
    messages: server.messages,
    schemes: server.schemes,
    appearance,
    async graphicsFeatures() {
      const { pipe } = await browserLife.current();
      return (await pipe.send("SystemInfo.getInfo")).gpu.featureStatus as Record<string, string>;
    },
    whyUnavailable(ability) {
      if (ability === "visible-windows") return isHeadless ? "没有可用的显示器，窗口在后台运行。" : undefined;
      return beyondBrowsers[ability] ?? whyUnavailable(ability);
    },
  };
}

const beyondBrowsers: Partial<Record<Ability, string>> = {
  "hidden-windows": "浏览器的窗口一打开就会显示，无法隐藏。",
  "minimum-window-size": "浏览器的窗口无法限制最小尺寸。",
  "window-icon": "窗口图标取自页面自己的图标。",
  "link-scheme": "系统不会把 riziro:// 链接交给 Riziro。",
  tray: "浏览器无法在系统托盘中显示图标。",
  "application-menu": "浏览器的窗口没有应用菜单。",
  "global-shortcuts": "浏览器无法登记全局快捷键。",
  "power-events": "无法得知系统休眠和唤醒。",
};

function hasDisplay(): boolean {
  return process.platform !== "linux" || Boolean(process.env["DISPLAY"] || process.env["WAYLAND_DISPLAY"]);
}
