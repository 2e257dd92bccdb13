/*
 * Connects this program to Cores elsewhere: pairing, deployment over SSH, notices, run streams,
 * network clients and the environments that hold them. The functions given to the core are called
 * later and reach into areas and lists that fill up after this wiring, such as flushes and
 * handovers. Windows matter throughout, since each selects a target and the primary one is treated
 * as the main one. At quit the targets are closed first and then the network clients made here.
 */
import { join, resolve } from "node:path";
import { createHttpClient, type HttpClient } from "@riziro/desktop/network";
import { version } from "../../../package.json";
import { createClipboardTool } from "../agents/agent-setup/tool-servers/clipboard";
import { discoverCore } from "../outside/core/discovery";
import { createEnvironments, registerEnvironmentHandlers } from "../outside/core/environments";
import { createPairingLinks } from "../outside/core/pairing/links";
import { bringCoreTo } from "../outside/core/ssh";
import { findArtifacts } from "../outside/core/ssh/deploy";
import { createCoreNotices } from "../outside/core/heard/notices";
import { sessionNameFor } from "../outside/core/names";
import { noticeOfReminders } from "../plans/planning/reminder-notice";
import { createRunStream } from "../agents/runs/stream";
import { exportMarkdown } from "../workplace/sessions/markdown-export";
import type { Areas } from "./areas";
import { askForSession, windowsOfTarget } from "./windows-of-target";

/** The way to other Cores, for which sessions, chat and planning ask before anything else is wired. */
export function wireCore(areas: Areas): void {
  const { core, desktop, layout, builtDirectory, services, settings, shell, startup, startListeners, quit } = areas;
  const programFolders = [
    ...(process.env.RIZIRO_CORE_PROGRAM ? [process.env.RIZIRO_CORE_PROGRAM] : []),
    join(builtDirectory, "bin"),
    // A release can be started anywhere, also in a folder that somebody else has filled.
    ...(areas.isPackaged ? [] : ["apps/core/dist", "../core/dist"].map((folder) => resolve(folder))),
  ];
  const findProgram = () => findArtifacts(programFolders);
  /** By the key that the other side must show. */
  const pinned = new Map<string, HttpClient>();
  core.lendTools(() => [createClipboardTool(desktop)]);
  // The Core names the session by its own id, which sessionNameFor turns into the name used here.
  // The title is asked for and put before the text: "Refactor" and "3 of 5 done" become
  // "[Refactor] 3 of 5 done". Without a title the text stands alone, and for a target owned by the
  // desktop nothing is told.
  async function tellOfGoal(targetId: string, ownId: string, notice: { title: string; body: string }): Promise<void> {
    const owner = core.targets.asFor(targetId).selection();
    if (owner.owner === "desktop") return;
    const sessionId = sessionNameFor(owner, ownId);
    const title = (await askForSession(core, sessionId))?.title ?? "";
    await shell.tellPerson({
      title: notice.title,
      body: title ? `[${title}] ${notice.body}` : notice.body,
      open: (window) => shell.openSession(window, { sessionId, title, targetId }),
    });
  }
  core.follow(
    createCoreNotices({
      noticeOfReminders,
      // Returns whether the notice was passed on. Only an explicit false in the settings turns it
      // off; an unset value counts as on.
      tellPerson(targetId, { place, ...notice }) {
        if (settings.get().notificationsEnabled === false) return false;
        void shell.tellPerson({ ...notice, open: (window) => window.send("planning:show", place, targetId) });
        return true;
      },
      tellOfGoal: (...told) => void tellOfGoal(...told),
    }),
  );
  core.connect({
    findProgram,
    listWork: areas.listWorkOnData,
    accountChanged: () => ["account", "channels"].forEach(areas.catalogChanged),
    // The list is read at the call, so flushes that features add after this wiring are included.
    // They run side by side and must not depend on one another's order.
    flush: () => Promise.all(quit.flush.map(({ run }) => run())),
    prepare: () => Promise.all(areas.handingOver.map((prepare) => prepare())),
    // Without a pin the ordinary client of the channels serves. With one, a client is made that
    // accepts this key and uses no proxy, and it is kept, so a second request with the same pin
    // shares its connections.
    http(identityPin) {
      if (!identityPin) return services.channels.http;
      const client =
        pinned.get(identityPin) ??
        createHttpClient({ proxyUrl: async () => undefined, pinnedKey: identityPin, userAgent: `Riziro/${version}` });
      pinned.set(identityPin, client);
      return client;
    },
    discover: (wanted) => discoverCore(wanted, { networkAddress: process.env.RIZIRO_DISCOVERY_ADDRESS }),
    saveMarkdown: (session, readMessages, window) => exportMarkdown(session, readMessages, desktop.dialogs, window),
    // `areas.files` is looked up at the call and not taken out above, because files may be wired
    // only after this.
    readFolder: (path) => areas.files.readFolder(path),
    openStream: (targetId, isActive) =>
      createRunStream({
        windows: windowsOfTarget(targetId, areas),
        bindingLogPath: join(layout.diagnosticsDir, "stream-binding.log"),
        isActive,
        // The Core itself knows how full its agents' contexts are.
        contextUsage: { observe() {}, windowOf: () => undefined },
      }),
    // With windows A, B and C, of which A is primary, this gives B and C. Without a primary window
    // it gives them all.
    otherWindows: () => {
      const primary = shell.appWindows.primary()?.window;
      return shell.appWindows.all().flatMap(({ window }) => (window === primary ? [] : [window]));
    },
  });
  shell.appWindows.onChanged(() => {
    // If no window is primary at the moment, the targets keep the main window they had.
    const primary = shell.appWindows.primary();
    if (primary) core.targets.becomesMain(primary.window);
  });
  const links = createPairingLinks({
    dialogs: desktop.dialogs,
    // A link can arrive while no window has the focus; then the first open one is used, and with
    // none open the result is undefined.
    window: () => shell.focusedWindow() ?? shell.appWindows.all()[0]?.window,
    // A known Core id is not enough: the stored pin must equal that of the link, so a Core that
    // shows another key counts as not paired.
    isPaired: ({ coreId, pin }) => core.targets.pinOf(coreId) === pin.value,
    async pair(link) {
      const target = await core.pair(link);
      // An open page is told and can decide about switching itself. Without one nobody could
      // answer, so the new target is selected directly.
      const page = shell.appWindows.primary()?.window;
      if (page) page.send("core-target:wanted", target.id);
      else await core.targets.select(target.id);
      return target;
    },
  });
  const environments = createEnvironments({
    path: layout.environmentsPath,
    targets: core.targets,
    // Both must hold: the platform is not Windows, and a Core program is found in one of the
    // folders. The search runs at each question, not once at wiring.
    canDeploy: () => process.platform !== "win32" && findProgram() !== undefined,
    deploy: (host, window) => bringCoreTo(host, window, { dialogs: desktop.dialogs, findArtifacts: findProgram }),
  });
  registerEnvironmentHandlers(desktop.messages, environments);
  startListeners.push(links.hear);
  startup.push({ label: "openPairingLinks", kind: "after-start", run: links.begin });
  quit.services.push({
    label: "cores",
    // Closing the targets is awaited before the pinned clients close, so that no connection is cut
    // beneath a target that is still ending.
    async run() {
      await core.targets.close();
      await Promise.all([...pinned.values()].map((client) => client.close()));
    },
  });
}
