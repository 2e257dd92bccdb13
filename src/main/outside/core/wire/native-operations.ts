/** What changes a session's history names the revision that it was asked for: between two looks an agent may write on. */
import { isRecord } from "@riziro/shared";
import type { AgentForkRequest, AgentSessionRecord } from "@riziro/shared/messages";
import { callFor } from "./calls";
import type { Ask } from "./form";

async function atItsRevision(ask: Ask, operation: string, sessionId: string, payload: object): Promise<unknown> {
  const snapshot = await ask(callFor("session", ["native_snapshot", [sessionId]]));
  const { revision } = isRecord(snapshot) && snapshot.sessionId === sessionId ? snapshot : {};
  if (typeof revision !== "string" || !revision) throw new Error("Core 历史快照归属或修订号无效");
  return ask(callFor("session", [operation, [sessionId, { ...payload, revision }]]));
}

export const forkSession = async (ask: Ask, { sessionId, ...request }: AgentForkRequest) =>
  (await atItsRevision(ask, "fork", sessionId, request)) as AgentSessionRecord;

export const appendToGraph = (ask: Ask, sessionId: string, event: unknown) =>
  atItsRevision(ask, "graph_append", sessionId, { event });
