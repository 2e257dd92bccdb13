/*
 * Creates the captures of what turns do to files and feeds them from several sides: companions of
 * runs, writes by the person, file changes and approvals. Git's staged, stashed and committed
 * contents come from a separate helper built on the same Git access. Two message handlers answer
 * from the captures which files a session changed and which sessions wrote a file.
 */
import { basename, dirname, join } from "node:path";
import { PICTURE_PLACES } from "../models/pictures/agent";
import { createCaptures } from "../way-back/captures";
import { createRepositoryWayBack } from "../workplace/git";
import type { Areas } from "./areas";

/** What agents' turns do to files, kept so that it can be taken back. */
export function wireCaptures(
  { layout, builtDirectory, desktop, environment, sessions, files, runs, approvals }: Areas,
  threadProgram = join(builtDirectory, "shadow-thread.js"),
) {
  const { stagedIn, stashesIn, committedFile } = createRepositoryWayBack(environment.git);
  const captures = createCaptures({
    layout,
    threadProgram,
    sessions,
    git: environment.git,
    storageOf: sessions.storageOf,
    stagedIn,
    stashesIn,
    committedFile,
    // Names what the host itself writes into a session's storage, the error log and the places for
    // pictures, so that captures can tell these from the agent's files.
    writtenByHost: ({ storageDir, errorsLogPath }) => [
      errorsLogPath,
      ...PICTURE_PLACES.map((place) => join(storageDir, place)),
    ],
    // Following runs beside the caller, and a failure is dropped, so a session whose files cannot
    // be followed does not disturb its turn.
    followFiles: (sessionId) => void files.follow({ sessionId }).catch(() => {}),
    attachedTo: files.attachedTo,
  });
  sessions.onWorkspaceDeleted(({ id }) => captures.removeWorkspace(id));
  files.onPersonWrites(captures.notePersonsWork);
  files.onChanged(captures.noteChange);
  runs.addCompanion(captures.companion);
  approvals.connectCaptures(captures);
  sessions.addSessionData({
    kind: "分叉边界",
    onMove: "stays",
    onFork: captures.recordFork,
    comesFrom: { outlivesTurns: "it says with which files a fork has begun" },
  });
  desktop.messages.handle("agent:get-file-changes", (_, sessionId) => captures.changesOf(sessionId));
  desktop.messages.handle("agent:get-file-writers", async (_, sessionId, path) => {
    // Of a deleted file nothing can be read, but its folder tells as much.
    const folder = await files.shownPath(dirname(path));
    // The folder decides over access: for "/work/a.txt" the path "/work" must be shown to the
    // session, and the name is joined to the folder that came back. Otherwise the request fails
    // before any writers are looked up.
    if (!folder) throw new Error("不在这个会话能读取的文件夹里");
    const writers = await captures.writersOf(sessionId, join(folder, basename(path)));
    // A writer whose session is no longer found stays in the answer, with an undefined title.
    return writers.map((id) => ({ sessionId: id, title: sessions.getSession(id)?.title }));
  });
  return captures;
}
