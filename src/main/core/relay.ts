/** What a Core tells, as pages hear it from this desktop: under their names for its sessions, and in the same order. */
import type { DesktopWindow } from "@riziro/desktop";
import type { CoreEvent } from "@riziro/shared/core";
import type { AgentStreamPayload, ArgumentsOf, PushName, RunCompletion } from "@riziro/shared/messages";
import { messageRow } from "@riziro/shared/messages";
import { sessionNameFor, withPageNames, type NamedCore } from "./names";

/** They name files of the machine that the agent works on. Here other files may lie at the same places. */
const OF_THE_CORES_FILES = new Set(["preview_requested", "preview_inspection_requested"]);

export function relayEvent(event: CoreEvent, core: NamedCore, windows: readonly DesktopWindow[]): void {
  function tell<Name extends PushName>(name: Name, ...payload: ArgumentsOf<Name>): void {
    for (const window of windows) window.send(name, ...payload);
  }

  switch (event.kind) {
    case "agent_event": {
      const sessionId = sessionNameFor(core, event.sessionId);
      const payload = withPageNames(event.payload, core) as AgentStreamPayload;
      if (payload.kind === "riziro_event" && OF_THE_CORES_FILES.has(payload.event.type)) return;
      tell("agent:stream:event", { sessionId, payload });
      if (payload.kind === "run_error") tell("agent:stream:error", { sessionId, error: payload.error });
      if (payload.kind !== "riziro_event") return;
      if (payload.event.type === "title_updated") {
        tell("agent:title-updated", { sessionId, title: payload.event.title });
      }
      if (payload.event.type === "run_completed") {
        // The messages are the Core's: the page reads them there.
        const completion: RunCompletion = { ...payload.event, sessionId, messages: [] };
        tell("agent:stream:event", { sessionId, payload: { kind: "run_complete", completion } });
        tell("agent:stream:complete", completion);
      }
      return;
    }
    case "chat_event": {
      const { channel } = event;
      if (!channel.startsWith("chat:stream:") || messageRow(channel)?.kind !== "push") return;
      return tell(channel as "chat:stream:chunk", withPageNames(event.payload, core) as never);
    }
    case "workspace_event":
      return tell("agent-workspaces:changed");
    case "automation_event":
      return tell("automation:changed");
    case "planning_event": {
      const { type, ...payload } = event.payload;
      if (type === "changed") return tell("planning:changed", payload as never);
      return tell("planning:reminder-due", (payload as { reminders: never }).reminders);
    }
  }
}
