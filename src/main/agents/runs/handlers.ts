import type { PageMessages } from "@riziro/desktop";
import { asPending } from "@riziro/shared/permissions";
import { normalizeAgentRuntime, normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type { PersonActions } from "./person";
import type { RunsPorts } from "./ports";
import * as page from "./request/inputs";
import type { RunStream } from "./stream";
import type { SessionTitles } from "./titles";
import type { Turns } from "./turn";

interface RunHandlerPorts extends Pick<RunsPorts, "sessions" | "adapters" | "reasoningCapability"> {
  person: PersonActions;
  turns: Turns;
  stream: RunStream;
  titles: SessionTitles;
}

export function registerRunHandlers(messages: PageMessages, ports: RunHandlerPorts): void {
  const { sessions, person, turns, stream, titles } = ports;

  messages.handle("agent:send-message", ({ window }, request) => person.send(request, { window }));
  messages.handle("agent:queue-message", ({ window }, request) => person.join(request, { window }));
  messages.handle("agent:get-pending-requests", () => asPending(person.pendingRequests()));
  messages.handle("agent:permission:respond", (_, answer) => person.answer({ ...answer, kind: "permission" }));
  messages.handle("agent:ask-user:respond", (_, answer) => person.answer({ ...answer, kind: "question" }));
  messages.handle("agent:exit-plan-mode:respond", (_, answer) => person.answer({ ...answer, kind: "plan" }));
  messages.handle("agent:update-session-permission-mode", (_, ...choice) => person.setPermissionMode(...choice));
  messages.handle("agent:update-session-agent-runtime", (_, ...choice) => person.setRuntime(...choice));
  messages.handle("agent:update-session-agent-effort", (_, ...choice) => person.setEffort(...choice));
  messages.handle("agent:update-session-openai-thinking", (_, ...choice) => person.setThinkingLevel(...choice));
  messages.handle("agent:update-session-codex-fast-mode", (_, ...choice) => person.setFastMode(...choice));

  messages.handle("agent:get-session-activity", (_, sessionId) => {
    // A page asks this when it opens a session: the library loads while the person is still typing.
    const session = sessions.getSession(sessionId);
    if (session) ports.adapters[normalizeAgentRuntime(session.agentRuntime)].warmUp();
    return turns.ownerOf(sessionId) !== undefined;
  });
  messages.handle("agent:restore-active-streams", ({ window }, sessionIds) =>
    stream.replayActiveStreams(window, page.readSessionIds(sessionIds)),
  );

  messages.handle("agent:get-pi-reasoning-capability", (_, provider, modelId, baseUrl) =>
    typeof provider === "string" && typeof modelId === "string"
      ? ports.reasoningCapability(provider, modelId, typeof baseUrl === "string" ? baseUrl : undefined)
      : null,
  );

  messages.handle("agent:regenerate-title", async (_, sessionId, channelId, modelId) =>
    normalizeAgentSessionRecord(await titles.regenerateTitle(sessionId, channelId, modelId)),
  );
}
