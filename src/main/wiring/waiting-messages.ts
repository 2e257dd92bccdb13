import { createWaitingMessages } from "../agents/waiting-messages";
import type { SharedWork } from "../outside/core/shared-work";
import type { Areas } from "./areas";

export function wireWaitingMessages(areas: Areas, shared: SharedWork): void {
  const { core, shell, desktop, sessions, files } = areas;
  const hear = createWaitingMessages({
    drafts: shell.drafts,
    heldFiles: shell.heldFiles,
    windows: desktop.messages,
    hasOwnPage: shell.hasOwnPage,
    getSession: sessions.getSession,
    saveFiles: sessions.saveSessionFiles,
    attachFile: core.either(
      async (sessionId, path) => {
        const real = await files.attachablePath(path, "attachedFiles");
        const { attachedFiles = [] } = sessions.getSession(sessionId)!;
        if (attachedFiles.includes(real)) return;
        sessions.updateSession(sessionId, { attachedFiles: [...attachedFiles, real] }, { touchUpdatedAt: false });
      },
      async (sessionId, filePath) => void (await core.localCore.ask("agent:attach-file", { sessionId, filePath })),
    ),
    send: shared.person.send,
    tellPerson: ({ id: sessionId, title = "" }, reason) =>
      void shell.tellPerson({
        title: "排队的消息没有发出，仍在队列里",
        body: reason,
        open: (window) => shell.openSession(window, { sessionId, title }),
      }),
  });
  shared.runs.follow(hear);
}
