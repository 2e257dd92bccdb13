import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { createConversationWriter } from "../forks";
import { createRewind, registerRewindHandlers, type RewindPorts } from "../rewind";
import type { Runs } from "../runs";
import type { Base } from "./base";
import type { SessionsArea } from "./sessions";

interface AreasBelow extends Pick<RewindPorts, "captures"> {
  context: Pick<RewindPorts, "retrospective">;
  sessions: SessionsArea;
  runs: Runs;
}

/** The way back for a session: its files through the captures, its conversation through the runtimes' own records. */
export function wireRewind({ layout, desktop }: Base, { sessions, captures, context, runs }: AreasBelow) {
  const rewind = createRewind({
    rewindDir: resolveSessionStorePaths(layout.configDir).rewindDir,
    sessions,
    captures,
    retrospective: context.retrospective,
    conversations: createConversationWriter(sessions),
    withSessionLock: runs.withSessionLock,
    historyRewritten: (sessionId) => runs.emitEvent(sessionId, { type: "history_rewritten" }),
  });
  registerRewindHandlers(desktop.messages, rewind);
  return rewind;
}
