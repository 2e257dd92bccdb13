/**
 * The composition root: the only place that knows every feature. It creates them, hands each what it needs, and
 * holds the tables of what happens at start and at quit.
 */
import { join } from "node:path";
import { createDocumentReader } from "@riziro/core/documents";
import type { DesktopRuntime } from "@riziro/desktop";
import { createSecretBox } from "@riziro/session-store/secrets";
import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { rebuildSessionIndex } from "@riziro/session-store/sessions";
import { createSettingsStore } from "@riziro/session-store/settings";
import { seedDefaultSkills } from "@riziro/session-store/skills";
import { version } from "../../package.json";
import { createChannels } from "./channels";
import { createChat } from "./chat";
import { createCore } from "./core";
import { registerCoreHandlers } from "./core/handlers";
import { QUIT_ARGUMENT, type Ground } from "./ground";
import { createSessions } from "./sessions";
import { registerBadgeHandler } from "./shell/badge/handler";
import { createCatalogNotices } from "./shell/catalog-notices";
import { startDebugChannel } from "./shell/debug-channel";
import { createListRecovery } from "./shell/list-recovery";
import { recordEvent } from "./shell/log/events";
import { createPageFiles } from "./shell/page-files";
import { createQuitPasses, type QuitTable } from "./shell/quit/quit-passes";
import { registerScratchPadHandlers } from "./shell/scratch-pad/handlers";
import { createScratchPad } from "./shell/scratch-pad/scratch-pad";
import { createAutoLaunch } from "./shell/settings/auto-launch";
import { registerSettingsHandlers } from "./shell/settings/handlers";
import { enterDegradedStart } from "./shell/startup/degraded-start";
import { runStartupSteps, type StartupStep } from "./shell/startup/steps";
import { createShellWindows } from "./shell/windows";

export interface Host {
  /** The rows may be changed until `start` is called. */
  readonly startup: StartupStep[];
  readonly quit: QuitTable;
  start(): Promise<void>;
}

export interface HostOptions {
  ground: Ground;
  desktop: DesktopRuntime;
  /** Where the pages come from in development; otherwise from the build. */
  developmentServer?: string | undefined;
}

