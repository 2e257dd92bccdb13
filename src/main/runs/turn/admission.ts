/** What is settled about a turn before it may own its session. Nothing is stored or told here. */
import { randomUUID } from "node:crypto";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import { normalizeAgentRuntime, type AgentRuntime } from "@riziro/shared/sessions";
import type { SessionFolders, StoredAgentSession } from "../../sessions";
import type { RunChannel, RunsPorts } from "../ports";
import type { RunRequest } from "../request/run-request";
import { validateAgentRequest } from "../request/validate-request";

/**
 * The code stands both in its own field and at the front of the message, so a log or caller that
 * keeps only the text still has it: code `busy` with message `try later` reads `busy: try later`.
 */
export class TurnRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(`${code}: ${message}`);
  }
}

export interface RunContext {
  request: RunRequest & { uuid: string; modelId: string; startedAt: number };
  session: StoredAgentSession;
  runtime: AgentRuntime;
  channel: RunChannel;
  /** Frozen for the turn: a change of the preset holds from the next one on. */
  policy: AgentPresetPolicy;
  folders: SessionFolders;
}

/** What the request leaves open is taken from the session. */
export function resolveRunContext({ sessions, channels, presets, adapters }: RunsPorts, given: RunRequest): RunContext {
  const found = sessions.getSession(given.sessionId);
  const channelId = given.channelId ?? found?.channelId ?? undefined;
  const channel = channelId ? channels.findChannel(channelId) : undefined;
  // The session's model is a fallback only while the turn stays on the session's channel. If the
  // request names another channel and no model, the first enabled model of that channel is taken,
  // and an empty string when there is none.
  const usualModel = found?.channelId === channelId ? found?.modelId : undefined;
  const request = {
    ...given,
    channelId,
    modelId: given.modelId ?? usualModel ?? channel?.models.find(({ enabled }) => enabled)?.id ?? "",
    workspaceId: given.workspaceId ?? found?.workspaceId ?? undefined,
    uuid: given.uuid ?? randomUUID(),
    startedAt: given.startedAt ?? Date.now(),
  };
  // A session without a workspace passes. Only one that names a workspace which can't be found
  // counts as missing.
  const workspaceExists = !found?.workspaceId || sessions.getWorkspace(found.workspaceId) !== undefined;
  const check = validateAgentRequest(request, found, workspaceExists, channel);
  if (!check.ok) throw new TurnRefusal(check.code, check.message);

  // This assertion, and the one on the channel below, lean on the check having refused whatever is
  // missing. Keep both behind it.
  const session = found!;
  const runtime = normalizeAgentRuntime(session.agentRuntime);
  const policy = presets.policyOf(session, {
    permissionModeOverride: request.permissionModeOverride,
    runtimeSupportsSubagents: adapters[runtime].getCapabilities().runtimeSupportsSubagents,
  });
  // Folders are prepared in the last step, so a refused turn never gets this far.
  return { request, session, runtime, channel: channel!, policy, folders: sessions.prepareFolders(session.id) };
}
