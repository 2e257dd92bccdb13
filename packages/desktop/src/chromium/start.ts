import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { removePatiently } from "../files";
import { createListeners } from "../listeners";
import { WindowClosedError, type DesktopRuntime, type DesktopWindow } from "../runtime";
import { createSystemServices } from "../system";
import { hasDisplay } from "../system/linux/programs";
import { hasScreenServer } from "../system/linux/x11/connection";
import { introduceWindow } from "../system/linux/x11/windows";
import { whyBrowserLacks } from "./abilities";
import { followTimeZone } from "../system/time-zone";
import { createAppearance, systemPrefersDark } from "./appearance";
import { createApplication } from "./application";
import { createBackgroundBrowser } from "./browser/background-browser";
import { createBrowserLife } from "./browser/browser-life";
import { startBrowser, type Browser } from "./browser/browser-process";
import { pathOfPickedFile, type AskedFiles } from "./file-chooser";
import {
  prepareFirstFrame,
  recolour,
  rememberTone,
  startPage,
  type Tone,
  type WindowColours,
} from "./browser/first-frame";
import { withBrowserFolderPicker } from "./folder-picker";
import { createHiddenPages, openEmptyPage } from "./hidden-pages";
import { createNotices } from "./notices";
import { createPageServer, startAddress } from "./page-server";
import { createPower } from "./power";
import { startProvenBrowser } from "./browser/proven-browser";
import { mayReloadSilentPage } from "./windows/silent-page";
import { readScreenDensity } from "./windows/screen-density";
import { usableProfile } from "./browser/snap-profile";
import { createStrayPages } from "./browser/stray-pages";
import { createWebPages } from "./web-pages";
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
  /** Name and version, which pages of the web are told beside the browser's. */
  productToken?: string;
  /** The system whose manners the browser has; by default this one. */
  platform?: NodeJS.Platform;
  /** How long the browser of the hidden pages waits for the next one. */
  backgroundIdleMs?: number;
  /**
   * Called once, when the first browser has been set off. It needs some tenths of a second, in which other work costs
   * nothing. What is asked of its windows waits for it.
   */
  whileBrowserStarts?(desktop: DesktopRuntime): void;
}

const BACKGROUND_IDLE_MS = 30_000;
const scriptAnswerMs = 500;

