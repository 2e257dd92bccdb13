import { WindowClosedError, type DesktopRuntime, type DesktopWindow } from "../runtime";
import { createSystemServices } from "../system";
import { whyBrowserLacks } from "./abilities";
import { createAppearance } from "./appearance";
import { createApplication } from "./application";
import { createBrowserLife } from "./browser-life";
import { startBrowser, type Browser } from "./browser-process";
import { createNotices } from "./notices";
import { createPageServer } from "./page-server";
import { pathOfPickedFile } from "./picked-file";
import { systemPrefersDark } from "./prefers-dark";
import { mayReloadSilentPage } from "./silent-page";
import { createWindows, type WindowSet } from "./windows";

export interface ChromiumDesktopOptions {
  /** The browser's own profile; it belongs to this application alone. */
  profileDirectory: string;
  browserPath: string;
  /** Opens a DevTools port on loopback, so that tests and people can attach. */
  devtoolsPort?: number | undefined;
  /** Runs without a display. By default only when there is none. */
  isHeadless?: boolean;
  /** The program with its arguments that starts this installation at login; by default this one. */
  startCommand?: readonly string[];
}

export async function startChromiumDesktop(options: ChromiumDesktopOptions): Promise<DesktopRuntime> {
  const { profileDirectory, browserPath, devtoolsPort, isHeadless = !hasDisplay() } = options;
  const startCommand = options.startCommand ?? [process.execPath, ...process.execArgv, process.argv[1]!];
  const { whyUnavailable, ...services } = createSystemServices({ startCommand });
  const appearance = createAppearance(systemPrefersDark());
  const server = await createPageServer({
    folder: profileDirectory,
    filePath: async (window, expression) => pathOfPickedFile(targetOf(window), expression),
    navigationRefused: (window, address) => windows.find(window)?.refuseNavigation(address),
  });

  const browserLife = createBrowserLife({
    async start() {
      const proxyAddress = server.proxyAddress;
      const browser = await startBrowser(browserPath, { profileDirectory, proxyAddress, isHeadless, devtoolsPort });
      try {
        await Promise.all([admitBrowser(browser), windows.connect(browser)]);
      } catch (error) {
        await browser.end();
        throw error;
      }
      return browser;
    },
    onCrashed: () => void windows.reopenAll().catch(() => windows.endAll()),
    onGone: () => windows.endAll(),
  });

  function targetOf(window: DesktopWindow) {
    const page = windows.find(window)?.page;
    if (!page) throw new WindowClosedError();
    return page.target;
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
    onAllClosed: () => life.allWindowsClosed(),
  });
  const life = createApplication({
    lookAtWindows: windows.lookAtAll,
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
  return {
    ...services,
    application: life.application,
    windows,
    messages: server.messages,
    schemes: server.schemes,
    appearance,
    notices: createNotices(targetOf),
    async graphicsFeatures() {
      const { pipe } = await browserLife.current();
      return (await pipe.send("SystemInfo.getInfo")).gpu.featureStatus as Record<string, string>;
    },
    whyUnavailable: (ability) => whyBrowserLacks(ability, isHeadless) ?? whyUnavailable(ability),
  };
}

function hasDisplay(): boolean {
  return process.platform !== "linux" || Boolean(process.env["DISPLAY"] || process.env["WAYLAND_DISPLAY"]);
}
