import { spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import { setTimeout as delay } from "node:timers/promises";
import { hostFlag } from "../../own-browser";
import { environmentToShow, runProcess } from "../../processes";
import { endTree } from "../../processes/end-tree";
import { browserFlags, type BrowserSettings } from "./browser-flags";
import { loadOwnExtension, type OwnExtension } from "./own-extension";
import type { FirstFrame, Tone } from "./first-frame";
import { endStartedAnew, freeProfile } from "./left-over-browser";
import { appOrigin, startAddress } from "../page-server";
import { merge, noRights, preparePreferences, rightsOf } from "./profile-preferences";
import { createDevToolsPipe, type DevToolsPipe } from "./devtools-pipe";

export interface Browser {
  readonly isHeadless: boolean;
  readonly hasDeveloperTools: boolean;
  /** What pages must be told that the system prefers, since the browser itself was told otherwise. */
  readonly systemTone: Tone | undefined;
  readonly pipe: DevToolsPipe;
  /** Resolves when the process is gone, whoever ended it, with whether it ended in order. */
  readonly ended: Promise<boolean>;
  /** Asks the browser for an application window. Its empty page announces itself on the pipe, by an address with this mark. */
  openApplicationWindow(mark: string, isQuiet?: boolean): Promise<void>;
  findOwnExtension(): Promise<OwnExtension | undefined>;
  end(): Promise<void>;
}

const startLimitMs = 30_000;
const openLimitMs = 15_000;
/**
 * Only while it ends does a browser write down the latest logins and what pages have stored last. On a busy machine that
 * takes long, and ended by force it would forget them.
 */
const endLimitMs = 20_000;

/** Marks the window that a browser opens by itself when it starts. */
export const firstWindowMark = "#first";

/**
 * Starts the browser, with one empty window where there is a display. It lives as long as its pipe: when this process
 * ends in whatever way, the browser ends too.
 */
export async function startBrowser(
  browserPath: string,
  settings: BrowserSettings,
  firstFrame?: FirstFrame,
  systemTone?: Promise<Tone>,
  meanwhile?: () => void,
): Promise<Browser> {
  const findingEnvironment = environmentToShow();
  if (!(await freeProfile(settings.profileDirectory))) {
    throw new Error(`浏览器配置目录正在被另一个程序使用：${settings.profileDirectory}`);
  }
  const [environment] = await Promise.all([
    findingEnvironment,
    preparePreferences(
      settings.profileDirectory,
      firstFrame ? merge(rightsOf(appOrigin), firstFrame.preferences) : noRights,
    ),
  ]);
  const env = { ...environment, ...firstFrame?.environment };
  // What a person has chosen for the program that starts us would have the browser start itself anew.
  delete env["__COMPAT_LAYER"];
  const flags = browserFlags(settings);
  const port = settings.devtoolsPort;
  const launch = () =>
    launchBrowser(
      browserPath,
      [
        ...flags,
        `${hostFlag}${process.pid}`,
        // The first window opens with the browser. Without a display a page is opened later, and ends with its host.
        settings.isHeadless ? "--no-startup-window" : `--app=${startAddress}${firstWindowMark}`,
        "--remote-debugging-pipe",
        ...(port === undefined ? [] : [`--remote-debugging-port=${port}`]),
      ],
      env,
    );
  const launching = launch();
  meanwhile?.();
  const { pid, pipe, ended, gone } = await launching.catch(async (error: unknown) => {
    if (!(error instanceof EndedAtOnce)) throw error;
    // Once after an update of its own a browser starts itself anew, and leaves our pipe behind.
    await endStartedAnew(settings.profileDirectory);
    return launch();
  });

  let extension: Promise<OwnExtension | undefined> | undefined;
  /** Undefined without a display, and where an administrator forbids extensions. */
  function findOwnExtension(): Promise<OwnExtension | undefined> {
    return (extension ??= settings.isHeadless
      ? Promise.resolve(undefined)
      : loadOwnExtension(pipe, settings.profileDirectory).catch(async (error: unknown) => {
          // The pipe of a browser that ends closes a little before that.
          await Promise.race([ended, delay(500)]);
          if (!gone.signal.aborted) console.warn("[浏览器] 无法装入伴随扩展:", error);
          return undefined;
        }));
  }

  return {
    isHeadless: settings.isHeadless,
    hasDeveloperTools: settings.hasDeveloperTools === true,
    systemTone: firstFrame?.forced && (await systemTone),
    pipe,
    ended,
    findOwnExtension,
    async openApplicationWindow(mark, isQuiet = false) {
      const address = startAddress + mark;
      const opener = await findOwnExtension();
      if (opener) {
        const manner = isQuiet ? { state: "minimized" } : { focused: true };
        const window = { type: "popup", ...manner, url: address };
        await opener.ask(`chrome.windows.create(${JSON.stringify(window)}).then(() => {})`);
        return;
      }
      if (settings.isHeadless) {
        // A headless browser does not listen to a second start; nobody sees that this window has browser controls.
        await pipe.send("Target.createTarget", { url: address, newWindow: true });
        return;
      }
      const start = await runProcess(browserPath, [...flags, `--app=${address}`], {
        env,
        timeoutMs: openLimitMs,
        // Without the browser this start would become one itself, out of our hands.
        signal: gone.signal,
      });
      if (start.exitCode !== 0) throw new Error(`浏览器没有打开窗口：${start.stderr.trim().slice(-1_000)}`);
    },
    async end() {
      pipe.tell("Browser.close");
      const timer = setTimeout(() => void endTree(pid, ended, 0), endLimitMs);
      await ended;
      clearTimeout(timer);
    },
  };
}

/** In order, and before it has answered. */
class EndedAtOnce extends Error {}

async function launchBrowser(browserPath: string, args: readonly string[], env: NodeJS.ProcessEnv) {
  const browser = spawn(browserPath, args, {
    env,
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // A group of its own: Ctrl+C in a terminal is for the host, which closes the windows in order.
    detached: process.platform !== "win32",
  });
  const forbidding = Promise.withResolvers<void>();
  const lastWords = keepLastWords(browser.stderr as Readable, (said) => forbidden.test(said) && forbidding.resolve());
  const ended = new Promise<boolean>((resolve) => browser.once("exit", (code) => resolve(code === 0)));
  const gone = new AbortController();
  void ended.then(() => gone.abort());
  let timer: NodeJS.Timeout | undefined;
  const failed = new Promise<never>((_, reject) => {
    browser.once("error", (error) => reject(new Error(`无法启动浏览器（${browserPath}）：${error.message}`)));
    browser.once("exit", (code) => {
      const reason = `浏览器启动后立即退出（${browserPath}）。${lastWords()}`;
      reject(code === 0 ? new EndedAtOnce(reason) : new Error(reason));
    });
    const giveUp = (reason: string) => {
      reject(new Error(reason));
      void endTree(browser.pid!, ended, 0);
    };
    timer = setTimeout(() => giveUp(`浏览器没有响应（${browserPath}）。${lastWords()}`), startLimitMs);
    void forbidding.promise.then(() => giveUp(forbiddenText(browserPath)));
  });
  const pipe = createDevToolsPipe(browser.stdio[3] as Writable, browser.stdio[4] as Readable);
  // A browser that ends at once also breaks the pipe; why it ended is the better answer.
  const answered = pipe.send("Browser.getVersion").catch(() => failed);
  await Promise.race([answered, failed]).finally(() => clearTimeout(timer));
  return { pid: browser.pid!, pipe, ended, gone };
}

/** A browser that a company manages opens its window, says this, and never answers. */
const forbidden = /remote debugging is disallowed/;
const forbiddenText = (browserPath: string) =>
  `这个浏览器（${browserPath}）的管理策略禁止了 Riziro 需要的 RemoteDebuggingAllowed。请管理员允许，或用环境变量 RIZIRO_BROWSER 指定另一个浏览器。`;

/**
 * The end of what the browser wrote, for the message when it fails. `hear` also gets what is too long to be kept: on a busy
 * machine much of it comes at once.
 */
function keepLastWords(output: Readable, hear: (said: string) => void): () => string {
  let words = "";
  output.setEncoding("utf8").on("data", (text: string) => {
    words += text;
    hear(words);
    words = words.slice(-1_000);
  });
  return () => words.trim();
}
