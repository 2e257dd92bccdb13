import { join } from "node:path";
import { createCaptures } from "../captures";
import type { Base } from "./base";
import type { EnvironmentArea } from "./environment";
import type { FilesArea } from "./files";
import type { SessionsArea } from "./sessions";

export type CapturesArea = ReturnType<typeof wireCaptures>;

interface AreasBelow {
  environment: EnvironmentArea;
  sessions: SessionsArea;
  files: FilesArea;
}

/** What agents' turns do to files, kept so that it can be taken back. */
export function wireCaptures(
  { layout, builtDirectory }: Base,
  { environment, sessions, files }: AreasBelow,
  threadProgram = join(builtDirectory, "shadow-thread.js"),
) {
  const captures = createCaptures({
    layout,
    threadProgram,
    sessions,
    git: environment.git,
    storageOf: sessions.storageOf,
    attachedFoldersOf: (sessionId) => files.attachedTo(sessionId).directories,
  });
  sessions.onWorkspaceDeleted(({ id }) => captures.removeWorkspace(id));
  return captures;
}
