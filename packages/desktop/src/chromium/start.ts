import { WindowClosedError, type DesktopRuntime, type DesktopWindow } from "../runtime";
import { createSystemServices } from "../system";
import { hasScreenServer } from "../system/linux/x11/connection";
import { introduceWindow } from "../system/linux/x11/windows";
import { whyBrowserLacks } from "./abilities";
import { createAppearance } from "./appearance";
import { createApplication } from "./application";
import { createBrowserLife } from "./browser-life";
import { startBrowser, type Browser } from "./browser-process";
import { prepareFirstFrame, recolour, rememberTone, startPage, type Tone, type WindowColours } from "./first-frame";
import { withBrowserFolderPicker } from "./folder-picker";
import { createNotices } from "./notices";
import { createPageServer, startAddress } from "./page-server";
import { pathOfPickedFile } from "./picked-file";
import { createPower } from "./power";
import { systemPrefersDark } from "./prefers-dark";
import { reachesServer } from "./route-proof";
import { mayReloadSilentPage } from "./silent-page";
import { usableProfile } from "./snap-profile";
import { createWindows, type WindowSet } from "./windows";

export interface ChromiumDesktopOptions {
  /** The browser's own profile; it belongs to this application alone. */
  profileDirectory: string;
  browserPath: string;
  /** Opens a DevTools port on loopback, so that tests and people can attach. */
  devtoolsPort?: number | undefined;
  /** Lets people open the browser's developer tools. */
  hasDeveloperTools?: boolean;
  /** Runs without a display. By default only when there is none. */
  isHeadless?: boolean;
  /** What covers a page until it is ready, in each tone. */
  windowColours?: WindowColours;
  /** The program with its arguments that starts this installation at login; by default this one. */
  startCommand?: readonly string[];
  /** Called whenever a browser has been set off. It needs some tenths of a second, in which other work costs nothing. */
  whileBrowserStarts?(): void;
}

export async function startChromiumDesktop(options: ChromiumDesktopOptions): Promise<DesktopRuntime> {
  const {
    profileDirectory,
    browserPath,
    devtoolsPort,
    isHeadless = !hasDisplay(),
    hasDeveloperTools = false,
  } = options;
  const startCommand = options.startCommand ?? [process.execPath, ...process.execArgv, process.argv[1]!];
  const { whyUnavailable, ...services } = createSystemServices({ startCommand });
  void services.secureStorage.open();
  const { windowColours = { light: "#ffffff", dark: "#000000" } } = options;
  const usedProfile = usableProfile(browserPath, profileDirectory);
  const prefersDark = systemPrefersDark();
  const systemTone = prefersDark.then((isDark): Tone => (isDark ? "dark" : "light"));
  const appearance = createAppearance(prefersDark);
  /** Of the page that told last; unknown before the first one. */
  let tone: Tone | undefined;
  const server = await createPageServer({
    folder: profileDirectory,
    startPage: () => startPage(windowColours, tone),
    filePath: async (window, expression) => pathOfPickedFile(targetOf(window), expression),
    navigationRefused: (window, address) => windows.find(window)?.refuseNavigation(address),
  });

  const power = createPower();
  const browserLife = createBrowserLife({
    start: startProvenBrowser,
    onCrashed: () => void windows.reopenAll().catch(() => windows.endAll()),
    onGone: () => windows.endAll(),
  });

  function targetOf(window: DesktopWindow) {
    const page = windows.find(window)?.page;
    if (!page) throw new WindowClosedError();
    return page.target;
  }

  async function recolourWindows(shown: Tone): Promise<void> {
    try {
      const { pipe } = await browserLife.current();
      await recolour(pipe, usedProfile, shown, windowColours);
    } catch {
      // Where an administrator forbids extensions, a new window begins in the former colour for a moment.
    }
  }

  /** It gets no secret before its way to the server is proven. */
  async function startProvenBrowser(): Promise<Browser> {
    const { proxyAddress } = server;
    const settings = { profileDirectory: usedProfile, proxyAddress, isHeadless, hasDeveloperTools };
    const firstFrame = prepareFirstFrame(usedProfile, windowColours);
    if (!isHeadless && hasScreenServer()) introduceWindow("Riziro", showsAddress).catch(() => {});
    tone ??= firstFrame.forced;
    for (const isDirect of [false, true]) {
      if (isDirect) server.acceptDirectRequests();
      const browser = await startBrowser(
        browserPath,
        { ...settings, isDirect, devtoolsPort },
        firstFrame,
        systemTone,
        options.whileBrowserStarts,
      );
      try {
        if (await reachesServer(await windows.connect(browser), proxyAddress)) {
          await admitBrowser(browser);
          power.follow(browser);
          return browser;
        }
      } catch (error) {
        await browser.end();
        throw error;
      }
      await browser.end();
    }
    throw new Error(
      "浏览器的管理策略不让它连接本机的 Riziro（代理设置或网址限制）。请让管理员放行 *.localhost，或用环境变量 RIZIRO_BROWSER 指定另一个浏览器。",
    );
  }

  async function admitBrowser({ pipe }: Browser): Promise<void> {
    const cookies = server.cookies.map((cookie) => ({ ...cookie, httpOnly: true, sameSite: "Strict" as const }));
    await pipe.send("Storage.setCookies", { cookies });
    // What a desktop program simply has. Everything else is refused without asking the user.
    await pipe.send("Browser.grantPermissions", {
      origin: new URL(server.schemes.addressOf("app", "")).origin,
      permissions: ["audioCapture", "clipboardReadWrite", "clipboardSanitizedWrite", "notifications"],
    });
  }

  const windows: WindowSet = createWindows({
    currentBrowser: browserLife.current,
    admit: server.admit,
    mayReload: (window) => mayReloadSilentPage(services.dialogs, window),
    onDark: appearance.report,
    onTone(shown) {
      const systemTone = appearance.isDark ? "dark" : "light";
      if (shown !== (tone ?? systemTone) && !isHeadless) void recolourWindows(shown);
      tone = shown;
      rememberTone(usedProfile, shown, systemTone);
    },
    onAllClosed: () => life.allWindowsClosed(),
  });
  const life = createApplication({
    lookAtWindows: windows.lookAtAll,
    saveWindows: windows.saveAll,
    closeWindows: windows.closeAll,
    async end() {
      services.secureStorage.close();
      power.end();
      await browserLife.end();
      await server.close();
    },
  });

  try {
    await browserLife.current();
  } catch (error) {
    services.secureStorage.close();
    await server.close();
    throw error;
  }
  return {
    ...services,
    dialogs: withBrowserFolderPicker(services.dialogs, targetOf),
    application: life.application,
    windows,
    messages: server.messages,
    schemes: server.schemes,
    appearance,
    notices: createNotices(targetOf),
    presence: { ...services.presence, onPower: power.onPower },
    async graphicsFeatures() {
      const { pipe } = await browserLife.current();
      return (await pipe.send("SystemInfo.getInfo")).gpu.featureStatus as Record<string, string>;
    },
    whyUnavailable: (ability) => whyBrowserLacks(ability, isHeadless) ?? whyUnavailable(ability),
  };
}

const showsAddress = (title: string) => title.startsWith(new URL(startAddress).host);

export function hasDisplay(): boolean {
  return process.platform !== "linux" || Boolean(process.env["DISPLAY"] || process.env["WAYLAND_DISPLAY"]);
}
