/*
 * Offers a debug channel that is opened on request and an audit of the agents' transcripts. The
 * opened channel is kept in the closure, where closeDebugChannel finds it.
 */
import { startDebugChannel, type DebugChannel } from "../application/shell/debug-channel";
import type { AgentRoutePorts } from "../application/shell/debug-channel/agent-routes";
import { auditAgentTranscripts } from "../way-back/transcript-audit";
import type { Areas } from "./areas";

/** What only developers see: the debug channel, and checks that write to the log. */
export function wireDiagnosis(
  { layout, isPackaged, sessions, runs, runtimeMemories }: Areas,
  { captures, rewind }: Pick<AgentRoutePorts, "captures" | "rewind">,
) {
  let debugChannel: DebugChannel | undefined;
  return {
    async startDebugChannel(): Promise<void> {
      if (isPackaged) return;
      // Loaded only past the check above, so a packaged app does not load the routes from here.
      const { createAgentRoutes } = await import("../application/shell/debug-channel/agent-routes");
      debugChannel = await startDebugChannel({
        configDir: layout.configDir,
        routes: createAgentRoutes({ sessions, runs, captures, rewind }),
      });
    },
    // Does nothing while no channel has been opened, as in a packaged app.
    closeDebugChannel: () => debugChannel?.close(),
    auditTranscripts: () =>
      auditAgentTranscripts({
        sessions,
        transcriptOf: (session, agentRuntime) =>
          runtimeMemories.find({ ...session, agentRuntime }, sessions.foldersOf(session.id)),
      }),
  };
}
