import { homedir } from "node:os";
import { createPiAdapter } from "@riziro/agent-provider-pi";
import type { DesktopWindow } from "@riziro/desktop";
import { noticeOfRequest, type PersonRequest } from "@riziro/shared/permissions";
import { version as productVersion } from "../../../package.json";
import { createPrompts } from "../agent-setup/prompts";
import { createOfferedSkills } from "../agent-setup/skills/offered";
import type { ToolServers } from "../agent-setup/tool-servers";
import { createApprovals } from "../approvals";
import { callableServerName } from "../mcp-servers/tools/tool-names";
import { createSessionProcesses } from "../processes";
import { createNoticeCompanion } from "../rewind";
import { createRuns, type Runs, type TurnCompanion } from "../runs";
import { createClaudeAdapter } from "../runtimes";
import type { AgentSetupArea } from "./agent-setup";
import type { Base } from "./base";
import type { BrowserArea } from "./browser";
import type { CapturesArea } from "./captures";
import { wireContext } from "./context";
import type { DelegationArea } from "./delegation";
import type { EnvironmentArea } from "./environment";
import type { FilesArea } from "./files";
import { wireForks } from "./forks";
import type { GoalsArea } from "./goals";
import type { PicturesArea } from "./pictures";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";
import { wireSuggestions } from "./suggestions";
import type { VisualizationsArea } from "./visualizations";

interface AreasBelow {
  shell: ShellArea;
  services: Services;
  environment: EnvironmentArea;
  sessions: SessionsArea;
  files: FilesArea;
  agentSetup: AgentSetupArea;
  toolServers: ToolServers;
  captures: CapturesArea;
  visualizations: Pick<VisualizationsArea, "passOn">;
  pictures: Pick<PicturesArea, "passOn">;
  companions: readonly TurnCompanion[];
  browser: BrowserArea;
  delegation: Pick<DelegationArea, "graphs" | "hearRequest" | "callOff" | "takeNews">;
  goals: Pick<GoalsArea, "hearRequest">;
}

export type AgentsArea = ReturnType<typeof wireAgents>;

/** Agents at work: the two runtimes, what they are told and allowed, and the runs that drive them. */
export function wireAgents(
  base: Base,
  {
    shell,
    services,
    environment,
    sessions,
    files,
    agentSetup,
    toolServers,
    captures,
    visualizations,
    pictures,
    companions,
    browser,
    delegation,
    goals,
  }: AreasBelow,
) {
  const { layout, desktop, settings, core } = base;
  const { channels, models } = services;
  const { executionEnv } = environment;

  const adapters = {
    pi: createPiAdapter({ productVersion }),
    claude: createClaudeAdapter({ productVersion }),
  };
  const approvals = createApprovals({
    configDir: layout.configDir,
    homeDir: homedir(),
    environmentHoldsSecret: async () => /:[^/]+@/.test((await channels.proxyAddress()) ?? ""),
    emit: (sessionId, event) => runs.emitEvent(sessionId, event),
    storeMode: (sessionId, permissionMode) =>
      sessions.updateSession(sessionId, { permissionMode, permissionModeSource: "user" }),
  });
  approvals.follow(delegation.hearRequest);
  approvals.follow(goals.hearRequest);
  approvals.follow((_, event) => {
    // Otherwise a page tells of it.
    if ("request" in event && shell.appWindows.all().length === 0) tellOfRequest(event.request);
  });
  function tellOfRequest(request: PersonRequest): void {
    const { sessionId } = request;
    const title = sessions.getSession(sessionId)?.title ?? "";
    const open = (window: DesktopWindow) => window.send("tray:open-agent-session", { sessionId, title });
    void shell.tellPerson({ ...noticeOfRequest(request, title || undefined), open });
  }
  const offeredSkills = createOfferedSkills({ ...agentSetup.skills, callableServerName });
  const prompts = createPrompts({
    toolServers,
    indexOfGlobalMemory: agentSetup.memory.indexOfGlobalMemory,
    skills: offeredSkills,
    findSession: sessions.getSession,
    recentMessages: async (sessionId, tail) => (await sessions.readPage(sessionId, { tail })).messages,
    logPathOf: sessions.logPathOf,
    openPageOf: browser.userContextOf,
  });
  const processes = createSessionProcesses({
    guard: environment.processes,
    deliver: (request, options) => runs.deliver(request, options),
    sendToAll: desktop.messages.sendToAll,
  });
  sessions.onMessagesReplaced(processes.followHistory);
  const context = wireContext(base, services, sessions, delegation.graphs, (): Runs => runs);
  const forks = wireForks(base, {
    services,
    environment,
    sessions,
    files,
    captures,
    visualizations,
    pictures,
    context,
  });
  const runs: Runs = createRuns({
    layout,
    sessions,
    attachedTo: files.attachedTo,
    presets: agentSetup.presets,
    prompts,
    approvals,
    contextUsage: context.usage,
    companions: [
      captures.companion,
      forks.companion,
      createNoticeCompanion(sessions),
      offeredSkills.companion,
      ...context.companions,
      wireSuggestions(base, shell, services, sessions),
      ...companions,
    ],
    adapters,
    executionEnv,
    processes,
    callOff: delegation.callOff,
    takeNewsOfChildren: delegation.takeNews,
    reasoningCapability: adapters.pi.reasoningCapability,
    defaultEffort: () => settings.get().agentEffort,
    limits: () => ({ maxTurns: settings.get().agentMaxTurns, maxBudgetUsd: settings.get().agentMaxBudgetUsd }),
    channels: {
      findChannel: (id) => channels.store.find(id),
      keyOf: models.keyOf,
      askModel: channels.askModel,
      subscriptionCredentials: channels.subscriptionCredentials,
      proxyAddress: channels.proxyAddress,
      http: () => channels.http,
    },
    windows: {
      sendToAll: desktop.messages.sendToAll,
      primary: () => shell.appWindows.primary()?.window,
      showing: (sessionId) => shell.appWindows.showing({ type: "agent", sessionId }).map(({ window }) => window),
    },
    executionPlaceOf: (sessionId) => (core.resolveSessionClientRoute(sessionId) ? "core" : "local"),
  });

  sessions.connectRuns(runs);
  forks.connectRuns(runs);
  runs.registerHandlers(desktop.messages);
  processes.registerHandlers(desktop.messages);
  return {
    runs,
    processes,
    context,
    answerAsParent: approvals.answerAsParent,
    /** One of its calls waits for the person. */
    isAsking: (sessionId: string | undefined): boolean =>
      Object.values(approvals.pendingRequests()).some((requests: { sessionId: string }[]) =>
        requests.some((request) => request.sessionId === sessionId),
      ),
    finishCheckpoints: forks.finishCheckpoints,
    disposeRuntimes: () => Object.values(adapters).forEach((adapter) => adapter.dispose()),
  };
}
