import { join } from "node:path";
import { createTerminals } from "../terminals";
import { registerTerminalHandlers } from "../terminals/handlers";
import type { Base } from "./base";
import type { EnvironmentArea } from "./environment";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

interface AreasBelow {
  shell: ShellArea;
  environment: EnvironmentArea;
  sessions: SessionsArea;
}

export function wireTerminals({ desktop, builtDirectory }: Base, { shell, environment, sessions }: AreasBelow) {
  const terminals = createTerminals({
    program: join(builtDirectory, "terminal-runtime.js"),
    environment: environment.personEnvironment,
    folderOf(sessionId) {
      try {
        return sessions.prepareFolders(sessionId).cwd;
      } catch (error) {
        console.warn("[终端] 找不到会话的工作目录:", error);
        return undefined;
      }
    },
    windowsWith: (sessionId) =>
      shell.appWindows
        .all()
        .flatMap(({ window, sessions: shown }) => (shown.some((each) => each.sessionId === sessionId) ? [window] : [])),
  });
  registerTerminalHandlers(desktop.messages, terminals);
  return terminals;
}
