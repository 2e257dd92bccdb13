/** The host at a glance: its areas, and the tables of what happens at start and at quit. `wiring/` joins the features. */
import type { DesktopRuntime } from "@riziro/desktop";
import type { Presets } from "./agent-setup/presets";
import { QUIT_ARGUMENT, type Ground } from "./ground";
import type { TurnHooks, Runs } from "./runs";
import { recordEvent } from "./shell/log/events";
import { createQuitPasses, QUIT_FLUSH_BUDGET_MS, type QuitTable } from "./shell/quit/quit-passes";
import { enterDegradedStart } from "./shell/startup/degraded-start";
import { runStartupSteps, type StartupStep } from "./shell/startup/steps";
import { wireAgentSetup } from "./wiring/agent-setup";
import { wireAgents, type AgentsArea } from "./wiring/agents";
import { wireAutomations, type AutomationsArea } from "./wiring/automations";
import { wireBase } from "./wiring/base";
import { wireBrowser } from "./wiring/browser";
import { wireCaptures } from "./wiring/captures";
import { wireChat } from "./wiring/chat";
import { wireDelegation } from "./wiring/delegation";
import { wireDiagnosis } from "./wiring/diagnosis";
import { wireEnvironment } from "./wiring/environment";
import { wireFiles } from "./wiring/files";
import { wireGoals } from "./wiring/goals";
import { wireHousekeeping } from "./wiring/housekeeping";
import { wireInspection } from "./wiring/inspection";
import { wirePictures } from "./wiring/pictures";
import { wireMcpServers } from "./wiring/mcp-servers";
import { wirePlanning } from "./wiring/planning";
import { wirePresence } from "./wiring/presence";
import { wireRewind } from "./wiring/rewind";
import { wireServices } from "./wiring/services";
import { wireSessions } from "./wiring/sessions";
import { wireShell } from "./wiring/shell";
import { wireTaskService } from "./wiring/task-service";
import { wireTerminals } from "./wiring/terminals";
import { wireToolServers } from "./wiring/tool-servers";
import { wireVisualizations } from "./wiring/visualizations";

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
  /** For a host that runs from its sources, with no build beside it. */
  shadowThreadProgram?: string;
}

