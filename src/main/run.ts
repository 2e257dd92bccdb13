import { version } from "../../package.json";
import { existsSync } from "node:fs";
import { join } from "node:path";
import {
  findBrowser,
  showFailedStart,
  startChromiumDesktop,
  type ChromiumDesktopOptions,
} from "@riziro/desktop/chromium";
import { diskReason } from "@riziro/storage/files";
import {
  type Installation,
  installationOf,
  isOnTrial,
  onTrial,
  tellStarter,
  wayBack,
  WINDOWLESS_PROGRAM,
} from "@riziro/storage/installation";
import type { Host } from "./app";
import { takeGround, type Ground } from "./ground";
import { noteOwnPort } from "./own-ports";
import { prepareProcess, quitOnSignals } from "./process";
import { tellTerminal } from "./application/shell/log/log-file";
import { createStartTimes } from "./application/shell/startup/start-times";

type DesktopManners = Pick<ChromiumDesktopOptions, "platform">;

/**
 * The whole life of the program: takes the ground, starts the desktop, composes the host and runs until its end.
 * `adjust` may change the tables of start-up and quit before they run, `manners` how the desktop behaves.
 */
export async function run(adjust: (host: Host) => void = () => {}, manners: DesktopManners = {}): Promise<void> {
  prepareProcess();
  let ground: Ground | undefined;
  try {
    ground = await takeGround(process.env);
    if (!ground) {
      await tellStarter("handed-over");
      process.exit(0);
    }
    await runOn(ground, adjust, manners);
  } catch (error) {
    const text = describeFailedStart(error);
    if (ground) console.error("[启动]", error);
    tellTerminal(`Riziro 无法启动：${text}`);
    await ground?.release();
    if (!isOnTrial()) await offerFormerVersion(text).catch((failure: unknown) => console.error("[启动]", failure));
    process.exit(1);
  }
}

/** Whatever is wrong with the installation, the person reads why there is no window. */
async function offerFormerVersion(text: string): Promise<void> {
  const installation = ownInstallation();
  const updates = installation && (await import("./application/updates/former-version").catch(() => undefined));
  const former = updates?.formerVersion(installation!);
  const wayOut = former && {
    label: `换回 v${former}`,
    byHand: `要换回 v${former}，请运行：${installation!.starter} --previous`,
  };
  const isWanted = await showFailedStart("Riziro 无法启动", text, wayOut || undefined);
  const choice = isWanted && wayBack(installation!.choice());
  if (!choice) return;
  installation!.choose(choice);
  updates!.startAgain(installation!);
}

const ownInstallation = () => installationOf(join(import.meta.dirname, ".."));

function describeFailedStart(error: unknown): string {
  const { syscall, path } = Object(error) as NodeJS.ErrnoException;
  if (!syscall) return diskReason(error);
  return `无法使用数据文件夹：${diskReason(error)}。请处理后重新启动，已有的数据没有改动。${path ? `\n${path}` : ""}`;
}

/** Not before: whoever starts Riziro while the one before still ends must get this version too. */
function noteTrial(installation: Installation): void {
  try {
    installation.choose(onTrial(installation.choice(), version));
  } catch (error) {
    console.warn("[更新] 无法记录试运行:", error);
  }
}

async function runOn(ground: Ground, adjust: (host: Host) => void, manners: DesktopManners): Promise<void> {
  const browser = findBrowser();
  if ("problem" in browser) throw new Error(browser.problem);
  const devtoolsPort = portFrom(process.env.RIZIRO_DEVTOOLS_PORT);
  if (devtoolsPort) noteOwnPort(devtoolsPort);
  const installation = ownInstallation();
  if (installation && isOnTrial()) noteTrial(installation);
  const composed = Promise.withResolvers<Host>();
  composed.promise.catch(() => {}); // heard below
  const startTimes = createStartTimes();
  const desktopOptions: ChromiumDesktopOptions = {
    ...manners,
    profileDirectory: ground.layout.browserProfileDir,
    browserPath: browser.path,
    productToken: `Riziro/${version}`,
    hasDeveloperTools: !ground.isPackaged,
    // The paper of the sheet that lies over every page at first.
    windowColours: { light: "#f6f4ee", dark: "#101114" },
    devtoolsPort,
    startCommand: installation?.startCommand ?? sourceCommand(),
    whileBrowserStarts(desktop) {
      // The features are built into a file of their own, so that the browser does not wait for them however many there are.
      const composing = startTimes.during("features", () =>
        import("./app").then(({ createHost }) =>
          createHost({ ground, desktop, developmentServer: developmentServer(process.env), startTimes }),
        ),
      );
      composed.resolve(composing);
    },
  };
  const desktop = await startTimes.during("browser", () => startChromiumDesktop(desktopOptions));
  desktop.application.onEnded(() => void ground.release().finally(() => process.exit()));
  quitOnSignals(() => desktop.application.quit());

  const withoutDisplay = desktop.whyUnavailable("visible-windows");
  if (withoutDisplay) console.info(`[启动] ${withoutDisplay}`);

  const host = await composed.promise;
  adjust(host);
  await host.start();
  const log = join(ground.layout.logsDir, "riziro.log");
  tellTerminal(`Riziro 正在运行。在这里按 Ctrl+C 或关闭终端，Riziro 也会退出。日志：${log}`);
}

/** A version of an installation goes one day; its starter stays. Here it is the very program that runs. */
function sourceCommand(): string[] {
  const windowless = join(import.meta.dirname, "..", WINDOWLESS_PROGRAM);
  return [existsSync(windowless) ? windowless : process.execPath, ...process.execArgv, process.argv[1]!];
}

/** In development the pages come from the server that follows every edit. */
function developmentServer(environment: NodeJS.ProcessEnv): string | undefined {
  const port = portFrom(environment.RIZIRO_PAGE_SERVER_PORT);
  return port === undefined ? undefined : `http://127.0.0.1:${port}`;
}

/** Zero asks the system for any free port; the browser writes down which one it got. */
function portFrom(text: string | undefined): number | undefined {
  const port = Number(text);
  return text && Number.isInteger(port) && port >= 0 && port < 65_536 ? port : undefined;
}
