import type { DesktopWindow } from "@riziro/desktop";
import { installationOf } from "@riziro/session-store/installation";
import { markDataFormat } from "@riziro/session-store/root";
import { version } from "../../../package.json";
import { recordEvent } from "../shell/log/events";
import { createUpdates } from "../updates";
import type { Areas } from "./areas";

/** What the person is waiting for at the start comes first. */
const FIRST_CHECK_MS = 10_000;
const MOST_NAMED = 4;

export function wireUpdates(areas: Areas): void {
  const { layout, desktop, builtDirectory, addresses, services, shell, startup, quit, quitPasses, workUnderWay } =
    areas;

  async function mayStopWork(window: DesktopWindow): Promise<boolean> {
    const names = workUnderWay.flatMap((name) => name());
    if (names.length === 0) return true;
    const named = names.slice(0, MOST_NAMED).join("、") + (names.length > MOST_NAMED ? `等 ${names.length} 项` : "");
    // Where nobody can be asked, the update waits.
    if (desktop.whyUnavailable("file-dialogs")) throw new Error(`重启会中断${named}。请等它们结束，或先停止它们。`);
    const answer = await desktop.dialogs.showMessage({
      window,
      kind: "warning",
      title: "还有工作正在进行",
      text: `重启会中断${named}。已经完成的部分会保留。`,
      buttons: ["中断并重启", "稍后重启"],
      defaultButton: 1,
    });
    return answer === 0;
  }

  const updates = createUpdates({
    ...{ version, builtDirectory, addresses, mayStopWork, recordEvent },
    installation: installationOf(builtDirectory),
    http: services.channels.http,
    messages: desktop.messages,
    environment: process.env,
    quit: () =>
      new Promise((resolve) => {
        const release = desktop.application.onQuitRefused(() => (release(), resolve()));
        desktop.application.quit();
      }),
    isEnding: () => quitPasses.hasBegun,
  });
  updates.registerHandlers();
  void shell.firstPage
    .then(updates.confirm)
    .then(() => markDataFormat(layout))
    .catch((error: unknown) => console.error("[更新]", error));

  startup.push({ label: "initAutoUpdater", kind: "after-start", afterMs: FIRST_CHECK_MS, run: updates.start });
  quit.remoteCleanup.push({ label: "nextVersion", run: updates.switchOver });
  quit.services.push({ label: "updates", run: updates.close });
}
