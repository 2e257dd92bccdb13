/** The host at a glance: its areas, the features that build on them, and what happens in which order at start and at quit. */
import type { DesktopRuntime } from "@riziro/desktop";
import type { StartMessage } from "@riziro/desktop/instance";
import type { Account } from "./models/account";
import type { ToolServer } from "./agents/agent-setup";
import { shareWork } from "./outside/core/without-window/shared-work";
import { GIVE_DATA_ARGUMENT, QUIT_ARGUMENT, type Ground } from "./ground";
import type { PersonActions } from "./agents/runs";
import { QUIT_FLUSH_BUDGET_MS, type QuitTable } from "./application/shell/quit/quit-passes";
import { enterDegradedStart } from "./application/shell/startup/degraded-start";
import { createStartTimes, type StartTimes } from "./application/shell/startup/start-times";
import { forgetData, runStartupSteps, type StartupStep } from "./application/shell/startup/steps";
import { wireAgentSetup } from "./wiring/agent-setup";
import { wireAgents } from "./wiring/agents";
import type { Areas } from "./wiring/areas";
import { wireAutomations } from "./wiring/automations";
import { wireBase } from "./wiring/base";
import { wireMessengers } from "./wiring/messengers";
import { wireCaptures } from "./wiring/captures";
import { wireHousekeeping } from "./wiring/housekeeping";
import { wireChat } from "./wiring/chat";
import { wireDelegation } from "./wiring/delegation";
import { wireDiagnosis } from "./wiring/diagnosis";
import { wireDictation } from "./wiring/dictation";
import { wireEnvironment } from "./wiring/environment";
import * as features from "./wiring/features";
import { wireFiles } from "./wiring/files";
import { wireGoals } from "./wiring/goals";
import { wireGovernor } from "./wiring/governor";
import { wireMcpServers } from "./wiring/mcp-servers";
import { wirePhone } from "./wiring/phone";
import { wirePlanning } from "./wiring/planning";
import { wirePlugins } from "./wiring/plugins";
import { wirePresence } from "./wiring/presence";
import { wireRewind } from "./wiring/rewind";
import { wireServices } from "./wiring/services";
import { wireSessions } from "./wiring/sessions";
import { wireShell } from "./wiring/shell";
import { wireTaskService } from "./wiring/task-service";
import { wireWaitingMessages } from "./wiring/waiting-messages";

/**
 * `startup` and `quit` are the very objects that `wireBase` made and `createHost` filled, not
 * copies. A row that a caller adds to `startup` or takes out of it therefore changes what `start`
 * runs.
 */
export interface Host {
  /** The rows may be changed until `start` is called. */
  readonly startup: StartupStep[];
  readonly quit: QuitTable;
  /** What its agents can do. A host without windows gives some of it another way. */
  readonly toolServers: ToolServer[];
  /** For whoever has agents work here without a window. */
  readonly person: PersonActions;
  readonly account: Pick<Account, "session">;
  start(): Promise<void>;
}

interface HostOptions {
  ground: Ground;
  desktop: DesktopRuntime;
  /** Where the pages come from in development; otherwise from the build. */
  developmentServer?: string | undefined;
  /** For a host that runs from its sources, with no build beside it. */
  shadowThreadProgram?: string;
  /** With what came before the host. */
  startTimes?: StartTimes;
}

/** After so long all has begun that this desktop needs for itself. */
const TELL_TIMES_AFTER_MS = 15_000;

/**
 * Each call takes what it builds on from the constants above it, so the sequence is the order of
 * dependence: a call moved ahead of something it names fails with a ReferenceError. After the
 * areas come the features, then the rows for start and quit, and last `start`, which closes over
 * them.
 */