export function createHost({ ground, desktop, developmentServer, shadowThreadProgram }: HostOptions): Host {
  const base = wireBase(ground, desktop);
  const shell = wireShell(base, () => quitPasses.isQuitting);
  const services = wireServices(base, (id, path): string | undefined => sessions.realPathInReach(id, path));
  const environment = wireEnvironment(base, services);
  const chat = wireChat(base, services);
  const sessions = wireSessions(base, services, chat, (): Presets => agentSetup.presets);
  const files = wireFiles(base, { shell, services, sessions, environment });
  const agentSetup = wireAgentSetup(
    base,
    services,
    sessions,
    (): AutomationsArea["presetUsers"] => automations.presetUsers,
  );
  const captures = wireCaptures(base, { environment, sessions, files }, shadowThreadProgram);
  const automations = wireAutomations(base, {
    shell,
    services,
    sessions,
    agentSetup: () => agentSetup,
    agents: (): AgentsArea => agents,
  });
  const delegation = wireDelegation(base, { services, sessions, agentSetup, agents: (): AgentsArea => agents });
  const planning = wirePlanning(base, { shell, sessions });
  const goals = wireGoals(base, { shell, sessions, agentSetup, planning, delegation, runs: (): Runs => agents.runs });
  const mcpServers = wireMcpServers(base, { services, environment, sessions, agentSetup });
  const inspection = wireInspection(base, { services, files, runs: (): Runs => agents.runs });
  const pictures = wirePictures(base, { chat, sessions, files, runs: (): Runs => agents.runs });
  const visualizations = wireVisualizations(base, { sessions, files, runs: (): Runs => agents.runs });
  const browser = wireBrowser(base, { shell, services, sessions, files });
  const toolServers = {
    browser: browser.toolsFor,
    ...wireToolServers(base, {
      shell,
      services,
      chat,
      files,
      sessions,
      agentSetup,
      automations,
      planning,
      goals,
      inspection,
    }),
    ...delegation.toolServers,
    ...mcpServers.toolServers,
    ...pictures.toolServers,
    ...visualizations.toolServers,
  };
  const agents = wireAgents(base, {
    shell,
    services,
    environment,
    sessions,
    files,
    agentSetup,
    toolServers,
    captures,
    delegation,
    goals,
    visualizations,
    pictures,
    browser,
    companions: [
      mcpServers.companion,
      automations.companion,
      ...delegation.companions,
      goals.companion,
      browser.companion,
      { name: "tray", join: (): TurnHooks => presence.followTurn() },
    ],
  });
  const rewind = wireRewind(base, { sessions, captures, runs: agents.runs, context: agents.context });
  const diagnosis = wireDiagnosis(base, { sessions, captures, rewind, runs: agents.runs });
  const presence = wirePresence(base, { shell, sessions, runs: agents.runs });
  const taskService = wireTaskService(base, { services, sessions, runs: agents.runs });
  const terminals = wireTerminals(base, { shell, environment, sessions });
  const housekeeping = wireHousekeeping(base, { chat, sessions, files });

  const startup: StartupStep[] = [
    { label: "showMainWindow", kind: "essential", run: () => shell.mainWindow.show() },
    { label: "startDebugChannel", kind: "background", run: diagnosis.startDebugChannel },
    { label: "initializeRuntime", kind: "after-start", run: environment.initializeRuntime },
    { label: "seedDefaultSkills", kind: "after-start", run: agentSetup.skills.seedDefaults },
    { label: "ensureGlobalSkillSystemReady", kind: "after-start", run: agentSetup.skills.ensureReady },
    { label: "ensurePresetSystemReady", kind: "after-start", run: agentSetup.presets.ensurePresetSystemReady },
    { label: "recoverConversations", kind: "after-start", run: chat.recoverList },
    { label: "recoverSessions", kind: "after-start", run: sessions.recover },
    { label: "initializeAgentRunLedger", kind: "after-start", run: agents.runs.initializeAgentRunLedger },
    { label: "settleInterruptedDelegations", kind: "after-start", run: delegation.settleInterrupted },
    { label: "findInterruptedRewinds", kind: "after-start", run: rewind.findInterrupted },
    { label: "startHousekeeping", kind: "after-start", run: housekeeping.start },
    { label: "startScheduler", kind: "after-start", run: automations.start },
    { label: "startDozerOdedidService", kind: "after-start", run: taskService.start },
    { label: "restoreGoals", kind: "after-start", run: goals.restore },
    { label: "startPlanningReminderScheduler", kind: "after-start", run: planning.startReminders },
    { label: "startWorkspaceWatcher", kind: "after-start", run: files.startWatchers },
    { label: "startChatToolsWatcher", kind: "after-start", run: chat.startToolsWatcher },
    { label: "reconcileWorkspaceShadowOnStartup", kind: "after-start", afterMs: 3000, run: captures.reconcile },
    { label: "runStartupAgentTranscriptAudit", kind: "after-start", afterMs: 8000, run: diagnosis.auditTranscripts },
    { label: "createTray", kind: "after-start", afterMs: 500, run: presence.showTray },
    { label: "registerGlobalShortcuts", kind: "after-start", afterMs: 500, run: presence.registerShortcuts },
    { label: "maintainLauncher", kind: "after-start", afterMs: 1000, run: presence.maintainLauncher },
    { label: "applyAutoLaunch", kind: "after-start", run: () => shell.autoLaunch.apply() },
  ];

  const quit: QuitTable = {
    remoteCleanup: [
      { label: "automations", run: automations.stop },
      { label: "delegations", run: delegation.close },
      { label: "goals", run: goals.pauseAll },
      { label: "chatReplies", run: () => chat.stopReplies() },
      { label: "agentRuns", run: agents.runs.stopAll },
      { label: "taskService", run: taskService.stop },
      { label: "agentServices", run: agents.processes.releaseAll },
      { label: "mcpServers", run: mcpServers.close },
      { label: "agentPreviews", run: inspection.close },
      { label: "terminals", run: terminals.stop },
      { label: "browser", run: browser.end },
    ],
    flush: [
      { label: "mainWindowPlace", run: () => shell.mainWindow.savePending() },
      { label: "turnRecords", run: captures.flush },
      { label: "skillChanges", run: agentSetup.skills.settled },
      { label: "checkpoints", run: agents.finishCheckpoints },
      { label: "sessionMessages", run: () => sessions.flush(QUIT_FLUSH_BUDGET_MS) },
    ],
    services: [
      { label: "agentRuntimes", run: agents.disposeRuntimes },
      { label: "captures", run: captures.close },
      { label: "sessions", run: sessions.close },
      { label: "agentProcesses", run: environment.processes.end },
      { label: "installerDownloads", run: environment.installers.close },
      { label: "network", run: () => services.channels.close() },
      { label: "documents", run: () => services.documents.close() },
      { label: "housekeeping", run: housekeeping.stop },
      { label: "planning", run: planning.close },
      { label: "tray", run: presence.end },
      { label: "workspaceWatchers", run: files.stopWatchers },
      { label: "chatToolsWatcher", run: chat.stopToolsWatcher },
      { label: "debugChannel", run: diagnosis.closeDebugChannel },
    ],
  };

  const { application } = desktop;
  const quitPasses = createQuitPasses({ table: quit, askToQuitAgain: () => application.quit(), recordEvent });
  const showMainWindow = () => shell.mainWindow.show();

  async function start(): Promise<void> {
    shell.servePages(developmentServer);
    application.onAllWindowsClosed(() => application.quit());
    const ignoreStarts = ground.onSecondStart(({ args }) => {
      if (!args.includes(QUIT_ARGUMENT)) return void showMainWindow();
      console.info("[退出] 收到外部退出请求，正在退出");
      quitPasses.markQuitting();
      application.quit();
    });
    application.onQuitRequested((request) => {
      ignoreStarts();
      quitPasses.onQuitRequested(request);
    });
    try {
      await runStartupSteps(startup, () => quitPasses.hasBegun);
    } catch (error) {
      // A window that was closed while it opened is no fault.
      if (quitPasses.hasBegun) return;
      const { configDir: root, logsDir: logDirectory } = ground.layout;
      await enterDegradedStart(error, { desktop, root, logDirectory, showMainWindow });
    }
  }

  return { startup, quit, start };
}
