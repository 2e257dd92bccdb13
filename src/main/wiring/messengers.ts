/*
 * Joins the messaging bridges to sessions, runs, settings and the shell. Messages reach sessions
 * through the shared work, which is widened here to Cores elsewhere, while tools, companions and
 * notices lead from the runs back to the chats. Bridges start after the app has started and stop
 * during remote cleanup at quit.
 */
import type { WorkspaceCapabilities } from "@riziro/shared/messages";
import type { Automations } from "../plans/automations";
import { createMessengers } from "../outside/messengers";
import { withPlatformTime } from "../outside/messengers/platform-time";
import { withCoresElsewhere } from "../outside/core/without-window/elsewhere";
import type { SharedWork } from "../outside/core/without-window/shared-work";
import type { Areas } from "./areas";

interface MessengersNeeds {
  capabilitiesOf(workspaceSlug: string): Promise<WorkspaceCapabilities>;
  automations: Pick<Automations, "chatsOf">;
  shared: SharedWork;
}

/** Chats of messaging platforms, in which people speak with their agents. */
export function wireMessengers(areas: Areas, { capabilitiesOf, automations, ...needs }: MessengersNeeds): void {
  const { core, addresses, layout, secrets, carried, desktop, settings, startup, quit, services, sessions, runs } =
    areas;
  // Must come before the messengers are created, as they and their companions have to follow runs
  // on other Cores too.
  const shared = withCoresElsewhere(needs.shared, core.elsewhere);
  const messengers = createMessengers({
    layout,
    secrets,
    capabilitiesOf,
    ...shared,
    coreHasData: core.hasData,
    findCore: core.elsewhere.find,
    ...withPlatformTime(services.channels.http),
    windows: desktop.messages,
    presence: desktop.presence,
    settings: settings.get,
    onSettingsChanged: settings.onChange,
    listChannels: services.channels.store.list,
    isLookedAt: areas.shell.isLookedAt,
    // The platform is not part of the notice itself; it only chooses which connection the settings
    // show when the notice is opened.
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
  areas.standby.push(messengers.listening);
  // The result is handed back, because whoever shows the picture looks for the first viewer that
  // answers with something.
  areas.pictureViewers.push((sessionId, picture) => messengers.sendFile(sessionId, { kind: "image", ...picture }));
  messengers.registerHandlers(desktop.messages);
  // A session created on a Core is reported here from the Core's answer, so that messengers learn
  // of it as well.
  core.onAnswered({ "agent:create-session": (session) => void messengers.sessionMade(session) });
  messengers.companions.forEach(shared.accompany);
  runs.addTools(
    { name: "feishu_chat", toolsFor: messengers.historyToolsFor },
    { name: "messenger", toolsFor: messengers.fileToolsFor },
  );
  areas.chats.connect(messengers.notices);
  carried.documents.push(...messengers.carried);
  startup.push({ label: "startAllBridges", kind: "after-start", afterMs: 0, run: messengers.start });
  quit.remoteCleanup.push({ label: "bridges", run: messengers.stop });
}
