import { dirname, join } from "node:path";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { SessionStorePaths } from "../root";

/** Where a session's log lies. Sessions of a project keep theirs in the project. */
export type MessagePath = (sessionId: string) => string;

const LOG = ".jsonl";
const GRAPH = "-graph.jsonl";
const HARNESS = "-pi-harness.jsonl";

export function messagePathIn({ sessionsDir }: Pick<SessionStorePaths, "sessionsDir">): MessagePath {
  return (sessionId) => join(sessionsDir, assertSafePathSegment(sessionId, "sessionId") + LOG);
}

/** What lies beside the log: the session's task graph and the ledger of its engine. */
export function pathsBesideLog(paths: SessionStorePaths, sessionId: string, messagePath?: MessagePath): string[] {
  const name = assertSafePathSegment(sessionId, "sessionId");
  const folder = messagePath && dirname(messagePath(sessionId));
  return [join(folder ?? paths.graphDir, name + GRAPH), join(folder ?? paths.harnessDir, name + HARNESS)];
}

export const isSessionUuid = (name: string): boolean => /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/.test(name);

/** The session whose messages are in a file of this name. */
export function sessionOfLog(fileName: string): string | undefined {
  const isLog = fileName.endsWith(LOG) && !fileName.endsWith(GRAPH) && !fileName.endsWith(HARNESS);
  return isLog ? fileName.slice(0, -LOG.length) : undefined;
}

/** How full the session's context was when its log last had a known length. It can be made again from the log. */
export const contextUsagePathOf = (log: string): string => `${log}.context-usage.json`;
