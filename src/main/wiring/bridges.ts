/*
 * Creates the messenger bridges and ties them to sessions, runs, automations and the shell. Work
 * shared with other Cores is wrapped first, and the bridges and their companions both use the
 * wrapped form. In the other direction the bridges offer pictures to viewers, tools to runs,
 * reports to automations, and documents to backups. They begin after the start of the program and
 * are stopped in the remote cleanup at quit.
 */
import type { WorkspaceCapabilities } from "@riziro/shared/messages";
import type { Automations } from "../plans/automations";
import { createBridges } from "../outside/bridges";
import { withCoresElsewhere } from "../outside/core/elsewhere";
import type { SharedWork } from "../outside/core/shared-work";
import type { Areas } from "./areas";

interface BridgesNeeds {
  capabilitiesOf(workspaceSlug: string): Promise<WorkspaceCapabilities>;
  automations: Pick<Automations, "connectMessenger" | "chatsOf">;
  shared: SharedWork;
}

/** Chats of messaging platforms, in which people speak with their agents. */
export function wireBridges(areas: Areas, { capabilitiesOf, automations, ...needs }: BridgesNeeds): void {
  const {
    core,
    coreHasData,
    addresses,
    layout,
    secrets,
    carried,
    desktop,
    settings,
    startup,
    quit,
    services,
    sessions,
    runs,
  } = areas;
  const shared = withCoresElsewhere(needs.shared, core.elsewhere);
  const bridges = createBridges({
    layout,
    secrets,
    capabilitiesOf,
    ...shared,
    coreHasData,
    findCore: core.elsewhere.find,
    http: services.channels.http,
    windows: desktop.messages,
    presence: desktop.presence,
    settings: settings.get,
    onSettingsChanged: settings.onChange,
    listChannels: services.channels.store.list,
    isLookedAt: areas.shell.isLookedAt,
    // The platform is split off from the notice because the shell has no use for it; it only
    // decides which connection the settings show when the person opens the notice.
    tellPerson: ({ platform, ...notice }) =>
      void areas.shell.tellPerson({
        ...notice,
        open: (window) => window.send("settings:show-connection", platform),
      }),
    saveSessionFiles: sessions.saveSessionFiles,
    readFile: areas.files.readFile,
    automationChatsOf: automations.chatsOf,
    addresses: addresses.messengers,
  });
  areas.standby.push(bridges.listening);
  // This viewer's promise is handed back, since whoever shows the picture tells the agent what
  // became of it.
  areas.pictureViewers.push((sessionId, picture) => bridges.sendFile(sessionId, { kind: "image", ...picture }));
  bridges.registerHandlers(desktop.messages);
  core.onAnswered({ "agent:create-session": (session) => void bridges.sessionMade(session) });
  // The function is passed without its object and also receives the index and the array, so it
  // must rely neither on `this` nor on a second parameter of its own.
  bridges.companions.forEach(shared.accompany);
  runs.addTools(
    { name: "feishu_chat", toolsFor: bridges.historyToolsFor },
    { name: "messenger", toolsFor: bridges.fileToolsFor },
  );
  automations.connectMessenger({ report: bridges.reportAutomation, listChats: bridges.listChats });
  carried.documents.push(...bridges.carried);
  startup.push({ label: "startAllBridges", kind: "after-start", afterMs: 0, run: bridges.start });
  quit.remoteCleanup.push({ label: "bridges", run: bridges.stop });
}