export function createHost({ ground, desktop, developmentServer }: HostOptions): Host {
  const { layout, isPackaged } = ground;
  const { messages, schemes, application } = desktop;

  const secrets = createSecretBox({
    secureStorage: desktop.secureStorage,
    installationSecretPath: layout.installationSecretPath,
  });
  const settings = createSettingsStore({ path: layout.settingsPath, secrets });
  const autoLaunch = createAutoLaunch({ system: desktop.system, settings, isPackaged, platform: process.platform });
  const core = createCore();
  const catalogChanged = createCatalogNotices(messages);
  const documents = createDocumentReader({ program: join(builtDirectory, "document-reader.js") });
  const chat = createChat({
    layout,
    secrets,
    isOwnedByCore: core.ownsBusinessData,
    promptsChanged: () => catalogChanged("system-prompts"),
    listChanged: () => catalogChanged("conversations"),
    listUnreadable: () => void recoverConversations(),
    channels: {
      findChannel: (id) => channels.store.find(id),
      keyOf: (id) => channels.store.keyOf(channels.store.find(id)!),
    },
    http: () => channels.http,
    desktop,
    documents,
  });
  const sessions = createSessions({
    layout,
    isOwnedByCore: core.ownsBusinessData,
    countArchivedConversations: chat.conversations.countArchivedConversations,
    listUnreadable: () => void recoverSessions(),
  });
  const recoverList = createListRecovery({ desktop, isReadOnly: core.ownsBusinessData });
  const recoverConversations = () =>
    recoverList({
      name: "对话",
      read: () => chat.conversations.listConversations(),
      rebuild: chat.conversations.rebuildConversationList,
      changed: () => catalogChanged("conversations"),
    });
  const recoverSessions = () =>
    recoverList({
      name: "Agent 会话",
      read: sessions.index.read,
      rebuild: () => rebuildSessionIndex(resolveSessionStorePaths(layout.configDir)),
      changed: () => catalogChanged("sessions"),
    });

  const startup: StartupStep[] = [
    { label: "showMainWindow", kind: "essential", run: () => mainWindow.show() },
    {
      label: "startDebugChannel",
      kind: "background",
      run: async () => {
        if (isPackaged) return;
        const channel = await startDebugChannel({ configDir: layout.configDir });
        quit.services.push({ label: "debugChannel", run: () => channel.close() });
      },
    },
    {
      label: "seedDefaultSkills",
      kind: "after-start",
      run: () =>
        seedDefaultSkills({
          builtinDirectory: join(builtDirectory, "default-skills"),
          directory: layout.defaultSkillsDir,
          historyDirectory: layout.defaultSkillsHistoryDir,
        }),
    },
    { label: "recoverConversations", kind: "after-start", run: recoverConversations },
    { label: "recoverSessions", kind: "after-start", run: recoverSessions },
    { label: "applyAutoLaunch", kind: "after-start", run: () => autoLaunch.apply() },
  ];

  const quit: QuitTable = {
    remoteCleanup: [{ label: "chatReplies", run: () => chat.stopReplies() }],
    flush: [{ label: "mainWindowPlace", run: () => mainWindow.savePending() }],
    services: [
      { label: "network", run: () => channels.close() },
      { label: "documents", run: () => documents.close() },
    ],
  };
  const quitPasses = createQuitPasses({ table: quit, askToQuitAgain: () => application.quit(), recordEvent });

  const { mainWindow } = createShellWindows({
    desktop,
    isPackaged,
    diagnostics: { directory: layout.diagnosticsDir, isDetailed: process.env.RIZIRO_DEV_DIAGNOSTICS === "1" },
    isQuitting: () => quitPasses.isQuitting,
    savedPlace: () => settings.get().mainWindowState,
    savePlace: (mainWindowState) => settings.update({ mainWindowState }),
    coreTargets: core.listTargets,
    recordEvent,
  });

  const coreScoped = core.withScopeChecks(messages);
  registerSettingsHandlers({ desktop, settings, autoLaunch });
  registerBadgeHandler(desktop);
  registerScratchPadHandlers(
    desktop,
    createScratchPad({ path: layout.scratchPadPath, changed: () => catalogChanged("scratch-pad") }),
  );
  registerCoreHandlers(messages, core);
  const channels = createChannels({
    paths: layout,
    secrets,
    productVersion: version,
    channelsChanged: () => catalogChanged("channels"),
  });
  channels.registerHandlers(coreScoped);
  chat.registerHandlers(coreScoped);
  sessions.registerHandlers(coreScoped);

  return {
    startup,
    quit,
    async start() {
      const source = developmentServer ? { developmentServer } : { directory: join(builtDirectory, "renderer") };
      const assetSources = [schemes.policySourceOf("riziro-file"), schemes.policySourceOf("riziro-skin")];
      const pages = { ...source, bridgeDirectory: builtDirectory, assetSources };
      schemes.serve("app", createPageFiles(pages));
      application.onAllWindowsClosed(() => application.quit());
      const ignoreStarts = ground.onSecondStart(({ args }) => {
        if (args.includes(QUIT_ARGUMENT)) {
          console.info("[退出] 收到外部退出请求，正在退出");
          quitPasses.markQuitting();
          application.quit();
        } else {
          void mainWindow.show();
        }
      });
      application.onQuitRequested((request) => {
        ignoreStarts();
        quitPasses.onQuitRequested(request);
      });
      try {
        await runStartupSteps(startup);
      } catch (error) {
        // A window that was closed while it opened is no fault.
        if (quitPasses.hasBegun) return;
        await enterDegradedStart(error, {
          desktop,
          root: layout.configDir,
          logDirectory: layout.logsDir,
          showMainWindow: () => mainWindow.show(),
        });
      }
    },
  };
}

/** The build puts bridge, pages and default Skills beside the folder of the bundled host. */
const builtDirectory = join(import.meta.dirname, "..");
