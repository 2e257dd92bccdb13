/*
 * Joins the queue of waiting messages to the places where a session can live. Each session is
 * served through one interface, either by this desktop's own sessions and runs or by requests to
 * its Core. The queue hears the events of runs everywhere, is asked before other work begins, and
 * takes part in stopping. Words that come back to the person are kept by a second part, whose
 * recovery the caller gets.
 */
import { createWaitingMessages, type SessionHost } from "../agents/waiting-messages";
import { createReturnedWords } from "../agents/waiting-messages/returned-words";
import { withCoresElsewhere } from "../outside/core/without-window/elsewhere";
import type { SharedWork } from "../outside/core/without-window/shared-work";
import type { Areas } from "./areas";
import { targetOfSession, windowsOfTarget } from "./windows-of-target";

/** Answers what is to be done before any page is there. */
export function wireWaitingMessages(areas: Areas, shared: SharedWork): { recover(): Promise<void> } {
  const { core, shell, desktop, sessions, files, runs } = areas;
  const everywhere = withCoresElsewhere(shared, core.elsewhere);

  const here: SessionHost = {
    getSession: sessions.getSession,
    saveFiles: sessions.saveSessionFiles,
    // The session must exist here, as its files are read without a check.
    async attachFile(sessionId, path) {
      const real = await files.attachablePath(path, "attachedFiles");
      const { attachedFiles = [] } = sessions.getSession(sessionId)!;
      // The resolved path is both compared and stored, so attaching a file again changes nothing.
      if (attachedFiles.includes(real)) return;
      // Attaching does not count as activity: the session keeps its updatedAt.
      sessions.updateSession(sessionId, { attachedFiles: [...attachedFiles, real] }, { touchUpdatedAt: false });
    },
    send: (request) => runs.person.send(request, { tellsRefusals: true }),
    join: runs.person.join,
  };
  // The same operations as here, each sent to the Core as a request. A caller need not know which
  // of the two it holds.
  function onCore(sessionId: string): SessionHost {
    const { ask, sendForPerson } = core.coreOf(sessionId);
    return {
      getSession: (id) => ask("agent:get-session-meta", id),
      saveFiles: (id, files) => ask("agent:save-files-to-session", { sessionId: id, files }),
      attachFile: (id, filePath) => ask("agent:attach-file", { sessionId: id, filePath }),
      send: sendForPerson,
      join: (request) => ask("agent:queue-message", request),
    };
  }

  // The caller owns the hold and must call what is returned. For a local or unknown target that
  // does nothing, so it can be called in every case.
  function stayConnected(sessionId: string): () => void {
    const targetId = targetOfSession(core, sessionId);
    if (targetId === undefined || targetId === "local") return () => {};
    const { connected, release } = core.targets.hold(targetId);
    // It is tried again by itself.
    connected.catch(() => {});
    return release;
  }

  // Tries a window that shows the session, then the first choice among the windows of its target.
  // Only when there is neither does the shell tell the person, with a way to open the session.
  function tellPerson(sessionId: string, reason: string): void {
    const targetId = targetOfSession(core, sessionId);
    const windows = targetId === undefined ? undefined : windowsOfTarget(targetId, areas);
    const window = windows?.showing(sessionId)[0] ?? windows?.primary();
    if (window) return window.send("waiting-messages:refused", reason);
    const { title = "" } = sessions.getSession(sessionId) ?? {};
    void shell.tellPerson({
      title: "排队的消息没有发出，仍在队列里",
      body: reason,
      // When the Core has been taken off this desktop there is no target, and opening does
      // nothing.
      open: (main) => targetId !== undefined && shell.openSession(main, { sessionId, title, targetId }),
    });
  }

  const waiting = createWaitingMessages({
    drafts: shell.drafts,
    heldFiles: shell.heldFiles,
    windows: desktop.messages,
    // Chosen per session at each call.
    hostOf: (sessionId) => (core.runs(sessionId) ? onCore(sessionId) : here),
    ownerOf: everywhere.runs.ownerOf,
    tellPerson,
    stayConnected,
  });
  everywhere.runs.follow(waiting.hear);
  const returned = createReturnedWords({
    drafts: shell.drafts,
    // The queue is asked first and the log only if it has nothing. A log that cannot be read
    // counts as not stored, so the words are kept rather than lost.
    isStored: async (sessionId, messageId) =>
      (await waiting.has(sessionId, messageId)) ||
      // The log of another machine is not here: when the message got there after all, its person sees both.
      (await sessions.findMessage(sessionId, messageId).catch(() => undefined)) !== undefined,
    changed: (kind, changes) => desktop.messages.sendToAll("drafts:changed", kind, changes),
  });
  // Settled permissions are passed over; other settled requests end what was kept for them.
  everywhere.approvals.follow((_, event) => {
    if (event.type === "settled" && event.kind !== "permission") returned.endRequest(event.requestId);
  });
  runs.givePrecedence(waiting.comesFirst);
  waiting.registerHandlers(desktop.messages);
  // A stop goes through the queue first, which calls back with the run to stop. Here that is a
  // local run; for a window on a Core, below, the callback asks that Core.
  desktop.messages.handle("agent:stop", (_, sessionId, runId) =>
    waiting.stop(sessionId, runId, (shown) => runs.person.stop(sessionId, shown)),
  );
  core.answerOnDesktop({
    "agent:stop": ({ window }, sessionId, runId) =>
      waiting.stop(sessionId, runId, (shown) => core.askFor(window)("agent:stop", sessionId, shown)),
  });
  return returned;
}
