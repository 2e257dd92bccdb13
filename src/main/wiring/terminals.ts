/*
 * Joins the terminals to the sessions, windows and files, and makes running commands count as work
 * under way. The same list of commands serves the general list of work and the question asked of a
 * single window.
 */
import { basename, join } from "node:path";
import { describeProcesses } from "@riziro/agent-core/processes";
import type { DesktopWindow } from "@riziro/desktop";
import { nameSome } from "@riziro/shared";
import { isCoreSessionId } from "@riziro/shared/core-target";
import { askToStop } from "../application/shell/windows/ask-to-stop";
import { createTerminals } from "../viewing/terminals";
import { registerTerminalHandlers } from "../viewing/terminals/handlers";
import type { Areas } from "./areas";

/** Without its arguments, which can hold a password. */
const programOf = (command: string) => basename(command.split(command.startsWith('"') ? '"' : " ").find(Boolean) ?? "");

export function wireTerminals(areas: Areas): void {
  const { desktop, builtDirectory, quit, workUnderWay, shell, environment, sessions, files } = areas;
  const terminals = createTerminals({
    onCommand: (folder) => files.tellPersonWrites(folder, true),
    program: join(builtDirectory, "terminal-runtime.js"),
    environment: environment.personEnvironment,
    // A session of a Core is refused with an error, since its folders are on another device. A
    // local folder that cannot be prepared is only logged and gives undefined.
    folderOf(sessionId) {
      if (isCoreSessionId(sessionId)) throw new Error("这个会话在另一台设备上工作，终端只能打开这台电脑上的文件夹");
      try {
        return sessions.prepareFolders(sessionId).cwd;
      } catch (error) {
        console.warn("[终端] 找不到会话的工作目录:", error);
        return undefined;
      }
    },
    // A window comes once, even if it shows the session more than once.
    windowsWith: (sessionId) =>
      shell.appWindows
        .all()
        .flatMap(({ window, sessions: shown }) => (shown.some((each) => each.sessionId === sessionId) ? [window] : [])),
  });
  registerTerminalHandlers(desktop.messages, terminals);
  async function commandsIn(window?: DesktopWindow): Promise<string[]> {
    const busy = await terminals.busy(window);
    const programs = await describeProcesses(busy.flatMap(({ pids }) => pids.slice(0, 1)));
    // One process per busy terminal is described, and the set joins equal names: "node a.js" and
    // "/usr/bin/node b.js" both give 「node」, which is then told once.
    const names = new Set(programs.map(({ command }) => `「${programOf(command)}」`));
    // The word 命令 stands in when a terminal is busy but no process could be named. An empty list
    // means that nothing is running.
    return busy.length > 0 ? [`终端里的${nameSome([...names]) || "命令"}`] : [];
  }
  workUnderWay.push(() => commandsIn());
  shell.lastWindow.asksForOthers(async (window) => askToStop(desktop, "window", await commandsIn(window), window));
  quit.remoteCleanup.push({ label: "terminals", run: terminals.stop });
}