export function createHost(options: HostOptions): Host {
  const { ground, desktop, developmentServer, shadowThreadProgram, startTimes = createStartTimes() } = options;
  const base = wireBase(ground, desktop);
  const shell = wireShell(base);
  const services = wireServices(base);
  const environment = wireEnvironment({ ...base, services });
  const chat = wireChat({ ...base, services });
  const sessions = wireSessions({ ...base, services, chat });
  const files = wireFiles({ ...base, shell, services, sessions, environment });
  const agentSetup = wireAgentSetup({ ...base, services, sessions });
  const agents = wireAgents({ ...base, shell, services, environment, sessions, files, agentSetup });
  const areas: Areas = { ...base, shell, services, environment, chat, sessions, files, agentSetup, ...agents };

  const captures = wireCaptures(areas, shadowThreadProgram);
  const delegation = wireDelegation(areas);
  const automations = wireAutomations(areas, delegation);
  const planning = wirePlanning(areas);
  const goals = wireGoals(areas, { planning, delegation });
  wireGovernor(areas, delegation);
  const rewind = wireRewind(areas, { captures });
  const diagnosis = wireDiagnosis(areas, { captures, rewind });
  const servers = wireMcpServers(areas);
  // One instance serves messengers, plugins, the phone, tasks, waiting messages and presence, so
  // it has to exist before the first of them is wired.
  const shared = shareWork({ sessions, chat, ...agents, goals }, base.core);
  wireMessengers(areas, { ...servers, automations, shared });
  wirePlugins(areas, { ...servers, shared });
  wirePhone(areas, { shared });
  wireTaskService(areas, { shared, delegation });
  const unsentWords = wireWaitingMessages(areas, shared);
  wireHousekeeping(areas, captures);
  // Every export of that module is called, so a new feature there needs no line here, but a helper
  // exported beside it would be called as a feature too.
  for (const wire of Object.values(features)) wire(areas);
  wirePresence(areas, { dictation: wireDictation(areas), planning, goals, shared });

  const { core, startup, quit, quitPasses } = base;
  // `unshift` sets these rows ahead of any that the wiring above has added. The two awaited rows
  // stand before the window because its pages depend on what they restore. Rows of the kind
  // `with-data` are begun again when the data changes hands, so each `run` among them must bear a
  // second call.
  startup.unshift(
    // Pages ask first with whom they work.
    { label: "resumeCore", kind: "awaited", run: core.targets.resume },
    { label: "recoverUnsentWords", kind: "awaited", run: unsentWords.recover },
    { label: "showMainWindow", kind: "essential", run: () => shell.mainWindow.show() },
    { label: "startDebugChannel", kind: "background", run: diagnosis.startDebugChannel },
    { label: "initializeRuntime", kind: "after-start", run: environment.initializeRuntime },
    { label: "ensureGlobalSkillSystemReady", kind: "with-data", run: agentSetup.skills.ensureReady },
    { label: "ensurePresetSystemReady", kind: "with-data", run: agentSetup.presets.ensurePresetSystemReady },
    { label: "recoverConversations", kind: "with-data", run: chat.recover },
    { label: "recoverSessions", kind: "with-data", afterMs: 0, run: sessions.recover },
    {
      label: "initializeAgentRunLedger",
      kind: "with-data",
      run: agents.runs.initializeAgentRunLedger,
      forget: agents.runs.readLedgerAgain,
    },
    { label: "settleInterruptedDelegations", kind: "with-data", run: delegation.settleInterrupted },
    { label: "findInterruptedRewinds", kind: "with-data", run: rewind.findInterrupted },
    { label: "startScheduler", kind: "with-data", run: automations.start, forget: automations.forget },
    { label: "restoreGoals", kind: "with-data", run: goals.restore, forget: goals.forget },
    {
      label: "startPlanningReminderScheduler",
      kind: "with-data",
      run: planning.startReminders,
      forget: planning.close,
    },
    { label: "startWorkspaceWatcher", kind: "after-start", run: files.startWatchers },
    { label: "startChatToolsWatcher", kind: "after-start", run: chat.startToolsWatcher },
    { label: "reconcileWorkspaceShadowOnStartup", kind: "with-data", afterMs: 3000, run: captures.reconcile },
    { label: "runStartupAgentTranscriptAudit", kind: "with-data", afterMs: 8000, run: diagnosis.auditTranscripts },
    { label: "applyAutoLaunch", kind: "after-start", run: () => shell.autoLaunch.apply() },
    { label: "tellStartTimes", kind: "after-start", afterMs: TELL_TIMES_AFTER_MS, run: startTimes.tell },
  );
  // Automations, delegations and goals stand ahead of `agentRuns`: with the runs stopped first,
  // one of them could still begin another.
  quit.remoteCleanup.unshift(
    { label: "automations", run: automations.stop },
    { label: "delegations", run: delegation.close },
    { label: "goals", run: goals.pauseAll },
    { label: "chatReplies", run: () => chat.stopReplies() },
    { label: "agentRuns", run: agents.runs.stopAll },
    { label: "agentServices", run: agents.processes.releaseAll },
  );
  // `goals.pauseAll` is listed under `remoteCleanup` as well, so one quit can call it twice, and
  // the second call must do no harm.
  quit.flush.unshift(
    // Goals also pause when a Core on this machine takes the data.
    { label: "goals", run: goals.pauseAll },
    { label: "mainWindowPlace", run: () => shell.mainWindow.savePending() },
    { label: "turnRecords", run: captures.flush },
    { label: "skillChanges", run: agentSetup.skills.settled },
    { label: "sessionMessages", run: () => sessions.flush(QUIT_FLUSH_BUDGET_MS) },
  );
  // `planning.close` has two uses: here, and as the `forget` of the reminder row, after which
  // `startReminders` may be run again. It must therefore leave planning in a state from which it
  // can start.
  quit.services.unshift(
    { label: "agentRuntimes", run: agents.disposeRuntimes },
    { label: "captures", run: captures.close },
    { label: "sessions", run: sessions.close },
    { label: "agentProcesses", run: environment.processes.end },
    { label: "installerDownloads", run: environment.installers.close },
    { label: "network", run: () => services.channels.close() },
    { label: "documents", run: () => services.documents.close() },
    { label: "planning", run: planning.close },
    { label: "workspaceWatchers", run: files.stopWatchers },
    { label: "chatToolsWatcher", run: chat.stopToolsWatcher },
    { label: "debugChannel", run: diagnosis.closeDebugChannel },
  );

  const { application } = desktop;
  const showMainWindow = () => shell.mainWindow.show();

  /** How often the data has changed hands. What was due before that is done by the steps that it began. */
  let handovers = 0;
  // Each round of steps takes its own filter, which remembers the count of handovers at its
  // beginning. Say the first round holds 0 and the data changes hands after two seconds: the count
  // is now 1, so the transcript audit due at 8000 ms is left out of the first round, and the new
  // round, holding 1, runs its own. While `core.hasData()` is true the `with-data` steps are left
  // out altogether, and once a quit has begun so are all kinds.
  function isLeftOut(): (step: StartupStep) => boolean {
    const before = handovers;
    return ({ kind }) => quitPasses.hasBegun || (kind === "with-data" && (core.hasData() || handovers !== before));
  }

  // The listeners are in place before the first `await`, so no change of owner and no second start
  // can slip in between. Pages are served first, since the steps open the window that needs them.
  async function start(): Promise<void> {
    shell.servePages(developmentServer);
    application.onAllWindowsClosed(() => application.quit());
    const tellStart = (start: StartMessage) => base.startListeners.forEach((listener) => listener(start));
    core.onOwnerChanged(() => {
      // Counted before the new filter is made; the other way round the filter would hold the old
      // number and leave out its own steps.
      handovers += 1;
      const steps = startup.filter(({ kind }) => kind === "with-data");
      forgetData(steps);
      void runStartupSteps(steps, isLeftOut());
    });
    // Only the first argument decides. A request to give the data away or to quit does not reach
    // `tellStart`, so the listeners hear of ordinary starts alone, and these also show the window.
    const ignoreStarts = ground.onSecondStart((start) => {
      if (start.args[0] === GIVE_DATA_ARGUMENT) {
        return void core.giveData().catch((error: unknown) => console.warn("[Core] 数据没有交给本机内核:", error));
      }
      if (start.args[0] !== QUIT_ARGUMENT) {
        void showMainWindow();
        return tellStart(start);
      }
      console.info("[退出] 收到外部退出请求，正在退出");
      quitPasses.markQuitting();
      application.quit();
    });
    application.onQuitRequested((request) => {
      quitPasses.onQuitRequested(request);
      // A request need not begin a quit, and until one has begun further starts are still heard.
      if (quitPasses.hasBegun) ignoreStarts();
    });
    try {
      // The first start passes through the same listeners as later ones, so a feature handles its
      // arguments in one place.
      tellStart({ args: process.argv.slice(2), cwd: process.cwd() });
      // Handed on without an `await`: waiting for the page here would hold up the very step that
      // shows its window.
      const firstPage = startTimes.during("firstPage", () => shell.firstPage);
      await runStartupSteps(startup, isLeftOut(), { firstPage, times: startTimes });
    } catch (error) {
      // A window that was closed while it opened is no fault.
      if (quitPasses.hasBegun) return;
      // Failures of the first round and of the start listeners arrive here. Rounds begun by a
      // handover run outside this `try`.
      const { configDir: root, logsDir: logDirectory } = ground.layout;
      await enterDegradedStart(error, { desktop, root, logDirectory, showMainWindow });
    }
  }

  const { person, toolServers } = agents.runs;
  return { startup, quit, toolServers, person, account: services.account, start };
}
