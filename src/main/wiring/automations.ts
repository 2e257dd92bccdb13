import { createAutomations } from "../automations";
import type { AgentSetupArea } from "./agent-setup";
import type { AgentsArea } from "./agents";
import type { Base } from "./base";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

interface AreasBelow {
  shell: ShellArea;
  services: Services;
  sessions: SessionsArea;
  agentSetup: () => AgentSetupArea;
  /** Agents get tools from here, and their runs come back. */
  agents: () => Pick<AgentsArea, "runs" | "context" | "isAsking">;
}

export type AutomationsArea = ReturnType<typeof wireAutomations>;

export function wireAutomations(base: Base, { shell, services, sessions, agentSetup, agents }: AreasBelow) {
  const { layout, desktop, core } = base;
  const usual = { permissionMode: "bypassPermissions", permissionModeSource: "preset" } as const;
  const automations = createAutomations({
    paths: { automations: layout.automationsPath, recommendations: layout.recommendationsPath },
    windows: desktop.messages,
    presence: desktop.presence,
    isOwnedByCore: core.ownsBusinessData,
    coreGeneration: () => core.listTargets().generation,
    sessions,
    storageOf: sessions.storageOf,
    runs: {
      isBusy: (sessionId) => agents().runs.isBusy(sessionId),
      runUnattended: (...run) => agents().runs.runUnattended(...run),
      outcomeOf: (...run) => agents().runs.outcomeOf(...run),
      findRunByTrigger: (triggerId) => agents().runs.findRunByTrigger(triggerId),
    },
    presets: {
      referenceFor: (workspaceId, { id, reference } = {}) =>
        agentSetup().presets.referenceOf({ ...usual, workspaceId, presetId: id, presetReference: reference }),
      rebindSession: (sessionId, reference) =>
        void sessions.updateSession(sessionId, { presetId: reference.presetId, presetReference: reference }),
    },
    findChannel: (id) => services.channels.store.find(id),
    waitsForPerson: (sessionId) => agents().isAsking(sessionId),
    contextUsageOf: (sessionId) => agents().context.usage.shareOf(sessionId),
    // Messengers take their place here.
    async reportRun({ name }, { status, sessionId }) {
      // Otherwise a page tells of it.
      if (shell.appWindows.all().length > 0) return;
      await shell.tellPerson({
        title: status === "success" ? "自动化任务已完成" : "自动化任务未成功完成",
        body: name,
        open: (window) => sessionId && window.send("tray:open-agent-session", { sessionId, title: name }),
      });
    },
    tellPerson: ({ id }, title, body) =>
      void shell.tellPerson({
        title,
        body,
        open: (window) => window.send("planning:show", { section: "automations", id }),
      }),
  });
  automations.registerHandlers(desktop.messages);
  return automations;
}