export async function startChromiumDesktop(options: ChromiumDesktopOptions): Promise<DesktopRuntime> {
  const {
    profileDirectory,
    browserPath,
    devtoolsPort,
    isHeadless = process.platform === "linux" && !hasDisplay(),
    hasDeveloperTools = false,
  } = options;
  const startCommand = options.startCommand ?? [process.execPath, ...process.execArgv, process.argv[1]!];
  const { whyUnavailable, ...services } = createSystemServices({ startCommand });
  // The browser's, under Linux, takes a double click and the Enter key for a cancellation.
  const hasOwnFileDialog = process.platform === "linux" && !isHeadless && !whyUnavailable("file-dialogs");
  const { windowColours = { light: "#ffffff", dark: "#000000" } } = options;
  const usedProfile = usableProfile(browserPath, profileDirectory);
  const prefersDark = Promise.withResolvers<boolean>();
  const systemTone = prefersDark.promise.then((isDark): Tone => (isDark ? "dark" : "light"));
  const appearance = createAppearance(prefersDark.promise);
  /** Of the page that told last; unknown before the first one. */
  let tone: Tone | undefined;
  const toneChanged = createListeners<[]>();
  const server = await createPageServer({
    folder: profileDirectory,
    startPage: () => startPage(windowColours, tone),
    filePath: async (window, expression) => pathOfPickedFile(targetOf(window), expression),
    navigationRefused: (window, address) => windows.find(window)?.refuseNavigation(address),
  });

  const takeStrayPage = createStrayPages({
    platform: options.platform ?? process.platform,
    browserPath,
    isInFront: () => windows.areInFront(),
    onCalled: () => life.command("show"),
  });
  const power = createPower();
  let timeZone: ReturnType<typeof followTimeZone> | undefined;
  const browserLife = createBrowserLife({
    start: startWindowBrowser,
    onCrashed: () => void windows.reopenAll().catch(() => windows.endAll()),
    onGone: () => windows.endAll(),
  });

  const dialogs = withBrowserFolderPicker(services.dialogs, targetOf);
  const background = createBackgroundBrowser(startBackgroundBrowser, options.backgroundIdleMs ?? BACKGROUND_IDLE_MS);

  const web = createWebPages({
    folder: join(usedProfile, "riziro", "web"),
    idleMs: options.backgroundIdleMs ?? BACKGROUND_IDLE_MS,
    admitView: server.admitView,
    takeStrayPage,
    look: { isDark: () => (tone ? tone === "dark" : appearance.isDark), onChanged: toneChanged.add },
    chooseFiles: (asked) => {
      const window = windows.all().find(({ isFocused }) => isFocused);
      return dialogs.openFiles({ ...(window && { window }), ...asked });
    },
    async start(profileDirectory, proxyAddress) {
      const density = await readScreenDensity(windows, targetOf).catch(() => 1);
      const { userAgent } = await (await browserLife.current()).pipe.send("Browser.getVersion");
      const settings = {
        profileDirectory,
        proxyAddress,
        isHeadless: true,
        density,
        webUserAgent: [userAgent.replace("HeadlessChrome", "Chrome"), options.productToken].join(" ").trim(),
      };
      return { browser: await startBrowser(browserPath, settings), density };
    },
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

  async function askForFiles(asked: AskedFiles): Promise<string[]> {
    // A script that is attached may answer at once.
    if (devtoolsPort !== undefined) await pause(scriptAnswerMs);
    return asked.signal.aborted ? [] : dialogs.openFiles(asked);
  }

  async function startWindowBrowser(): Promise<Browser> {
    const settings = { profileDirectory: usedProfile, isHeadless, hasDeveloperTools, devtoolsPort };
    const firstFrame = prepareFirstFrame(usedProfile, windowColours);
    tone ??= firstFrame.forced;
    const browser = await startProvenBrowser(server, {
      start: (isDirect) =>
        startBrowser(
          browserPath,
          { ...settings, proxyAddress: server.proxyAddress, isDirect },
          firstFrame,
          systemTone,
          () => {
            if (!isHeadless && hasScreenServer()) introduceWindow("Riziro", showsAddress).catch(() => {});
            if (desktop) return;
            desktop = createRuntime();
            options.whileBrowserStarts?.(desktop);
          },
        ),
      openPage: windows.connect,
    });
    power.follow(browser);
    return browser;
  }

  /** This browser knows nothing of the person, and what it draws for agents is foreign. */
  async function startBackgroundBrowser(): Promise<Browser> {
    const profile = join(usedProfile, "riziro", "background");
    await removePatiently(profile);
    const settings = { profileDirectory: profile, proxyAddress: server.proxyAddress, isHeadless: true };
    return startProvenBrowser(server, {
      start: (isDirect) => startBrowser(browserPath, { ...settings, isDirect, isConfined: true }),
      openPage: openEmptyPage,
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
      toneChanged.call();
      rememberTone(usedProfile, shown, systemTone);
    },
    chooseFiles: hasOwnFileDialog ? askForFiles : undefined,
    takeStrayPage,
    onQuitKey: () => life.command("quit"),
    onAllClosed: () => life.allWindowsClosed(),
    onOpened: services.windowOpened,
  });
  const life = createApplication({
    lookAtWindows: windows.lookAtAll,
    saveWindows: windows.saveAll,
    closeWindows: windows.closeAll,
    async end() {
      services.secureStorage.close();
      power.end();
      timeZone?.end();
      await Promise.all([browserLife.end(), background.end(), web.end()]);
      await server.close();
    },
  });

  let desktop: DesktopRuntime | undefined;
  /** The browser does not wait for any of this, so it is set off first. */
  function createRuntime(): DesktopRuntime {
    void services.secureStorage.open();
    void systemPrefersDark().then(prefersDark.resolve);
    timeZone = followTimeZone();
    return {
      ...services,
      dialogs,
      application: life.application,
      windows,
      hiddenPages: createHiddenPages(background, server.admit),
      webPages: web.pages,
      messages: server.messages,
      schemes: server.schemes,
      appearance,
      notices: createNotices(targetOf),
      presence: {
        ...services.presence,
        onPower: power.onPower,
        onTimeZone: timeZone.onTimeZone,
        keepAwake: power.keepAwake,
      },
      async graphicsFeatures() {
        const { pipe } = await browserLife.current();
        return (await pipe.send("SystemInfo.getInfo")).gpu.featureStatus as Record<string, string>;
      },
      whyUnavailable: (ability) => whyBrowserLacks(ability, isHeadless) ?? whyUnavailable(ability),
    };
  }

  try {
    await browserLife.current();
  } catch (error) {
    services.secureStorage.close();
    await server.close();
    throw error;
  }
  return desktop!;
}

const showsAddress = (title: string) => title.startsWith(new URL(startAddress).host);
