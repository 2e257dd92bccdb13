import { UnavailableError, WindowClosedError, type DesktopWindow, type Tray } from "@riziro/desktop";
import type { TurnHooks, Runs } from "../runs";
import { createGlobalShortcuts } from "../shell/presence/global-shortcuts";
import { maintainLauncher } from "../shell/presence/launcher";
import { createQuickTask } from "../shell/presence/quick-task";
import { buildTrayMenu, groupTraySessions, type TrayActions } from "../shell/presence/tray-menu";
import type { Base } from "./base";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

const TRAY_DELAY_MS = 500;

interface AreasBelow {
  shell: ShellArea;
  sessions: SessionsArea;
  runs: Pick<Runs, "isRunning">;
}

/** How Riziro is there while people work in other programs: launcher, tray, keys and the quick task. */
export function wirePresence({ desktop, settings, isPackaged }: Base, { shell, sessions, runs }: AreasBelow) {
  const { presence, application, messages } = desktop;

  const { showMainWindow } = shell;
  const tellMainWindow = (tell: (window: DesktopWindow) => void) => () =>
    inBackground(showMainWindow().then((window) => window && tell(window)));

  const actions: TrayActions = {
    showMainWindow: tellMainWindow(() => {}),
    openAgentSession: (sessionId, title) =>
      tellMainWindow((window) => window.send("tray:open-agent-session", { sessionId, title }))(),
    createChatSession: tellMainWindow((window) => window.send("tray:create-session", { mode: "chat" })),
    createAgentSession: tellMainWindow((window) => window.send("tray:create-session", { mode: "agent" })),
    quit: () => application.quit(),
  };
  const quickTask = createQuickTask({ desktop, showMainWindow });
  const shortcuts = createGlobalShortcuts({
    presence,
    settings: settings.get,
    platform: process.platform,
    run: {
      "quick-task": () => inBackground(quickTask.toggle()),
      "show-main-window": actions.showMainWindow,
    },
  });
  messages.handle("quick-task:reregister-global-shortcuts", shortcuts.registerAll);

  let tray: Tray | undefined;
  /** A turn that ends still counts as running for a moment. */
  const renewTraySoon = () => void setTimeout(() => tray?.renew(), TRAY_DELAY_MS).unref();
  let isQuickTaskOn = settings.get().quickTaskEnabled === true;
  settings.onChange(() => {
    const isOn = settings.get().quickTaskEnabled === true;
    if (isOn === isQuickTaskOn) return;
    isQuickTaskOn = isOn;
    if (!isOn) inBackground(quickTask.close());
    inBackground(shortcuts.registerAll());
  });
  presence.onPower((event) => {
    if (event === "resumed") console.info("[系统] 从休眠恢复，重建连接...");
    if (event === "locked") console.info("[系统] 屏幕已锁定");
  });

  return {
    maintainLauncher: () =>
      maintainLauncher({ system: desktop.system, isPackaged, hasOwnRoot: Boolean(process.env.RIZIRO_CONFIG_DIR) }),
    registerShortcuts: shortcuts.registerAll,
    followTurn(): TurnHooks {
      renewTraySoon();
      return { end: renewTraySoon };
    },
    async showTray(): Promise<void> {
      try {
        tray = await presence.showTray({
          title: "Riziro",
          menu: () =>
            buildTrayMenu(
              groupTraySessions(sessions.listSessions(), sessions.listWorkspaces(), runs.isRunning),
              actions,
            ),
          onActivate: actions.showMainWindow,
        });
        console.info("System tray created");
      } catch (error) {
        if (error instanceof UnavailableError) console.info(`[托盘] ${error.message}`);
        else console.error("Failed to create system tray:", error);
      }
    },
    end: () => tray?.hide(),
  };
}

function inBackground(work: Promise<unknown>): void {
  work.catch((error: unknown) => {
    if (!(error instanceof WindowClosedError)) console.error("[桌面] 操作失败:", error);
  });
}
