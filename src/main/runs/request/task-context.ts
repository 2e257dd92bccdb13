/** Why a run happens: what its ledger entry and the provenance of its messages are made from. */
import { randomUUID } from "node:crypto";
import type { RunTrigger, RunTriggerKind } from "@riziro/session-store/run-ledger";
import type { Actor, ActorType } from "@riziro/shared/provenance";
import type { RunRequest, TaskOrigin } from "./run-request";

export interface TaskContext {
  trigger: RunTrigger & Pick<TaskOrigin, "source">;
  taskId?: string | undefined;
  /** Who wrote the text that stands as the user's message. */
  messageAuthor: Actor;
}

const TRIGGER_KINDS: Partial<Record<ActorType, RunTriggerKind>> = {
  user: "user_message",
  agent: "delegation",
  automation: "automation",
};

export function buildTaskContext(request: RunRequest): TaskContext {
  const { sessionId, uuid, taskOrigin, taskAuthorization, taskId, triggerId } = request;
  const actor = taskOrigin?.actor ?? { type: "unknown" };
  return {
    trigger: {
      schemaVersion: 1,
      // The same message is the same trigger, however often it is sent.
      id: triggerId ?? (uuid ? `message:${sessionId}:${uuid}` : randomUUID()),
      kind: TRIGGER_KINDS[actor.type] ?? "external_request",
      actor,
      ...(taskOrigin?.source && { source: taskOrigin.source }),
      ...(taskAuthorization && { authorization: taskAuthorization }),
      createdAt: Date.now(),
    },
    taskId,
    messageAuthor: request.messageAuthor ?? actor,
  };
}

const ACTOR_LABELS: Record<Exclude<ActorType, "user">, string> = {
  agent: "Agent 任务交接",
  automation: "定时任务触发",
  external: "外部请求",
  system: "Riziro 任务接续",
  unknown: "来源未知的任务",
};
const SOURCE_LABELS: Record<string, string> = { automation: "定时任务", session: "来源会话", run: "来源会话" };

/** The line that tells a reader of the session who started a turn; none when it was the person. */
export function describeTaskTrigger({ trigger: { actor, source } }: TaskContext): string | undefined {
  if (actor.type === "user") return undefined;
  const from = source && SOURCE_LABELS[source.type];
  return ACTOR_LABELS[actor.type] + (from ? `\n来源：${from}` : "");
}
