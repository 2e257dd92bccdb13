/*
 * Creates the automations out of the wired areas and the given delegation, then gives their parts
 * back to those areas. What is due goes to standby, the time of the next try to resting work, two
 * documents to what backups carry, and a companion and tools to the runs. The object passed in
 * consists largely of adapters between what automations ask for and what sessions, presets,
 * channels and the shell offer. The automations are returned, so that later wiring can connect to
 * them.
 */
import { rootPlaces } from "@riziro/storage/root";
import { waitingSessions } from "@riziro/shared/permissions";
import { createAutomations } from "../plans/automations";
import type { Delegations } from "../agents/delegation";
import type { Areas } from "./areas";

export function wireAutomations(areas: Areas, delegation: Delegations) {
  const { layout, desktop, core } = areas;
  const { shell, services, sessions, agentSetup, runs, approvals, contextUsage } = areas;
  const usual = { permissionMode: "bypassPermissions", permissionModeSource: "preset" } as const;
  const automations = createAutomations({
    paths: { automations: layout.automationsPath, recommendations: layout.recommendationsPath },
    windows: desktop.messages,
    presence: desktop.presence,
    coreGeneration: () => core.listTargets().generation,
    // Undefined means that the desktop itself owns what this window shows. For another owner the
    // list is asked of the Core that the window has selected.
    automationsElsewhere: (window) =>
      core.targets.selection(window.id).owner === "desktop" ? undefined : core.askFor(window)("automation:list"),
    sessions,
    storageOf: sessions.storageOf,
    runs,
    presets: {
      // Only a reference of an earlier version has its id translated, and for that the workspace's
      // slug is needed. With slug "notes" and id "a" the preset is what presentIdOf("notes", "a")
      // gives; without a workspace, or with one that is not found, "a" is used as it stands.
      referenceFor(workspaceId, { id, reference, isOfEarlierVersion } = {}) {
        const slug = isOfEarlierVersion && workspaceId ? sessions.getWorkspace(workspaceId)?.slug : undefined;
        const presetId = slug && id ? agentSetup.presets.presentIdOf(slug, id) : id;
        return agentSetup.presets.referenceOf({ ...usual, workspaceId, presetId, presetReference: reference });
      },
      rebindSession: (sessionId, reference) =>
        void sessions.updateSession(sessionId, { presetId: reference.presetId, presetReference: reference }),
    },
    findChannel: (id) => services.channels.store.find(id),
    whyUnreachable: services.channels.whyUnreachable,
    childrenEnded: delegation.childrenEnded,
    waitsForPerson: (id = "") => waitingSessions(approvals.pendingRequests()).has(id),
    contextUsageOf: contextUsage.shareOf,
    chats: areas.chats.get,
    async reportRun({ name }, { status, sessionId, runId }) {
      // A page tells how a run has ended. Of one that could not begin it hears nothing.
      if (runId && shell.hasOwnPage()) return;
      await shell.tellPerson({
        title: status === "success" ? "自动化任务已完成" : "自动化任务未成功完成",
        body: name,
        // A run without a session id leaves nothing to open, so choosing its notice does nothing.
        open: (window) => sessionId && shell.openSession(window, { sessionId, title: name }),
      });
    },
    tellPerson: ({ id }, title, body) =>
      void shell.tellPerson({
        title,
        body,
        // The third argument stands where core.ts passes the id of a target; automations told of
        // here belong to this machine.
        open: (window) => window.send("planning:show", { section: "automations", id }, "local"),
      }),
  });
  areas.standby.push(automations.due);
  areas.restingWork.push(automations.triesAgainAt);
  automations.registerHandlers(desktop.messages);
  areas.carried.documents.push(
    { place: rootPlaces.automationsPath, needsSessions: true, merge: automations.merge },
    { place: rootPlaces.recommendationsPath, merge: automations.mergeRecommendations },
  );
  agentSetup.connectAutomations(automations.presetUsers);
  runs.addCompanion(automations.companion);
  runs.addTools({
    name: "automation",
    group: "automation",
    toolsFor: automations.toolsFor,
    isThere: automations.isThere,
  });
  return automations;
}
