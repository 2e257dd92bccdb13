import { join } from "node:path";
import type { DesktopRuntime } from "@riziro/desktop";
import type { StartMessage } from "@riziro/desktop/instance";
import { createSecretBox } from "@riziro/storage/secrets";
import { createSettingsStore } from "@riziro/storage/settings";
import { createLate } from "@riziro/storage/work";
import { readAddresses } from "../addresses";
import type { Carried } from "../application/backup/interface";
import { createCore } from "../outside/core";
import { registerCoreHandlers } from "../outside/core/handlers";
import type { ChatNotices } from "../outside/messengers";
import type { Ground } from "../ground";
import type { SentPicture, ShownElsewhere } from "../models/pictures/agent";
import { createCatalogNotices } from "../application/shell/catalog-notices";
import { createListRecovery } from "../application/shell/list-recovery";
import { recordEvent } from "../application/shell/log/events";
import { createQuitPasses, type QuitTable } from "../application/shell/quit/quit-passes";
import { createUnsavedWork } from "../application/shell/quit/unsaved-work";
import type { StartupStep } from "../application/shell/startup/steps";

export type Base = ReturnType<typeof wireBase>;

/** What every area stands on. */
export function wireBase({ layout, isPackaged, ownership }: Ground, runtime: DesktopRuntime) {
  const core = createCore(layout, runtime, ownership);
  /** The build puts bridge, pages and default Skills beside the folder of the bundled host. */
  const builtDirectory = join(import.meta.dirname, "..");
  const desktop = { ...runtime, messages: core.answeredByOwner(runtime.messages) };
  const secrets = createSecretBox({
    secureStorage: desktop.secureStorage,
    installationSecretPath: layout.installationSecretPath,
  });
  registerCoreHandlers(desktop.messages, core);
  type Work = () => readonly string[] | Promise<readonly string[]>;
  const [workUnderWay, workOnData]: [Work[], Work[]] = [[], []];
  const namesOf = async (work: readonly Work[]) => (await Promise.all(work.map((name) => name()))).flat();
  const standby: (() => readonly string[])[] = [];
  const restingWork: ((sessionId: string) => number | undefined | Promise<number | undefined>)[] = [];
  /** Viewers show a picture to who follows a session from elsewhere, and say for its agent what has become of that. */
  const pictureViewers: ((sessionId: string, picture: SentPicture) => Promise<ShownElsewhere | undefined>)[] = [];
  const quit: QuitTable = { remoteCleanup: [], flush: [], services: [] };
  const unsaved: { list(): readonly string[]; save(): Promise<unknown> }[] = [];
  const unsavedWork = createUnsavedWork({
    desktop,
    list: () => unsaved.flatMap((each) => each.list()),
    save: () => Promise.all(unsaved.map((each) => each.save())),
  });
  return {
    layout,
    isPackaged,
    desktop,
    secrets,
    core,
    settings: createSettingsStore({ path: layout.settingsPath, secrets }),
    catalogChanged: createCatalogNotices(desktop.messages),
    recoverList: createListRecovery({ desktop }),
    builtDirectory,
    addresses: readAddresses(builtDirectory, process.env),
    /** A feature adds what it does at start and at quit. The tables in `app.ts` hold what needs its place in an order. */
    startup: [] as StartupStep[],
    quit,
    /** Each names, in words for the person, what the end of the application would break off now. */
    workUnderWay,
    /** The same for what changes sessions and chats. */
    workOnData,
    listWork: () => namesOf([...workOnData, ...workUnderWay]),
    listWorkOnData: () => namesOf(workOnData),
    /** Each names what the disk refuses and would be lost with the program, and tries once more to save it. */
    unsaved,
    unsavedWork,
    /** Each names what waits for others or for its time, and does not happen while Riziro is closed. */
    standby,
    /** Each puts its data into the form in which a Core on this machine can go on with it. */
    handingOver: [] as (() => Promise<void>)[],
    /** Each says when it has a session's agent go on that has failed for now, or rests. */
    restingWork,
    pictureViewers,
    /** Chats of messengers, for who has something to tell there. */
    chats: createLate<ChatNotices>("chats"),
    listStandby: () => standby.flatMap((name) => name()),
    /** What backups and packages take along, besides plain files and conversations. */
    carried: { documents: [], workspaceData: [] } as Carried,
    /** Each hears what the program was started with, also when it runs already. */
    startListeners: [] as ((start: StartMessage) => void)[],
    quitPasses: createQuitPasses({
      table: quit,
      hold: unsavedWork,
      askToQuitAgain: () => desktop.application.quit(),
      recordEvent,
    }),
  };
}
