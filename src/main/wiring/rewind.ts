/*
 * Puts together the object that takes a session back, from parts that the areas already hold. The
 * captures come from the caller, so they must exist first. The same object then answers the page's
 * rewind requests, serves the handlers for earlier files and goes back to the caller.
 */
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { previewDir } from "../application/housekeeping/categories";
import type { createCaptures } from "../way-back/captures";
import { registerEarlierFiles } from "../way-back/earlier-files";
import { createRepositoryWayBack } from "../workplace/git";
import { createNoticeCompanion, createRewind, registerRewindHandlers } from "../way-back/rewind";
import type { Areas } from "./areas";

/** The way back for a session: its files through the captures, its conversation through the runtimes' own records. */
export function wireRewind(
  { layout, desktop, environment, sessions, files, runs, processes, conversations }: Areas,
  { captures }: { captures: ReturnType<typeof createCaptures> },
) {
  const rewind = createRewind({
    rewindDir: resolveSessionStorePaths(layout.configDir).rewindDir,
    sessions,
    captures,
    notePersonsWork: captures.notePersonsWork,
    // A follow that rejects ends here as undefined, so waiting for it never fails the rewind.
    followFiles: (sessionId) => files.follow({ sessionId }).catch(() => {}),
    processes,
    toolServers: runs.toolServers,
    repositories: createRepositoryWayBack(environment.git),
    conversations,
    // Told through the runs' event stream, so it travels with the session's other run events.
    historyRewritten: (sessionId) => runs.emitEvent(sessionId, { type: "history_rewritten" }),
  });
  runs.addCompanion(createNoticeCompanion(sessions));
  registerRewindHandlers(desktop.messages, rewind);
  registerEarlierFiles(desktop.messages, { captures, rewind, sessions, folder: previewDir(layout) });
  return rewind;
}
