import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { createConversationWriter } from "../forks";
import { createRewind, registerRewindHandlers, type RewindPorts } from "../rewind";
import type { Runs } from "../runs";
import type { Base } from "./base";
import { tellHistoryRewritten } from "./history-rewritten";
import type { SessionsArea } from "./sessions";

interface AreasBelow extends Pick<RewindPorts, "captures"> {
  sessions: SessionsArea;
  runs: Runs;
}

/** The way back for a session: its files through the captures, its conversation through the runtimes' own records. */
export function wireRewind(base: Base, { sessions, captures, runs }: AreasBelow) {
  const { layout, scopedMessages } = base;
  const rewind = createRewind({
    rewindDir: resolveSessionStorePaths(layout.configDir).rewindDir,
    sessions,
    captures,
    conversations: createConversationWriter(sessions),
    withSessionLock: runs.withSessionLock,
    historyRewritten: (sessionId) => tellHistoryRewritten(base, sessionId),
  });
  registerRewindHandlers(scopedMessages, rewind);
  return rewind;
}
