import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { createConversationWriter } from "../forks";
import { createRewind, registerRewindHandlers, type RewindPorts } from "../rewind";
import type { Runs } from "../runs";
import type { Base } from "./base";
import type { SessionsArea } from "./sessions";

interface AreasBelow extends Pick<RewindPorts, "captures"> {
  sessions: SessionsArea;
  runs: Runs;
}

/** The way back for a session: its files through the captures, its conversation through the runtimes' own records. */
export function wireRewind({ layout, desktop, scopedMessages }: Base, { sessions, captures, runs }: AreasBelow) {
  const rewind = createRewind({
    rewindDir: resolveSessionStorePaths(layout.configDir).rewindDir,
    sessions,
    captures,
    conversations: createConversationWriter(sessions),
    withSessionLock: runs.withSessionLock,
    // Not through the run's stream: a session at rest is bound to no window.
    historyRewritten: (sessionId) =>
      desktop.messages.sendToAll("agent:stream:event", {
        sessionId,
        payload: { kind: "riziro_event", event: { type: "history_rewritten" } },
      }),
  });
  registerRewindHandlers(scopedMessages, rewind);
  return rewind;
}
