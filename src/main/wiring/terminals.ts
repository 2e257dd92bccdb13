import { join } from "node:path";
import { createTerminals } from "../terminals";
import { registerTerminalHandlers } from "../terminals/handlers";
import type { Base } from "./base";
import type { EnvironmentArea } from "./environment";
import type { SessionsArea } from "./sessions";

interface AreasBelow {
  environment: EnvironmentArea;
  sessions: SessionsArea;
}

export function wireTerminals({ desktop, builtDirectory }: Base, { environment, sessions }: AreasBelow) {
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
  });
  registerTerminalHandlers(desktop.messages, terminals);
  return terminals;
}
