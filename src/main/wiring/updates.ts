/*
 * Builds the updates and ties them to the life of the program: the installed version is confirmed
 * once the first page is there, the first check waits until after the start, and switching over
 * belongs to quitting. Stopping work for a restart is left to the person.
 */
import { installationOf } from "@riziro/storage/installation";
import { markDataFormat } from "@riziro/storage/root";
import { version } from "../../../package.json";
import { recordEvent } from "../application/shell/log/events";
import { askToStop } from "../application/shell/windows/ask-to-stop";
import { createUpdates } from "../application/updates";
import type { Areas } from "./areas";

/** What the person is waiting for at the start comes first. */
const FIRST_CHECK_MS = 10_000;

export function wireUpdates(areas: Areas): void {
  const { layout, desktop, builtDirectory, addresses, services, shell, startup, quit, quitPasses, listWork } = areas;
  const updates = createUpdates({
    version,
    builtDirectory,
    addresses,
    recordEvent,
    // Unsaved work is asked about only after the person has agreed to stop what is running; a
    // refusal there ends it.
    mayStopWork: async (window) =>
      (await askToStop(desktop, "restart", await listWork(), window)) && areas.unsavedWork.mayClose(window),
    installation: installationOf(builtDirectory),
    http: services.channels.http,
    messages: desktop.messages,
    environment: process.env,
    quit: () =>
      new Promise((resolve) => {
        // Listening starts before quit is called, so that a refusal is not missed. The promise
        // settles only on a refusal, and the listener then removes itself.
        const release = desktop.application.onQuitRefused(() => (release(), resolve()));
        desktop.application.quit();
      }),
    isEnding: () => quitPasses.hasBegun,
    isPageBroken: shell.isPageBroken,
  });
  updates.registerHandlers();
  // The data format is marked only after confirm has succeeded. A failure in either step is logged
  // and does not hold up the start.
  void shell.firstPage
    .then(updates.confirm)
    .then(() => markDataFormat(layout))
    .catch((error: unknown) => console.error("[更新]", error));

  startup.push({ label: "initAutoUpdater", kind: "after-start", afterMs: FIRST_CHECK_MS, run: updates.start });
  quit.remoteCleanup.push({ label: "nextVersion", run: updates.switchOver });
  quit.services.push({ label: "updates", run: updates.close });
}
