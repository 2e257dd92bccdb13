export interface BrowserSettings {
  profileDirectory: string;
  /** Host and port of our page server, the only place that the browser reaches. */
  proxyAddress: string;
  /** A policy forbids our proxy: our names lead to the server directly, and all others nowhere. */
  isDirect?: boolean;
  isHeadless: boolean;
  /** Its pages are foreign: they find no way past our server by asking for names either. */
  isConfined?: boolean;
  /**
   * For a browser that shows pages of the web: they go out through the proxy alone, and hear this name of the browser.
   */
  webUserAgent?: string;
  /** For developers of the pages: the browser's keys do what they do in a browser. */
  hasDeveloperTools?: boolean;
  /** Pixels in its pictures for each of a page's; by default as the screen has it, or 1 without one. */
  density?: number;
  /** Opens a DevTools port on loopback for tests and people; none without it. */
  devtoolsPort?: number;
}

/** What every start with our profile needs, so that a second start finds the running browser. */
export function browserFlags(settings: BrowserSettings): string[] {
  return [
    `--user-data-dir=${settings.profileDirectory}`,
    `--proxy-server=http://${settings.proxyAddress}`,
    "--proxy-bypass-list=<-loopback>",
    // Browsers warn of this flag in a bar above the page, so it is used only where it is needed.
    ...(settings.isDirect
      ? [`--host-resolver-rules=MAP *.localhost ${settings.proxyAddress}, MAP * ~NOTFOUND`, "--test-type"]
      : []),
    ...(settings.isConfined ? confiningFlags(settings) : []),
    ...(settings.webUserAgent ? webFlags(settings.webUserAgent) : [soonStored]),
    ...(settings.webUserAgent && isLinux ? swiftPictures : []),
    ...(settings.density ? [`--force-device-scale-factor=${settings.density}`] : []),
    ...quietFlags,
    ...pageFlags,
    `--disable-features=${[...unwantedFeatures, ...(settings.webUserAgent ? [] : hinderingFeatures)].join(",")}`,
    `--enable-features=${[...pageFeatures, ...(settings.webUserAgent ? [] : ownFeatures)].join(",")}`,
    ...(settings.isHeadless ? ["--headless=new"] : []),
    ...(process.platform === "win32" ? windowsFlags : []),
    // Chromium refuses to run as root with its sandbox; "--test-type" hides the warning about the missing one.
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
  ];
}

const confiningFlags = ({ isDirect }: BrowserSettings) => [
  ...(isDirect ? [] : ["--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1"]),
  "--mute-audio",
];

const webFlags = (userAgent: string) => [
  `--user-agent=${userAgent}`,
  // A person works in it. Sites that lock robots out would take them for one, because the browser is led by a pipe.
  "--disable-blink-features=AutomationControlled",
  // Calls between browsers would go around the proxy.
  "--force-webrtc-ip-handling-policy=disable_non_proxied_udp",
  // Questions that the browser would ask its maker in spite of the flags below. They go nowhere.
  "--component-updater=disable-background-downloads,url-source=http://127.0.0.1:1",
  "--gaia-url=http://127.0.0.1:1",
];

/**
 * What our pages store, such as the folded lists, is written down within a second. Else it can wait for minutes, and is
 * lost when the browser is ended by force, or by itself on a busy machine.
 */
const soonStored = "--enable-aggressive-domstorage-flushing";

const isLinux = process.platform === "linux";

/**
 * Without a screen, a browser on Linux puts its pictures together on one thread, which takes longer than a frame lasts.
 * With these flags it does so on all threads.
 */
const swiftPictures = ["--use-angle=swiftshader", "--disable-gpu-rasterization"];

/** The browser neither asks the user anything of its own nor calls its maker. */
const quietFlags = [
  "--no-first-run",
  "--no-default-browser-check",
  "--no-pings",
  "--disable-background-networking",
  "--disable-breakpad",
  "--disable-component-update",
  "--disable-default-apps",
  "--disable-domain-reliability",
  "--enable-unsafe-extension-debugging", // lets the pipe load our extension, and nothing else
  "--disable-quic",
  "--disable-search-engine-choice-screen",
  "--disable-sync",
  "--hide-crash-restore-bubble",
  // No page of ours stores passwords in the browser, so it need not ask for the system's keychain.
  "--password-store=basic",
  "--use-mock-keychain",
];

/** Otherwise the browser starts itself anew, and leaves our pipe behind: as administrator, or for a setting of Windows. */
const windowsFlags = ["--do-not-de-elevate", "--edge-skip-compat-layer-relaunch"];

const unwantedFeatures = [
  "MediaRouter",
  "Translate",
  "NetworkTimeServiceQuerying",
  "OptimizationHints",
  // The list of what its address bar suggests would cost each hidden window two processes.
  "WebUIOmniboxPopup",
  "WebUIOmniboxAimPopup",
  "OmniboxAimPopup",
  // A click on a notice of Windows' own goes to the person's everyday browser. There the browser draws its notices itself.
  ...(process.platform === "win32" ? ["NativeNotifications"] : []),
];

/**
 * With it the browser compiles every module anew at each start, and never uses what it has kept of the last time. It is
 * meant for pages that come slowly and from far away.
 */
const hinderingFeatures = ["BackgroundResourceFetch"];

/** Our pages belong to a desktop program: they speak Chinese and go on working behind other windows. */
const pageFlags = [
  "--class=Riziro",
  "--lang=zh-CN",
  "--autoplay-policy=no-user-gesture-required",
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
];

/** Lets a page forbid its frames to take the focus from whoever writes. */
const pageFeatures = ["BlockingFocusWithoutUserActivation"];

/**
 * A process of its own for the network protects from servers of the web, and has to start before the first page can come.
 * Where the only server is ours, the browser speaks with it itself.
 */
const ownFeatures = ["NetworkServiceInProcess2"];
