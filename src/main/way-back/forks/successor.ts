/*
 * Creates a session on the source's channel, model and runtime, then adds its choices and a copy
 * of its files. The caller's fill comes last, so it finds both in place.
 */
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "../../workplace/sessions";
import type { ForksPorts } from "./ports";
import { rulesOf, workOf } from "./work";
import { passWorkingFiles } from "./working-files";

/** A session without a past, in which the work of another goes on: with its files, and under the same rules. */
export async function createSuccessor(
  sessions: ForksPorts["sessions"],
  source: StoredAgentSession,
  { title, fill }: { title?: string; fill?(successor: StoredAgentSession): Promise<void> } = {},
): Promise<StoredAgentSession> {
  const { id } = sessions.createSession({
    title,
    workspaceId: source.workspaceId ?? undefined,
    channelId: source.channelId ?? undefined,
    modelId: source.modelId ?? undefined,
    agentRuntime: normalizeAgentRuntime(source.agentRuntime),
  });
  try {
    // Unlike a fork, a successor also takes over the rules, including the permission mode as it
    // is.
    const successor = sessions.updateSession(id, { ...rulesOf(source), ...workOf(source) });
    await passWorkingFiles(sessions, source.id, id);
    await fill?.(successor);
    return successor;
  } catch (error) {
    // A failed deletion is logged and not thrown, so the first error reaches the caller.
    await sessions
      .deleteSession(id)
      .catch((cause: unknown) => console.error(`[Agent 会话] 未能撤回没有建成的会话 (${id}):`, cause));
    throw error;
  }
}
