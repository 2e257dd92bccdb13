/*
 * Creates the runtime adapters first, then the memories, approvals, prompts and processes that
 * build on them or on areas wired earlier, and at last the runs, which take these parts in.
 * Approvals and processes need the runs in turn and reach them through closures. Processes also
 * join the sessions' locks and data, and companions join the runs before any handler is
 * registered. The result passes the parts on, together with one function that disposes of the
 * adapters.
 */
import { homedir } from "node:os";
import { findPrice, reasoningCapability } from "@riziro/agent-provider-pi";
import { toWire } from "@riziro/shared/permissions";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import { version as productVersion } from "../../../package.json";
import { createPrompts } from "../agents/agent-setup/prompts";
import { createOfferedSkills } from "../agents/agent-setup/skills/offered";
import { createApprovals } from "../agents/approvals";
import { createContextUsage } from "../agents/context-usage";
import { callableServerName } from "../agents/mcp-servers/tools/tool-names";
import { createSessionProcesses } from "../agents/processes";
import { createConversationWriter, createRuntimeMemories } from "../way-back/forks";
import { createRuns, type Runs } from "../agents/runs";
import { createRuntimes } from "../agents/runtimes";
import type { With } from "./areas";
import { windowsOfTarget } from "./windows-of-target";

/** Agents at work: the runtimes, what they are told and allowed, and the runs that drive them. */
export function wireAgents(areas: With<"shell" | "services" | "environment" | "sessions" | "files" | "agentSetup">) {
  const { layout, desktop, settings, core } = areas;
  const { services, environment, sessions, files, agentSetup } = areas;
  const { channels, models } = services;

  const adapters = createRuntimes({ productVersion, extractText: services.documents.extractText });
  const runtimeMemories = createRuntimeMemories(adapters);
  const approvals = createApprovals({
    configDir: layout.configDir,
    homeDir: homedir(),
    // Looks for a password in the proxy address: "user:pw@host" matches, while "host:8080" has no
    // "@" and "//user@host" has no colon before the name. No proxy counts as no secret.
    environmentHoldsSecret: async () => /:[^/]+@/.test((await channels.proxyAddress()) ?? ""),
    // `runs` is declared further down. That works because this is called only once it exists; an
    // event emitted while approvals are being created would throw.
    emit: (sessionId, event) => runs.emitEvent(sessionId, toWire(event)),
    grants: {
      of: (sessionId) => sessions.getSession(sessionId)?.grants ?? [],
      // `void` drops the result of the update, so whoever stores grants gets nothing back to wait
      // for.
      store: (sessionId, grants) => void sessions.updateSession(sessionId, { grants }, { inPassing: true }),
    },
    storeMode: (sessionId, permissionMode, permissionModeSource) =>
      sessions.updateSession(sessionId, { permissionMode, permissionModeSource }, { isOfTurn: true }),
  });
  const offeredSkills = createOfferedSkills({ ...agentSetup.skills, callableServerName });
  // The writer is given `forgetTexts`, so the offered skills have to exist before it.
  const conversations = createConversationWriter(sessions, runtimeMemories, offeredSkills.forgetTexts);
  const prompts = createPrompts({
    // Guidance is looked up by runtime at each call, so one set of prompts serves all adapters.
    guidanceOf: (runtime) => adapters[runtime].guidance,
    indexOfGlobalMemory: agentSetup.memory.indexOfGlobalMemory,
    skills: offeredSkills,
    findSession: sessions.getSession,
    recentMessages: sessions.readNewest,
    missedMessages: conversations.missedMessages,
    logPathOf: sessions.logPathOf,
  });
  const processes = createSessionProcesses({
    guard: environment.processes,
    sessions,
    // Wrapped in a function for the same reason as the approvals' `emit`: the runs do not exist
    // yet.
    deliver: (request, options) => runs.deliver(request, options),
    sendToAll: desktop.messages.sendToAll,
    async stopSubAgent(sessionId, taskId) {
      const adapter = adapters[normalizeAgentRuntime(sessions.getSession(sessionId)?.agentRuntime)];
      // The method is optional on an adapter. One without it gets the same refusal for every
      // sub-agent, before anything is stopped.
      if (!adapter.stopSubAgent) throw new Error("这个子代理已经结束");
      await adapter.stopSubAgent(sessionId, taskId);
    },
  });
  // Processes are made a tenant of the same locks that the runs are given below.
  sessions.locks.addTenant(processes);
  sessions.addSessionData({
    kind: "后台任务",
    onMove: "stays",
    onFork: processes.passOn,
    comesFrom: { turns: "noted with them", follow: processes.followHistory },
  });
  const contextUsage = createContextUsage(sessions);
  const runs: Runs = createRuns({
    layout,
    sessions,
    locks: sessions.locks,
    attachedTo: files.attachedTo,
    presets: agentSetup.presets,
    prompts,
    approvals,
    contextUsage,
    adapters,
    conversations,
    executionEnv: environment.executionEnv,
    processes,
    reasoningCapability,
    findPrice,
    // This and the limits are functions, so a changed setting is seen at the next call without
    // wiring the runs again.
    defaultEffort: () => settings.get().agentEffort,
    limits: () => ({ maxTurns: settings.get().agentMaxTurns, maxBudgetUsd: settings.get().agentMaxBudgetUsd }),
    channels: {
      findChannel: (id) => channels.store.find(id),
      keyOf: models.keyOf,
      routeOf: models.routeOf,
      askModel: channels.askModel,
      subscriptionCredentials: channels.subscriptionCredentials,
      proxyInForce: channels.proxyInForce,
      proxyAddress: channels.proxyAddress,
      // Read from `channels` at each call, unlike the members above, which are taken once.
      http: () => channels.http,
    },
    windows: windowsOfTarget("local", areas),
    isOnCore: core.runs,
    coreOf: core.coreOf,
  });
  runs.addCompanion(offeredSkills.companion);
  runs.addCompanion(contextUsage.companion);
  // An archived session may still be at work.
  areas.workOnData.push(() =>
    sessions.listSessions(true).flatMap(({ id, title }) => {
      // A running session is named once, even if it has background processes too. One with neither
      // gives an empty list, which `flatMap` drops.
      if (runs.isRunning(id)) return `「${title}」`;
      return processes.keepsProcesses(id) ? `「${title}」的后台任务` : [];
    }),
  );

  // Handlers come after the companions, so a request from a window finds the runs complete.
  runs.registerHandlers(desktop.messages);
  processes.registerHandlers(desktop.messages);
  contextUsage.registerHandlers(desktop.messages);
  return {
    runs,
    conversations,
    runtimeMemories,
    approvals,
    processes,
    contextUsage,
    // Covers the adapters of all runtimes, including those that no session has used.
    disposeRuntimes: () => Object.values(adapters).forEach((adapter) => adapter.dispose()),
  };
}
