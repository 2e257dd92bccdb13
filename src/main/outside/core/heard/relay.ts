/** What a Core tells, as pages hear it from this desktop: under their names for its sessions, and in the same order. */
import type { DesktopWindow } from "@riziro/desktop";
import type { CoreEvent, CoreRunEvent } from "@riziro/shared/core";
import type { AgentGoal, AgentStreamPayload, ArgumentsOf, PushName } from "@riziro/shared/messages";
import { messageRow } from "@riziro/shared/messages";
import { sessionNameFor, withPageNames, type NamedCore } from "../names";
import type { CoreReplies } from "./replies";
import type { CoreRuns } from "./runs";

interface Listeners {
  /** The windows that work with this Core. */
  windows: readonly DesktopWindow[];
  /**
   * Runs and replies hear of events even when the list of windows is empty.
   */
  runs: CoreRuns;
  replies: CoreReplies;
  hearGoal(goal: AgentGoal): void;
}

/** These events name files of the machine that the agent works on. Here other files may lie at the same places. */
const OF_THE_CORES_FILES = new Set(["preview_requested", "preview_inspection_requested"]);

/**
 * Turns one event into calls on the listeners. Session names are translated before anything is
 * passed on. What belongs to a run goes to runs, chat goes to replies and the windows, and the
 * rest goes straight to the windows. Nothing here waits, so events leave in the order in which
 * they came.
 */
export function relayEvent(event: CoreEvent, core: NamedCore, { windows, runs, replies, hearGoal }: Listeners): void {
  function tell<Name extends PushName>(name: Name, ...payload: ArgumentsOf<Name>): void {
    for (const window of windows) window.send(name, ...payload);
  }

  switch (event.kind) {
    case "agent_event": {
      const sessionId = sessionNameFor(core, event.sessionId);
      const payload = withPageNames(event.payload, core) as AgentStreamPayload | CoreRunEvent;
      if (payload.kind !== "riziro_event") {
        // An empty error text is replaced as well as a missing one, so the page has something to
        // show.
        if (payload.kind === "run_error") {
          return runs.hear(sessionId, { kind: "run_error", error: payload.error || "远程 Core 执行失败" });
        }
        // Messages of a run go to runs alone; telling the windows here too would be a second way
        // for the same message.
        if (payload.kind === "sdk_message") return runs.hear(sessionId, payload);
        return tell("agent:stream:event", { sessionId, payload });
      }
      const { type } = payload.event;
      if (type === "runtime_started") {
        // The spread comes first, so that the new type wins over "runtime_started" while the other
        // fields stay.
        const event = { ...payload.event, type: "external_run_started", source: "bridge" } as const;
        return runs.hear(sessionId, { kind: "riziro_event", event });
      }
      if (type === "runtime_idle") {
        // Built anew with the page's session name; other fields of the Core's event are not
        // carried over.
        return runs.hear(sessionId, { kind: "riziro_event", event: { type: "run_idle", sessionId } });
      }
      if (type === "runtime_processes_changed") return tell("agent:runtime-processes-changed", { sessionId });
      if (type === "goal_state") {
        const state = payload.event.state as AgentGoal;
        // The session name is set after the spread, so the listener gets the page's name whatever
        // the state holds.
        hearGoal({ ...state, sessionId });
        return tell("agent:goal-event", { sessionId, state });
      }
      // The two kinds that name the Core's files end here without a word to anyone.
      if (!OF_THE_CORES_FILES.has(type)) runs.hear(sessionId, payload as AgentStreamPayload);
      return;
    }
    case "chat_event": {
      const { channel } = event;
      // The channel is a string chosen by the Core and becomes the name of a push. Both tests are
      // needed: the prefix keeps it to chat, and the catalogue must know it as a push. Anything
      // else is dropped.
      if (!channel.startsWith("chat:stream:") || messageRow(channel)?.kind !== "push") return;
      const payload = withPageNames(event.payload, core) as never;
      // Replies take it in before the windows are told, so a page that asks at once finds this
      // piece included.
      replies.hear(channel as "chat:stream:chunk", payload);
      return tell(channel as "chat:stream:chunk", payload);
    }
    case "workspace_event":
      // Most do not say what: it may be files, or the workspaces themselves.
      tell("agent:workspace-files-changed");
      // With files set, only the files are announced; without it, both are, since either may have
      // changed.
      if (!event.files) tell("agent-workspaces:changed");
      return;
    case "automation_event":
      return tell("automation:changed");
    case "planning_event": {
      const { payload } = event;
      if (payload.type === "changed") return tell("planning:changed", { resources: payload.resources });
      // Copied because the event's list is read-only and the push takes an ordinary array.
      if (payload.type === "reminders_due") return tell("planning:reminder-due", [...payload.reminders]);
      return;
    }
  }
}
